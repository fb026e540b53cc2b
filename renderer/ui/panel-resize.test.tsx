/*
 * Drives `usePanelWidth` and `PanelResizeHandle` together through a small panel, with made-up
 * pointer events and real keys. The tests keep two widths apart: the preferred one, which is
 * printed in the `output` and stored, and the one drawn, which ends at the room there is. A drag
 * is first only shown and is stored when the pointer is released.
 */
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { PanelResizeHandle, usePanelWidth } from './panel-resize.tsx';

const KEY = 'corvelane:panel-width:test:v1';

/** A panel that has room for 300 pixels at most. */
function Panel({ edge = 'right' }: { edge?: 'left' | 'right' }) {
  const panel = usePanelWidth('test', 250, 200, 480);
  // A stored wish of 460 is drawn at 300, while `preferred` stays 460.
  const width = Math.min(panel.preferred, 300);
  return (
    <div style={{ position: 'relative', width, height: 100 }}>
      <output>{panel.preferred}</output>
      <PanelResizeHandle
        label="Resize"
        edge={edge}
        width={width}
        preferredWidth={panel.preferred}
        min={200}
        max={300}
        defaultWidth={250}
        onResize={panel.resize}
        onCommit={panel.commit}
      />
    </div>
  );
}

const preferred = () => Number(document.querySelector('output')?.textContent);
const handle = () => page.getByRole('separator').element();
/**
 * Moves and releases carry the same pointer id as the press unless a test gives another.
 */
const pointer = (type: string, clientX: number, more: PointerEventInit = {}) =>
  handle().dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, clientX, pointerId: 1, ...more }));
const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));

beforeEach(() => {
  // Storage outlasts a test, so a width left by one would become the start of the next.
  localStorage.clear();
  // No pointer is really pressed here, so there is nothing to capture.
  Element.prototype.setPointerCapture = () => {};
});

// Too small a width is raised to the least one, 200; what is no number gives way to the default,
// 250; fractions are rounded.
test.each([
  ['150', 200],
  ['wide', 250],
  ['', 250],
  ['410.4', 410],
])('a stored width of "%s" is taken as %d', (stored, width) => {
  localStorage.setItem(KEY, stored);
  show(<Panel />);
  expect(preferred()).toBe(width);
});

test('a drag follows the pointer once for each frame and stores where it ends', async () => {
  show(<Panel />);
  pointer('pointerdown', 100);
  pointer('pointermove', 110);
  pointer('pointermove', 120);
  // Two moves have come, but nothing is drawn before the next frame. Then only the last counts:
  // 250 + (120 - 100) is 270.
  expect(preferred()).toBe(250);
  await frame();
  await expect.poll(preferred).toBe(270);
  expect(localStorage.getItem(KEY)).toBeNull();
  pointer('pointermove', 180, { pointerId: 2 });
  pointer('pointerup', 900);
  await frame();
  // The release at 900 asks for 250 + 800 and is held at the 300 there is room for.
  expect(preferred()).toBe(300);
  expect(localStorage.getItem(KEY)).toBe('300');
  expect(document.documentElement.classList.contains('panel-resizing')).toBe(false);
});

test('Escape puts back the wish, not the width there was room for', async () => {
  localStorage.setItem(KEY, '460');
  show(<Panel />);
  pointer('pointerdown', 100);
  pointer('pointermove', 60);
  await frame();
  // The drag starts from the 300 that is drawn, not from the wish of 460: 300 - 40 is 260.
  await expect.poll(preferred).toBe(260);
  await userEvent.keyboard('{Escape}');
  await expect.poll(preferred).toBe(460);
  expect(localStorage.getItem(KEY)).toBe('460');
});

// With the handle on the left edge, moving left widens the panel: 250 becomes 260, and Shift with
// the right arrow takes off 40, leaving 220. End goes to the maximum, and a double click stores
// the default again.
test('keys move the edge, on which the panel lies', async () => {
  show(<Panel edge="left" />);
  (handle() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowLeft}');
  await expect.poll(preferred).toBe(260);
  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}');
  await expect.poll(preferred).toBe(220);
  await userEvent.keyboard('{End}');
  await expect.poll(preferred).toBe(300);
  await userEvent.dblClick(handle());
  await expect.poll(() => localStorage.getItem(KEY)).toBe('250');
});
