/*
 * Asks for a name, or for confirmation before trashing, and turns the answer into one
 * `ProjectEntryMutation`. Nothing is changed here: the caller carries out the mutation, supplies
 * `isBusy` and `error`, and takes the dialog away.
 */
import { useId, useState, type FormEvent } from 'react';
import type { ProjectEntryMutation } from '../../../common/case.ts';
import { withKnownEnding } from '../../../common/unread-papers.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { inFolder, nameOf, parentOf } from './folder-paths.ts';

/** What is to be named, or confirmed. For a new entry `path` is the folder to make it in. */
export interface EntryQuestion {
  operation: 'create-file' | 'create-directory' | 'rename' | 'trash';
  path: string;
}

interface EntryDialogProps extends EntryQuestion {
  isBusy: boolean;
  error: string;
  onSubmit: (mutation: ProjectEntryMutation) => void;
  onError: (message: string) => void;
  onClose: () => void;
}

export function EntryDialog({ operation, path, isBusy, error, onSubmit, onError, onClose }: EntryDialogProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  // Ties the submit button to the form, since the button is passed in `actions` and not placed
  // among the form's children.
  const formId = useId();
  const titles = {
    'create-file': l('新建文件', 'New file'),
    'create-directory': l('新建文件夹', 'New folder'),
    rename: l('重命名', 'Rename'),
    trash: l('移到废纸篓？', 'Move to Trash?'),
  };
  // For a rename the field starts with the present name; trashing has no field, hence the empty
  // text.
  const suggested = {
    'create-file': 'Untitled.txt',
    'create-directory': l('新建文件夹', 'New folder'),
    rename: nameOf(path),
    trash: '',
  };
  // Read on the first render only, so a different question needs a newly mounted dialog to get its
  // own suggestion.
  const [name, setName] = useState(suggested[operation]);

  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    // Comes before the name check, which the empty name of this operation would fail.
    if (operation === 'trash') onSubmit({ operation, path });
    else if (!name.trim() || /[/\\]/.test(name))
      onError(l('请输入不含路径分隔符的文件或文件夹名称。', 'Enter one file or folder name without path separators.'));
    else if (operation === 'rename')
      onSubmit({ operation: 'move', path, toPath: inFolder(parentOf(path), withKnownEnding(name, path)) });
    else onSubmit({ operation, path: inFolder(path, name) });
  };

  return (
    <Dialog
      title={titles[operation]}
      description={path || l('项目根目录', 'Project root')}
      isBusy={isBusy}
      onEscape={onClose}
      actions={
        <>
          <button type="button" className="button" disabled={isBusy} onClick={onClose}>
            {l('取消', 'Cancel')}
          </button>
          <button
            type="submit"
            form={formId}
            className={operation === 'trash' ? 'button is-danger' : 'button is-primary'}
            disabled={isBusy}
          >
            {operation === 'trash' ? l('移到废纸篓', 'Move to Trash') : l('保存', 'Save')}
          </button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        {operation === 'trash' ? (
          <p>
            {l(
              '可从系统废纸篓恢复。已保存的案件版本与引用会保留。',
              'The item can be restored from the system Trash. Saved case versions and citations are retained.',
            )}
          </p>
        ) : (
          <label className="label">
            {l('名称', 'Name')}
            <input
              className="field"
              value={name}
              disabled={isBusy}
              onChange={(event) => setName(event.target.value)}
              onFocus={(event) => event.target.select()}
            />
          </label>
        )}
      </form>
      {error && (
        <p className="error-text" role="alert">
          {t(error)}
        </p>
      )}
    </Dialog>
  );
}
