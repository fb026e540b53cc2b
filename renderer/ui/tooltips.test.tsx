/*
 * Drives the tooltip layer in a real browser with pointer and keyboard, and checks when a name
 * appears, where it is placed and when it stays away. The waits are tied to the delays in
 * tooltips.tsx: 400 ms under the pointer, none for the keyboard, 180 ms before hiding. A changed
 * delay there means changing the numbers here.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show.tsx';
import { ButtonTooltips } from './tooltips.tsx';

/**
 * Undefined while no tooltip is shown, so that absence can be polled for as well.
 */
const shown = () => page.getByRole('tooltip').elements()[0]?.textContent;
const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

test('buttons are named under the pointer and the keyboard, unless something else does it', async () => {
  await page.viewport(600, 400);
  show(
    <>
      <ButtonTooltips />
      <button aria-label="Named" aria-describedby="hint">
        +
      </button>
      <button data-tooltip="Own text ⌘B" aria-label="Other">
        +
      </button>
      <button title="Native">n</button>
      <button data-no-tooltip aria-label="silent">
        .
      </button>
      <button aria-label="Pinned 1">pinned</button>
      <button aria-haspopup="menu" aria-expanded="true">
        open menu
      </button>
      <button aria-label={'long '.repeat(30)}>l</button>
      <p id="hint">hint</p>
    </>,
  );
  const named = page.getByRole('button', { name: 'Named' });
  let arrived = 0;
  // The delay is counted from the pointer's arrival, not from the call to hover, which may take
  // time of its own.
  named.element().addEventListener('pointerover', () => (arrived = performance.now()), { once: true });
  await named.hover();
  await expect.poll(shown).toBe('Named');
  // Not before the pointer has rested there.
  expect(performance.now() - arrived).toBeGreaterThan(390);
  const [button, tooltip] = [named.element(), page.getByRole('tooltip').element()];
  // The 8 is the gap kept below the button.
  expect(tooltip.getBoundingClientRect().top).toBe(button.getBoundingClientRect().bottom + 8);
  // The button's own description must survive beside the tooltip's id, and be all that is left
  // after hiding.
  expect(button.getAttribute('aria-describedby')).toBe(`hint ${tooltip.id}`);

  await page.getByText('hint').hover();
  await expect.poll(shown).toBeUndefined();
  expect(button.getAttribute('aria-describedby')).toBe('hint');

  for (const name of ['n', '.', 'pinned', 'open menu', 'l']) {
    await page.getByText(name, { exact: true }).hover();
    // Longer than the delay of 400 ms, so a tooltip that was wrongly prepared would have appeared
    // by now.
    await pause(450);
    expect(shown(), name).toBeUndefined();
  }

  // Focus starts on the first button so that Tab lands on the second, with a focus the browser
  // shows.
  (button as HTMLElement).focus();
  await userEvent.keyboard('{Tab}');
  await expect.poll(shown).toBe('Own text ⌘B');
  // The dialog that Escape closes gives the focus back to its button: that is no question for a name.
  await userEvent.keyboard('{Escape}');
  (document.activeElement as HTMLElement).blur();
  (button as HTMLElement).focus();
  // A short wait is enough, because focus names a button without delay.
  await pause(50);
  expect(shown()).toBeUndefined();
});

test('a button that a press brings under the resting pointer is named once the pointer moves', async () => {
  await page.viewport(600, 400);
  show(
    <>
      <ButtonTooltips />
      <div>
        <button aria-label="First" onClick={({ currentTarget }) => (currentTarget.hidden = true)}>
          ×
        </button>
        <button aria-label="Second">×</button>
      </div>
    </>,
  );
  // The press hides the first button, and the second moves under a pointer that hasn't stirred.
  await page.getByRole('button', { name: 'First' }).click();
  await pause(600);
  expect(shown()).toBeUndefined();
  await page.getByRole('button', { name: 'Second' }).hover({ position: { x: 3, y: 3 } });
  await expect.poll(shown).toBe('Second');
});

test('a name that has no room is told in full, on a button and anywhere else', async () => {
  await page.viewport(600, 400);
  // 203 characters: over the limit of 120 for a button's own name, yet within the 255 allowed for
  // a cut one.
  const name = `Agreement ${'of the parties '.repeat(12)}(signed).docx`;
  const narrow = { display: 'flex', width: 120 };
  show(
    <>
      <ButtonTooltips />
      <button style={narrow} aria-label="Open">
        <span className="one-line">{name}</span>
      </button>
      <p style={narrow}>
        <span className="one-line">Heading {name}</span>
      </p>
      <button style={narrow}>
        <span className="one-line">Note.txt</span>
      </button>
    </>,
  );
  const [button, short] = page.getByRole('button').elements();
  await page.getByRole('button', { name: 'Open' }).hover();
  await expect.poll(shown).toBe(name);
  // It is spoken already.
  expect(button!.hasAttribute('aria-describedby')).toBe(false);
  await page.getByText('Heading').hover();
  await expect.poll(shown).toBe(`Heading ${name}`);
  // This name fits its button, so neither focus nor pointer has anything to add.
  (short as HTMLElement).focus();
  await userEvent.hover(short!);
  await pause(450);
  expect(shown()).toBeUndefined();
});
