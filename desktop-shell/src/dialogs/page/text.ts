/*
 * Shows a text input with two buttons and sends the answer to the program: the text, or null when
 * cancelled, so an empty text stays distinct from no answer. Buttons and keys both go through
 * `answer`, which also settles a promise on the global object.
 */
import { ask, run } from './ask.ts';
import { element } from './elements.ts';
import type { TextSettings } from './settings.ts';

/** A question for one line of text. */
export function showTextDialog({ message, placeholder, ok, cancel }: TextSettings) {
  const input = element('input', {
    id: 'corvelane-prompt-input',
    class: 'field',
    'aria-labelledby': 'message',
    placeholder,
  });
  // Test programs read the answer here.
  let settle: (text: string | null) => void = () => undefined;
  // The promise runs its callback at once, so `settle` is the real one before anything can answer.
  const result = new Promise<string | null>((resolve) => (settle = resolve));
  // Defined this way the property can't be reassigned, and defining it again with another promise
  // throws.
  Object.defineProperty(globalThis, '__corvelanePromptResult', { value: result });
  const answer = (text: string | null) => {
    settle(text);
    run(ask('answer', text));
  };
  document.body.append(
    element(
      'main',
      { class: 'scrim' },
      element(
        'section',
        { class: 'dialog', role: 'dialog', 'aria-modal': 'true', 'aria-labelledby': 'message' },
        element('p', { class: 'dialog-text', id: 'message' }, message),
        input,
        element(
          'footer',
          { class: 'dialog-actions' },
          element(
            'button',
            { id: 'corvelane-prompt-cancel', class: 'button', type: 'button', onclick: () => answer(null) },
            cancel,
          ),
          element(
            'button',
            {
              id: 'corvelane-prompt-ok',
              class: 'button is-primary',
              type: 'button',
              onclick: () => answer(input.value),
            },
            ok,
          ),
        ),
      ),
    ),
  );
  addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    // Enter on a button is left to its click. Otherwise Enter on Cancel would send the text.
    if (event.key === 'Enter' && event.target instanceof HTMLButtonElement) return;
    event.preventDefault();
    answer(event.key === 'Enter' ? input.value : null);
  });
  input.focus();
}
