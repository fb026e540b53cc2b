/*
 * Draws a bar for the marked passage and, while it is being edited, a field for its replacement.
 * Nothing is kept here: selection, typed text and editing state come in through `reading` and go
 * back as partial changes through `onReading`. A replacement is saved by handing the marked text
 * and the new text to the host.
 */
import { useLayoutEffect, useRef } from 'react';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import type { ReadingState } from '../case-resource.ts';

interface PassageActionsProps {
  reading: ReadingState;
  busy: boolean;
  isReadOnly: boolean;
  /** The format is one whose passages can be replaced. */
  isEditable: boolean;
  onReading: (changes: ReadingState) => void;
  /** With what the agent is asked to do. */
  onPrompt: (instruction: string) => void;
  /**
   * Gets the passage as it is marked at that moment. An empty replacement is passed on like any
   * other.
   */
  onSave: (passage: string, replacement: string) => void;
}

/** What can be done with the passage that is marked: ask about it, have it changed, or replace it here. */
export function PassageActions({ reading, busy, isReadOnly, isEditable, ...host }: PassageActionsProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { onReading, onPrompt } = host;
  const marked = reading.selection?.text ?? '';
  // Text typed for clause A comes back when A is marked and edited again; editing B starts from
  // the words of B.
  const { replacement = '', replacementOf } = reading;
  // No selection and an emptied one both end here. The hooks above must stay before this return,
  // as React needs them called in the same order at each render.
  if (marked === '') return null;

  // What was typed for another clause would be one press away from standing in this one.
  const edit = () =>
    onReading({ editing: true, replacement: replacementOf === marked ? replacement : marked, replacementOf: marked });
  return (
    <>
      <div className="selection-bar">
        <span className="one-line" title={marked}>
          {marked.slice(0, 90)}
        </span>
        <button
          type="button"
          className="button is-quiet is-small"
          onClick={() => onPrompt(t('Explain this passage and check its sources.'))}
        >
          {t('Ask')}
        </button>
        {!isReadOnly && (
          <button
            type="button"
            className="button is-quiet is-small"
            onClick={() => onPrompt(t('Revise the selected passage. Preserve the rest of the document.'))}
          >
            {t('Request change')}
          </button>
        )}
        {isEditable && !isReadOnly && (
          <button type="button" className="button is-quiet is-small" disabled={busy} onClick={edit}>
            {l('修改选段', 'Edit passage')}
          </button>
        )}
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t('Clear selection')}
          disabled={busy}
          onClick={({ currentTarget }) => {
            // The bar has to lie inside an element with the class `reader`; without one, there
            // would be nothing to search for frames.
            unmark(currentTarget.closest('.reader')!);
            // The typed replacement isn't part of this change, so clearing the selection doesn't
            // itself discard it.
            onReading({ selection: { text: '', location: '' }, editing: false });
          }}
        >
          <span className="glyph">×</span>
        </button>
      </div>
      {reading.editing && !isReadOnly && (
        <PassageEditor
          replacement={replacement}
          busy={busy}
          onChange={(text) => onReading({ replacement: text })}
          onCancel={() => onReading({ editing: false })}
          onSave={() => host.onSave(marked, replacement)}
        />
      )}
    </>
  );
}

/** Words that stayed marked would be dragged away by the next attempt to mark them. */
function unmark(reader: Element): void {
  // Each document has a selection of its own, so clearing the window's leaves those in frames
  // standing. A frame whose document can't be reached gives null and is skipped.
  document.getSelection()?.removeAllRanges();
  for (const frame of reader.querySelectorAll('iframe')) frame.contentDocument?.getSelection()?.removeAllRanges();
}

interface PassageEditorProps {
  /**
   * Comes from the host and returns to it with each keystroke, so the text doesn't depend on this
   * editor staying mounted.
   */
  replacement: string;
  busy: boolean;
  onChange: (text: string) => void;
  onCancel: () => void;
  onSave: () => void;
}

function PassageEditor({ replacement, busy, onChange, onCancel, onSave }: PassageEditorProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const field = useRef<HTMLTextAreaElement>(null);
  // Runs once, when the editor is mounted and before it is painted, so later keystrokes don't move
  // the caret.
  useLayoutEffect(() => {
    // Not when an edit comes back with the window: then nobody pressed anything here.
    const pressed = document.activeElement;
    // Focus in the same reader means that its edit button was pressed just now. Focus in another
    // pane is not taken away.
    if (pressed instanceof HTMLElement && pressed.closest('.reader') === field.current?.closest('.reader')) {
      field.current?.focus();
      // As an unsigned number -1 becomes the largest there is, and the browser cuts it to the
      // length of the text. That puts the caret after the last character with nothing selected.
      field.current?.setSelectionRange(-1, -1);
    }
  }, []);
  // While `busy`, the field is locked along with both buttons, so the text can't change during a
  // save.
  return (
    <div className="passage-editor">
      <textarea
        ref={field}
        className="field"
        aria-label={l('替换文字', 'Replacement text')}
        rows={4}
        value={replacement}
        disabled={busy}
        onChange={(event) => onChange(event.target.value)}
      />
      <p className="hint">
        {l(
          '保存为新版本或工作稿，原材料与复核记录保留。',
          'Saving creates a new version or working document. The source and review status are preserved.',
        )}
      </p>
      <button type="button" className="button" disabled={busy} onClick={onCancel}>
        {t('Cancel')}
      </button>
      <button type="button" className="button is-primary" disabled={busy} onClick={onSave}>
        {l('保存修订', 'Save revision')}
      </button>
    </div>
  );
}
