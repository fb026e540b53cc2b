/*
 * Draws a folding list of what a version rests on: first each sentence with its own sources and
 * papers, then the sources that no sentence names. The open state is kept in React as well as in
 * the details element, because the sentences are worked out only while the list is open. Pressing
 * a source passes its anchor id to `onSource`.
 */
import { useMemo, useState } from 'react';
import type { Matter } from '../../../common/case.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { useChange } from '../../ui/use-change.ts';
import { citationLabel, shownSentences, type ShownVersion } from './shown-version.ts';

interface CitedSourcesProps {
  matter: Matter;
  shown: ShownVersion;
  /** A passage is being replaced. */
  isEditing: boolean;
  onSource: (anchorId: string) => void;
}

/**
 * What each sentence of a version rests on: papers for others don't show it themselves. Made anew for each version, so
 * that it begins closed.
 */
export function CitedSources({ matter, shown, isEditing, onSource }: CitedSourcesProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const [open, setOpen] = useState(false);
  // Where there is little height, it belongs to the passage.
  useChange(isEditing, () => {
    if (isEditing && window.innerHeight < 800) setOpen(false);
  });
  const { sources, numbered, replaced, isReadOnly, file, version, document } = shown;
  // While the list is closed, or without a file or version, this is an empty array and the
  // sentences are not computed. The count in the summary comes from `sources`, so it is right even
  // then.
  const sentences = useMemo(
    () => (open && file && version ? shownSentences(matter, file, version, document?.anchors) : []),
    [open, matter, file, version, document],
  );
  const named = new Set(sentences.flatMap((sentence) => sentence.sources));
  // With sources a, b and c and sentences that name only b, this leaves a and c, which are drawn
  // after the sentences.
  const others = sources.filter((id) => !named.has(id));
  // `index` is the place in `sources`, so a source is labelled alike under each sentence that
  // rests on it. The number in brackets is counted from `numbered` instead: the third id there
  // shows [3], and an id that isn't in it shows none.
  const source = (id: string, index: number) => {
    const label = citationLabel(matter, id, { index, isReadOnly }, { t, l });
    return (
      <button key={id} type="button" className="row" title={label} onClick={() => onSource(id)}>
        {numbered.includes(id) && <span className="source-number">[{numbered.indexOf(id) + 1}]</span>}
        <span className="one-line">{label}</span>
        {replaced.has(id) && <span className="badge tone-changed">{l('已有新版本', 'Replaced')}</span>}
      </button>
    );
  };
  return (
    <details className="disclosure" open={open} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        {l('引用', 'Sources')} {sources.length}
        <span className="hint">{open ? l('收起引用', 'Hide sources') : l('展开引用', 'Show sources')}</span>
      </summary>
      {open && (
        <div className="cited-sources">
          {sentences.map((sentence, place) => (
            <div key={place} className="cited-sentence">
              <p>{sentence.text}</p>
              {sentence.sources.map((id) => source(id, sources.indexOf(id)))}
              {sentence.papers?.map((name) => (
                <p key={name} className="row">
                  <span className="one-line">{name}</span>
                  <span className="badge tone-pending">{l('请核对原件', 'Check the original')}</span>
                </p>
              ))}
            </div>
          ))}
          {others.map((id) => source(id, sources.indexOf(id)))}
        </div>
      )}
    </details>
  );
}
