/*
 * Draws the row for the integrated terminal's shell and keeps a draft beside the stored value.
 * Enter merely blurs the field, so saving has a single way in. A refusal keeps the draft and is
 * shown; success drops the draft, and the field follows `shell` again.
 */
import { useState } from 'react';
import { sentenceGap, useI18n } from '../ui/i18n.tsx';
import { SettingsRow } from './settings-group.tsx';

interface TerminalShellRowProps {
  /** Empty: the default shell. */
  shell: string;
  platform: string | undefined;
  /**
   * Resolves to the message to show when the value is refused, and to undefined when it was saved.
   */
  onSave: (shell: string) => Promise<string | undefined>;
}

const examples: Readonly<Record<string, string>> = { win32: 'pwsh.exe', darwin: '/bin/zsh' };

/** A field that is saved when it is left. What was typed stays until it has been saved. */
export function TerminalShellRow({ shell, platform, onSave }: TerminalShellRowProps) {
  const { t, language } = useI18n();
  // Undefined while nothing is being edited. `before` is the stored value from when the draft
  // began: if that was `/bin/zsh` and `shell` has since become `/bin/bash`, the row reports a
  // change made elsewhere.
  const [typed, setTyped] = useState<{ text: string; before: string }>();
  const [saving, setSaving] = useState(false);
  const [saved, setSaved] = useState(false);
  const [error, setError] = useState<string>();
  const title = t('Shell of integrated terminal');
  const defaultShell =
    platform === 'win32'
      ? 'Leave blank to use PowerShell 7, or Windows PowerShell if unavailable.'
      : 'Leave blank to use your default shell.';

  const save = async () => {
    // Leaving an untouched field sends nothing.
    if (!typed || saving) return;
    setSaving(true);
    setError(undefined);
    const refusal = await onSave(typed.text);
    setError(refusal);
    if (refusal === undefined) {
      setTyped(undefined);
      setSaved(true);
    }
    setSaving(false);
  };

  return (
    <SettingsRow
      title={title}
      description={t(defaultShell) + sentenceGap(language) + t('Applies to new or restarted terminals.')}
    >
      <div className="settings-field">
        <input
          className="field"
          aria-label={title}
          placeholder={examples[platform ?? ''] ?? '/bin/bash'}
          spellCheck={false}
          value={typed?.text ?? shell}
          disabled={saving}
          onChange={(event) => {
            // Later keystrokes carry the first `before` along; taking `shell` anew each time would
            // hide a change that arrived during typing.
            setTyped({ text: event.target.value, before: typed?.before ?? shell });
            setSaved(false);
            setError(undefined);
          }}
          onBlur={save}
          onKeyDown={(event) => {
            if (event.key === 'Enter') event.currentTarget.blur();
          }}
        />
        {typed && !saving && typed.before !== shell && (
          <small role="status">{t('This setting changed elsewhere. Your draft has been kept.')}</small>
        )}
        {error && (
          <p className="banner tone-error" role="alert">
            {t(error)}
          </p>
        )}
        {(saving || saved) && <small role="status">{t(saving ? 'Saving…' : 'Saved')}</small>}
      </div>
    </SettingsRow>
  );
}
