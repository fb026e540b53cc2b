/*
 * Shows what a restore would do to each file and lets the user leave files out before confirming.
 * The ticked ids are local state, and nothing is restored here: onConfirm hands the ids to the
 * parent. A preview of kind "file" gets a heading with the version number where it can be found in
 * the matter, and other previews show their own title.
 */
import { useRef, useState } from 'react';
import type { Matter, RestorePreview } from '../../../common/case.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { useFocusWhileOpen } from './use-focus-while-open.ts';

interface RestorePreviewRegionProps {
  preview: RestorePreview;
  matter: Matter;
  isBusy: boolean;
  /**
   * Gets the ids that are ticked, never an empty list, since the button is disabled then.
   */
  onConfirm: (fileIds: readonly string[]) => void;
  onCancel: () => void;
}

/** Every file that a restore would change, before it does. Made anew for each preview. */
export function RestorePreviewRegion({ preview, matter, isBusy, onConfirm, onCancel }: RestorePreviewRegionProps) {
  const { t } = useI18n();
  const { zh, l } = useLabels();
  // Files without a conflict start ticked. The initializer runs once per mount, so a new preview
  // in the same instance would keep the old ids. A file in conflict has a disabled checkbox and
  // can't join later.
  const [chosen, setChosen] = useState<readonly string[]>(() =>
    preview.items.filter(({ conflict }) => !conflict).map(({ fileId }) => fileId),
  );
  const region = useRef<HTMLElement>(null);

  // The section has tabIndex -1 so that script can focus it without making it a tab stop.
  useFocusWhileOpen(region);

  /** Which version of the file comes back. */
  const [item] = preview.kind === 'file' ? preview.items : [];
  // For a preview of another kind item is undefined, no file matches, and the empty list leads to
  // the plain title.
  const versions = matter.files?.find(({ id }) => id === item?.fileId)?.versions ?? [];
  // Versions are counted from 1: the third has index 2 and becomes 3. A missing version gives -1 +
  // 1 = 0, which the next line treats as not found.
  const number = versions.findIndex(({ id }) => id === item?.versionId) + 1;
  const restored = item && number > 0 && { name: item.name, number };

  // A tick first removes the id and then appends it, so an id can't be in the list twice. Paths
  // are shown only where the restore would move or rename the file.
  return (
    <section ref={region} className="card restore" aria-label={l('恢复预览', 'Restore preview')} tabIndex={-1}>
      <h3>
        {restored
          ? l(
              `将“${restored.name}”恢复为版本 ${restored.number}`,
              `Restore version ${restored.number} of “${restored.name}”`,
            )
          : t(preview.title)}
      </h3>
      {preview.items.map(({ fileId, name, fromPath, toPath, conflict }) => (
        <label key={fileId} className="restore-item">
          <input
            type="checkbox"
            disabled={isBusy || Boolean(conflict)}
            checked={chosen.includes(fileId)}
            onChange={({ target }) =>
              setChosen((before) => [...before.filter((id) => id !== fileId), ...(target.checked ? [fileId] : [])])
            }
          />
          <span>
            {name}
            {fromPath !== toPath && (
              <small className="path">
                {fromPath} → {toPath}
              </small>
            )}
            {conflict && <small className="error-text">{t(conflict)}</small>}
          </span>
        </label>
      ))}
      <div className="dialog-actions">
        <button type="button" className="button" disabled={isBusy} onClick={onCancel}>
          {l('取消', 'Cancel')}
        </button>
        <button
          type="button"
          className="button is-primary"
          disabled={isBusy || chosen.length === 0}
          onClick={() => onConfirm(chosen)}
        >
          {preview.kind === 'file' && l('确认恢复为新版本', 'Confirm restore as new version')}
          {preview.kind === 'task' &&
            (zh
              ? `撤销选中的 ${chosen.length} 项`
              : `Undo ${chosen.length} selected ${chosen.length === 1 ? 'item' : 'items'}`)}
        </button>
      </div>
    </section>
  );
}
