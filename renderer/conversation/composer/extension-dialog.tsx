import { useId, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react';
import type { ExtensionDialogRequest, HostUiResponse } from '../../../common/extension-ui.ts';
import { getFocusableElements, trapDialogFocus } from '../../ui/dialog-focus.tsx';
import { isComposing } from './composer-keys.ts';

interface ExtensionDialogProps {
  dialog: ExtensionDialogRequest;
  onRespond: (response: HostUiResponse) => void;
}

/**
 * A question of an agent extension, which waits for the answer. To be keyed by the question's id: the same question in a
 * new state keeps what was entered. The dialog's own words are English, as the extensions' are.
 */
export function ExtensionDialog({ dialog, onRespond }: ExtensionDialogProps) {
  const { requestId, kind } = dialog;
  const id = useId();
  const panel = useRef<HTMLDivElement>(null);
  const [text, setText] = useState(kind === 'input' || kind === 'editor' ? (dialog.initialValue ?? '') : '');

  useLayoutEffect(() => {
    // The field, the first option, or "Cancel" where a confirmation is asked for.
    if (panel.current) getFocusableElements(panel.current)[0]?.focus();
  }, []);

  const cancel = () => onRespond({ requestId, cancelled: true });
  const submit = () => onRespond(kind === 'confirm' ? { requestId, confirmed: true } : { requestId, value: text });

  const handleKeyDown = (event: KeyboardEvent) => {
    if (isComposing(event)) return;
    if (event.key === 'Tab') trapDialogFocus(event, panel.current);
    if (event.key === 'Escape') {
      event.preventDefault();
      cancel();
    }
    if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) {
      event.preventDefault();
      if (kind !== 'select') submit();
    }
  };

  return (
    <div className="scrim">
      <div
        ref={panel}
        className="dialog extension-dialog"
        role="dialog"
        aria-modal="true"
        aria-labelledby={`${id}title`}
        aria-describedby={kind === 'confirm' ? `${id}message` : undefined}
        onKeyDown={handleKeyDown}
      >
        <h2 className="dialog-title" id={`${id}title`}>
          {dialog.title}
        </h2>
        {kind === 'confirm' && <p id={`${id}message`}>{dialog.message}</p>}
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
            aria-labelledby={`${id}title`}
            placeholder={dialog.placeholder || 'Enter a value'}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
        )}
        {kind === 'editor' && (
          <textarea
            className="field"
            aria-labelledby={`${id}title`}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
        )}
        <div className="dialog-actions">
          <button type="button" className="button" onClick={cancel}>
            Cancel
          </button>
          {kind !== 'select' && (
            <button type="button" className="button is-primary" onClick={submit}>
              {kind === 'confirm' ? 'Confirm' : 'Submit'}
            </button>
          )}
        </div>
      </div>
    </div>
  );
}
