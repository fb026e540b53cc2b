/*
 * Checks where a dragged row lands, by handing the collision function a small sidebar of measured
 * boxes and a pointer. Pinned threads lie at the top, and two project groups follow.
 */
import type { ClientRect } from '@dnd-kit/core';
import { expect, test } from 'vitest';
import { headerCollision, sessionKeyFromDragId } from './header-collision.ts';

const box = (top: number, height: number): ClientRect => ({
  top,
  height,
  bottom: top + height,
  left: 0,
  right: 200,
  width: 200,
});
/**
 * The strip for dropping on project a covers 100 to 130, inside its group, which reaches down to
 * 400.
 */
const rects = new Map([
  ['pinned:w:1', box(0, 20)],
  ['pinned:w:2', box(20, 60)],
  ['project:a', box(100, 300)],
  ['project-drop:a', box(100, 30)],
  ['project:b', box(400, 30)],
]);

// For a dragged project the name lines count, at 115 and 415. From 260 they are 145 and 155 away,
// so a wins; from 270 it is the reverse.
test.each([
  ['conversation:w:9', 110, 'project-drop:a'],
  ['conversation:w:9', 130, 'project-drop:a'],
  ['conversation:w:9', 131, undefined],
  ['pinned:w:1', 110, 'project-drop:a'],
  ['pinned:w:1', 5, 'pinned:w:2'],
  ['pinned:w:2', 300, 'pinned:w:1'],
  ['project:b', 260, 'project:a'],
  ['project:b', 270, 'project:b'],
])('%s held at %d lies over %s', (id, y, over) => {
  // The unmeasured target has no box and must be passed over without an error.
  const collision = (pointerCoordinates: { x: number; y: number } | null) =>
    headerCollision({
      active: { id },
      droppableContainers: [...rects.keys(), 'project-drop:unmeasured'].map((target) => ({ id: target })),
      droppableRects: rects,
      pointerCoordinates,
    } as unknown as Parameters<typeof headerCollision>[0]);
  expect(collision({ x: 200, y })[0]?.id).toBe(over);
  expect(collision(null)).toEqual([]);
});

test('only threads have a session key', () => {
  expect(['pinned:w:1', 'conversation:w:1', 'project:w'].map(sessionKeyFromDragId)).toEqual(['w:1', 'w:1', undefined]);
});
