/*
 * Offers the passages of a case as checkboxes grouped by document, and puts chosen passages into
 * document order. SourceChoice flattens documents and the passages of opened ones into a single
 * list of rows, so that RowsInView can draw them by index. The ticked ids belong to the parent,
 * while the opened documents are local state. Passage ids begin with the id of their document and
 * a hyphen, and both the count per document and inOrder depend on that.
 */
import { memo, useMemo, useState } from 'react';
import type { Anchor, CaseFile, DocumentRecord } from '../../../common/case.ts';
import { nameInCase } from '../../../common/name-in-case.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { RowsInView } from '../../ui/rows-in-view.tsx';
import { sourceLabel } from '../../ui/source-label.ts';
import { ROW_HEIGHT } from '../../ui/windowed-rows.tsx';

interface SourceChoiceProps {
  documents: readonly DocumentRecord[];
  files: readonly CaseFile[] | undefined;
  /**
   * In the order of ticking, since a new id is appended; inOrder gives the order of the documents.
   */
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
  // Ticking a passage changes neither dependency, so the long list isn't rebuilt for it.
  const rows = useMemo(() => rowsOf(documents, opened), [documents, opened]);
  const papers = useMemo(() => papersByDocument(files), [files]);
  const choose = (id: string, isChosen: boolean) =>
    onChange(isChosen ? [...chosen, id] : chosen.filter((one) => one !== id));
  // Makes a new Set each time, because rows is recomputed only when the identity of opened
  // changes.
  const toggle = (id: string) =>
    setOpened((before) =>
      before.has(id) ? new Set([...before].filter((one) => one !== id)) : new Set([...before, id]),
    );

  const drawDocument = ({ id, name }: DocumentRecord) => {
    // A document that belongs to no file keeps its own name and shows no version.
    const { name: today = name, version } = papers.get(id) ?? {};
    const count = chosen.filter((anchorId) => anchorId.startsWith(`${id}-`)).length;
    // Empty parts are dropped: the first of two versions with two ticked passages reads
    // "Lease.docx · Version 1 · 2 selected", and with none ticked the last part is missing.
    const summary = [today, version && `${t('Version')} ${version}`, count > 0 && `${count} ${t('selected')}`];
    return (
      <details key={id} className="disclosure" open={opened.has(id)}>
        <summary
          onClick={(event) => {
            // Stops the browser from toggling the details element itself, so that its open state
            // comes from opened alone. The passages are separate rows, not children of this
            // element.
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
          // Only documents have anchors, which tells the two kinds of row apart.
          return 'anchors' in row ? drawDocument(row) : drawPassage(row);
        }}
      </RowsInView>
    </fieldset>
  );
});

/**
 * Documents without passages get no row. With 3, 0 and 2 passages and the first document opened,
 * the list has 1 + 3 + 1 = 5 rows.
 */
function rowsOf(
  documents: readonly DocumentRecord[],
  opened: ReadonlySet<string>,
): readonly (DocumentRecord | Anchor)[] {
  return documents.flatMap((document) => {
    if (document.anchors.length === 0) return [];
    return opened.has(document.id) ? [document, ...document.anchors] : [document];
  });
}

interface Paper {
  /** Of its file today; a document keeps the one that it came with. */
  name: string;
  /** Where there are several. */
  version: number | undefined;
}

/**
 * Every version points to its own document, and all versions of a file share the file's present
 * name. If a documentId occurs twice, the later entry wins. A file with a single version gets no
 * number.
 */
function papersByDocument(files: readonly CaseFile[] = []): ReadonlyMap<string, Paper> {
  return new Map(
    files.flatMap((file) => {
      const { versions } = file;
      const name = nameInCase(files, file);
      return versions.map(({ documentId }, index) => {
        return [documentId, { name, version: versions.length > 1 ? index + 1 : undefined }] as const;
      });
    }),
  );
}

/** In the order in which they are offered; passages that the case no longer has are left out. */
export function inOrder(chosen: readonly string[], documents: readonly DocumentRecord[]): string[] {
  const wanted = new Set(chosen);
  // Cuts at the last hyphen, so a document id may contain hyphens itself: "a-b-3" belongs to
  // "a-b". Documents without a chosen passage are then skipped without walking their anchors.
  const cited = new Set(chosen.map((id) => id.slice(0, id.lastIndexOf('-'))));
  // With documents a and b, the choice ['b-2', 'a-1'] comes back as ['a-1', 'b-2'].
  return documents
    .filter(({ id }) => cited.has(id))
    .flatMap(({ anchors }) => anchors.flatMap(({ id }) => (wanted.has(id) ? [id] : [])));
}
