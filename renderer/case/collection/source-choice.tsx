import { memo, useMemo, useState } from 'react';
import type { Anchor, CaseFile, DocumentRecord } from '../../../common/case.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { RowsInView } from '../../ui/rows-in-view.tsx';
import { sourceLabel } from '../../ui/source-label.ts';
import { ROW_HEIGHT } from '../../ui/windowed-rows.tsx';

interface SourceChoiceProps {
  documents: readonly DocumentRecord[];
  files: readonly CaseFile[] | undefined;
  chosen: readonly string[];
  onChange: (chosen: readonly string[]) => void;
}

/**
 * Passages by document, those of opened documents below their names. A large case has 100,000 of them: drawn is what is in
 * view, and again only when something about it changes, not with every letter that is typed beside it.
 */
export const SourceChoice = memo(function SourceChoice({ documents, files, chosen, onChange }: SourceChoiceProps) {
  const { t } = useI18n();
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set());
  const rows = useMemo(() => rowsOf(documents, opened), [documents, opened]);
  const versions = useMemo(() => versionNumbers(files), [files]);
  const choose = (id: string, isChosen: boolean) =>
    onChange(isChosen ? [...chosen, id] : chosen.filter((one) => one !== id));
  const toggle = (id: string) =>
    setOpened((before) =>
      before.has(id) ? new Set([...before].filter((one) => one !== id)) : new Set([...before, id]),
    );

  const drawDocument = ({ id, name }: DocumentRecord) => {
    const version = versions.get(id);
    const count = chosen.filter((anchorId) => anchorId.startsWith(`${id}-`)).length;
    const summary = [name, version && `${t('Version')} ${version}`, count > 0 && `${count} ${t('selected')}`];
    return (
      <details key={id} className="disclosure" open={opened.has(id)}>
        <summary
          onClick={(event) => {
            event.preventDefault();
            toggle(id);
          }}
        >
          <span className="one-line">{summary.filter(Boolean).join(' · ')}</span>
        </summary>
      </details>
    );
  };
  const drawPassage = (anchor: Anchor) => (
    <label key={anchor.id} className="source-option">
      <input
        type="checkbox"
        checked={chosen.includes(anchor.id)}
        onChange={({ target }) => choose(anchor.id, target.checked)}
      />
      <span>{sourceLabel(anchor, t)}</span>
      <span className="one-line path">{anchor.text.trimStart().slice(0, 120)}</span>
    </label>
  );
  return (
    <fieldset className="sources">
      <legend>{t('Sources')}</legend>
      <RowsInView scroller=".sources" count={rows.length} rowHeight={ROW_HEIGHT}>
        {(index) => {
          const row = rows[index]!;
          return 'anchors' in row ? drawDocument(row) : drawPassage(row);
        }}
      </RowsInView>
    </fieldset>
  );
});

function rowsOf(
  documents: readonly DocumentRecord[],
  opened: ReadonlySet<string>,
): readonly (DocumentRecord | Anchor)[] {
  return documents.flatMap((document) => {
    if (document.anchors.length === 0) return [];
    return opened.has(document.id) ? [document, ...document.anchors] : [document];
  });
}

/** Which version of its file a document is, where there are several. */
function versionNumbers(files: readonly CaseFile[] = []): ReadonlyMap<string, number> {
  const several = files.filter(({ versions }) => versions.length > 1);
  return new Map(several.flatMap(({ versions }) => versions.map(({ id }, index) => [id, index + 1] as const)));
}

/** In the order in which they are offered; passages that the case no longer has are left out. */
export function inOrder(chosen: readonly string[], documents: readonly DocumentRecord[]): string[] {
  const wanted = new Set(chosen);
  const cited = new Set(chosen.map((id) => id.slice(0, id.lastIndexOf('-'))));
  return documents
    .filter(({ id }) => cited.has(id))
    .flatMap(({ anchors }) => anchors.flatMap(({ id }) => (wanted.has(id) ? [id] : [])));
}
