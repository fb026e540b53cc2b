/*
 * Draws a navigation list of materials under three categories, with a first row for all files. The
 * chosen category belongs to the parent, which learns of a click through onChoose, while the
 * folded sections are state of this component. Each section filters the given files with
 * categoryOf and hands its members to RowsInView, whose rows open a file through onOpen.
 */
import { memo, useRef, useState } from 'react';
import type { CaseFile, MaterialCategory, OpenFileRef } from '../../../common/case.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { ChevronDownIcon } from '../../ui/icons.tsx';
import { useOneTabStop } from '../../ui/one-tab-stop.ts';
import { RowsInView } from '../../ui/rows-in-view.tsx';
import { ROW_HEIGHT } from '../../ui/windowed-rows.tsx';
import { categoryOf } from './case-files.ts';

/**
 * `as const` keeps the ids as literals and `satisfies` checks them against MaterialCategory, but
 * neither demands that every category is listed. The names are keys for t.
 */
const categories = [
  { id: 'evidence', name: 'Case evidence' },
  { id: 'reference', name: 'Legal references' },
  { id: 'template', name: 'Document template' },
] as const satisfies readonly { id: MaterialCategory; name: string }[];

interface MaterialCategoriesProps {
  files: readonly CaseFile[];
  /**
   * Undefined stands for all files, and the first row is then the pressed one.
   */
  chosen: MaterialCategory | undefined;
  onChoose: (category: MaterialCategory | undefined) => void;
  onOpen: (ref: OpenFileRef) => void;
}

/** The materials by what they are for, whatever else is sought in the list beside them. */
export const MaterialCategories = memo(function MaterialCategories(props: MaterialCategoriesProps) {
  const { files, chosen, onChoose, onOpen } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  // Holds the closed sections rather than the open ones, so every section starts open.
  const [folded, setFolded] = useState<readonly MaterialCategory[]>([]);
  const list = useRef<HTMLElement>(null);
  // The selector names the file rows and the category headers, so both take part in the same
  // keyboard stop.
  useOneTabStop(list, '.row, .category');
  return (
    <nav ref={list} className="categories" aria-label={l('材料分类', 'Material categories')}>
      <button type="button" className="row" aria-pressed={!chosen} onClick={() => onChoose(undefined)}>
        {t('All files')} · {files.length}
      </button>
      {categories.map(({ id, name }) => {
        // The count beside the name comes from all members, also while the section is folded. A
        // file for which categoryOf gives none of the listed ids would appear only in the count of
        // all files.
        const members = files.filter((file) => categoryOf(file) === id);
        const isFolded = folded.includes(id);
        // Folding and choosing are separate buttons: the chevron leaves the choice alone, and
        // choosing a category doesn't unfold it.
        return (
          <section key={id}>
            <div className="category">
              <button
                type="button"
                aria-expanded={!isFolded}
                aria-label={l(`${t(name)}的文件`, `Files of ${t(name)}`)}
                onClick={() => setFolded(isFolded ? folded.filter((one) => one !== id) : [...folded, id])}
              >
                <ChevronDownIcon className="chevron" />
              </button>
              <button type="button" aria-pressed={chosen === id} onClick={() => onChoose(id)}>
                {t(name)} · {members.length}
              </button>
            </div>
            {!isFolded && (
              <RowsInView scroller=".categories" count={members.length} rowHeight={ROW_HEIGHT}>
                {(index) => <CategoryFile key={members[index]!.id} file={members[index]!} onOpen={onOpen} />}
              </RowsInView>
            )}
          </section>
        );
      })}
    </nav>
  );
});

/**
 * The list passes onOpen on unwrapped, so these rows skip drawing as long as the parent keeps the
 * same function and the file object is unchanged.
 */
const CategoryFile = memo(function CategoryFile({
  file,
  onOpen,
}: { file: CaseFile } & Pick<MaterialCategoriesProps, 'onOpen'>) {
  // Opens the version that was current when the row was last drawn; the path appears as the
  // tooltip.
  return (
    <button
      type="button"
      className="row"
      title={file.relativePath}
      onClick={() => onOpen({ fileId: file.id, versionId: file.currentVersionId })}
    >
      <span className="one-line">{file.name}</span>
    </button>
  );
});
