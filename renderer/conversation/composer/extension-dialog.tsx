/*
 * Puts one question to the user and sends the answer back through `onRespond`, each time under the
 * question's own `requestId`. What is drawn and how it is answered follows from `kind`: a
 * confirmation answers with `confirmed`, a selection as soon as an option is pressed, and the text
 * kinds with the text held in local state. Cancel and the dialog's escape handler end in the same
 * `cancelled` response. Nothing here closes the dialog; that is left to whoever takes the
 * response.
 */
import { useState, type KeyboardEvent } from 'react';
import type { ExtensionDialogRequest, HostUiResponse } from '../../../common/extension-ui.ts';
import { Dialog } from '../../ui/dialog.tsx';

interface ExtensionDialogProps {
  dialog: ExtensionDialogRequest;
  onRespond: (response: HostUiResponse) => void;
}

/**
 * A question of an agent extension, which waits for the answer. To be keyed by the question's id: the same question in a
 * new state keeps what was entered. The dialog's own words are English, as the extensions' are.
 */
export function ExtensionDialog({ dialog, onRespond }: ExtensionDialogProps) {
  const { requestId, kind, title } = dialog;
  // Taken at mounting only, so a later `initialValue` does not overwrite what was typed.
  const [text, setText] = useState(kind === 'input' || kind === 'editor' ? (dialog.initialValue ?? '') : '');

  const cancel = () => onRespond({ requestId, cancelled: true });
  // A text field left empty is submitted as an empty string, which is an answer and not a
  // cancellation.
  const submit = () => onRespond(kind === 'confirm' ? { requestId, confirmed: true } : { requestId, value: text });

  const handleKey = (event: KeyboardEvent) => {
    // Plain Enter passes through, because the textarea needs it for line breaks.
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
    event.preventDefault();
    // A selection has no value to submit until an option is pressed, so here the shortcut is
    // swallowed and does nothing.
    if (kind !== 'select') submit();
  };

  return (
    <Dialog
      className="extension-dialog"
      title={title}
      description={kind === 'confirm' ? dialog.message : undefined}
      isUnasked={kind === 'confirm' || kind === 'select'}
      onEscape={cancel}
      onKey={handleKey}
      actions={
        <>
          <button type="button" className="button" onClick={cancel}>
            Cancel
          </button>
          {kind !== 'select' && (
            <button type="button" className="button is-primary" onClick={submit}>
              {kind === 'confirm' ? 'Confirm' : 'Submit'}
            </button>
          )}
        </>
      }
    >
      {kind === 'select' && (
        <div className="extension-dialog-options">
          {dialog.options.map((option, index) => (
            <button
              key={`${index} ${option}`}
              type="button"
              className="button"
              onClick={() => onRespond({ requestId, value: option })}
            >
              {option}
            </button>
          ))}
        </div>
      )}
      {kind === 'input' && (
        <input
          className="field"
          aria-label={title}
          placeholder={dialog.placeholder || 'Enter a value'}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      )}
      {kind === 'editor' && (
        <textarea className="field" aria-label={title} value={text} onChange={(event) => setText(event.target.value)} />
      )}
    </Dialog>
  );
}
