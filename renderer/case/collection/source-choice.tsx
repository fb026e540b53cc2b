import { memo, useDeferredValue } from 'react';
import type { Anchor, CaseFile, DocumentRecord } from '../../../common/case.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { sourceLabel } from '../../ui/source-label.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { Disclosure } from './disclosure.tsx';

interface SourceChoiceProps {
  documents: readonly DocumentRecord[];
  files: readonly CaseFile[];
  chosen: readonly string[];
  onChange: (chosen: readonly string[]) => void;
}

const none: readonly DocumentRecord[] = [];

/** Passages by document. A large case has 100,000 of them: only those of opened documents are drawn. */
export function SourceChoice({ documents, files, chosen, onChange }: SourceChoiceProps) {
  const { t } = useI18n();
  // The form around can be written in at once; hundreds of documents come right after it.
  const offered = useDeferredValue(documents, none);
  const versions = new Map(
    files.flatMap((file) =>
      file.versions.length > 1 ? file.versions.map(({ id }, index) => [id, index + 1] as const) : [],
    ),
  );
  const choose = useStableCallback((id: string, isChosen: boolean) =>
    onChange(isChosen ? [...chosen, id] : chosen.filter((one) => one !== id)),
  );
  return (
    <fieldset className="sources">
      <legend>{t('Sources')}</legend>
      {offered.map(({ id, name, anchors }) => {
        if (anchors.length === 0) return null;
        const count = chosen.filter((anchorId) => anchorId.startsWith(`${id}-`)).length;
        const version = versions.get(id);
        const summary = [name, version && `${t('Version')} ${version}`, count > 0 && `${count} ${t('selected')}`];
        return (
          <Disclosure key={id} summary={<span className="one-line">{summary.filter(Boolean).join(' · ')}</span>}>
            {() =>
              anchors.map((anchor) => (
                <SourceOption key={anchor.id} anchor={anchor} checked={chosen.includes(anchor.id)} onChange={choose} />
              ))
            }
          </Disclosure>
        );
      })}
    </fieldset>
  );
}

/** In the order in which they are offered; passages that the case no longer has are left out. */
export function inOrder(chosen: readonly string[], documents: readonly DocumentRecord[]): string[] {
  const wanted = new Set(chosen);
  return documents.flatMap(({ anchors }) => anchors.flatMap(({ id }) => (wanted.has(id) ? [id] : [])));
}

interface SourceOptionProps {
  anchor: Anchor;
  checked: boolean;
  onChange: (id: string, isChosen: boolean) => void;
}

const SourceOption = memo(function SourceOption({ anchor, checked, onChange }: SourceOptionProps) {
  const { t } = useI18n();
  return (
    <label className="source-option">
      <input type="checkbox" checked={checked} onChange={({ target }) => onChange(anchor.id, target.checked)} />
      <span>{sourceLabel(anchor, t)}</span>
      <span className="one-line path">{anchor.text.slice(0, 120)}</span>
    </label>
  );
});
