import type { CollisionDetection } from '@dnd-kit/core';

/** The line of a project's name, from the top of its group. */
const HEADER_LINE = 15;

/**
 * What lies under a dragged thing: for a thread the name of a project, for a pinned thread otherwise the nearest other
 * pinned one, for a project the one whose name is nearest.
 */
export const headerCollision: CollisionDetection = ({
  active,
  droppableContainers,
  droppableRects,
  pointerCoordinates: pointer,
}) => {
  if (!pointer) return [];
  const dragged = String(active.id);
  const targets = droppableContainers.flatMap(({ id }) => {
    const rect = droppableRects.get(id);
    return rect ? [{ id: String(id), rect }] : [];
  });
  const nearest = (candidates: typeof targets, lineOf: (rect: (typeof targets)[number]['rect']) => number) => {
    const byDistance = candidates
      .map(({ id, rect }) => ({ id, distance: Math.abs(lineOf(rect) - pointer.y) }))
      .toSorted((left, right) => left.distance - right.distance);
    return byDistance.slice(0, 1).map(({ id }) => ({ id }));
  };

  if (!sessionKeyFromDragId(dragged)) {
    return nearest(
      targets.filter(({ id }) => id.startsWith('project:')),
      (rect) => rect.top + HEADER_LINE,
    );
  }
  const project = targets.find(
    ({ id, rect }) =>
      id.startsWith('project-drop:') &&
      pointer.x >= rect.left &&
      pointer.x <= rect.right &&
      pointer.y >= rect.top &&
      pointer.y <= rect.bottom,
  );
  if (project) return [{ id: project.id }];
  if (!dragged.startsWith('pinned:')) return [];
  return nearest(
    targets.filter(({ id }) => id.startsWith('pinned:') && id !== dragged),
    (rect) => rect.top + rect.height / 2,
  );
};

/** The session of a thread that is dragged; undefined when something else is. */
export function sessionKeyFromDragId(id: string): string | undefined {
  return /^(?:conversation|pinned):(.*)$/s.exec(id)?.[1];
}
