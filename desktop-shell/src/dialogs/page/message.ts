import { ask, run } from './ask.ts';
import { element } from './elements.ts';
import type { MessageSettings } from './settings.ts';

/** A message with buttons. */
export function showMessage({ message, detail, buttons }: MessageSettings) {
  const answer = (index: number) => run(ask('answer', index));
  const shown = buttons.map((text, index) =>
    element(
      'button',
      { type: 'button', class: index === 0 ? 'button is-primary' : 'button', onclick: () => answer(index) },
      text,
    ),
  );
  document.body.append(
    element(
      'main',
      { class: 'scrim' },
      element(
        'section',
        {
          class: 'dialog',
          role: 'alertdialog',
          'aria-modal': 'true',
          'aria-labelledby': 'message',
          'aria-describedby': 'detail',
        },
        element('h1', { class: 'dialog-title dialog-text', id: 'message' }, message),
        detail ? element('p', { class: 'dialog-text', id: 'detail' }, detail) : undefined,
        // The first answer is the one most people want: it stands at the end of the row, where the eye ends.
        element('footer', { class: 'dialog-actions' }, ...shown.toReversed()),
      ),
    ),
  );
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') answer(buttons.length - 1);
  });
  shown[0]?.focus();
}
