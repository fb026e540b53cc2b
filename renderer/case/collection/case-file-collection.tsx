import type { ReactNode } from 'react';
import type { Matter, OpenFileRef } from '../../../common/case.ts';
import type { CaseTab } from '../../shell/workbench-modules.ts';
import type { OpenOptions } from '../case-resource.ts';
import type { CaseView } from '../case-view.ts';

/** All functions stay the same for the life of the panel, so that rows can be `memo`. */
export interface CaseFileCollectionProps {
  matter: Matter;
  tab: CaseTab;
  view: CaseView;
  /** The changed settings alone; undefined drops one. */
  onView: (changes: { readonly [Name in keyof CaseView]?: CaseView[Name] | undefined }) => void;
  /** File ids in the order in which they were ticked. */
  selected: readonly string[];
  onSelected: (update: (selected: readonly string[]) => readonly string[]) => void;
  /** An action of the panel runs. */
  busy: boolean;
  onOpen: (ref: OpenFileRef, options?: OpenOptions) => void;
  /** Files, or one folder. */
  onImport: (folder: boolean) => void;
  onHandoff: () => void;
  onPrompt: (text: string) => void;
  onError: (message: string) => void;
  /** Version history and workpapers, which stand under the list. */
  children?: ReactNode;
}

export function CaseFileCollection({ matter, tab, onOpen, onImport, busy, children }: CaseFileCollectionProps) {
  const files = (matter.files ?? []).filter((file) => (file.role === 'material') === (tab === 'materials'));
  return (
    <div className="collection">
      <button type="button" className="button" disabled={busy} onClick={() => onImport(false)}>
        ＋
      </button>
      {files.map((file) => (
        <button
          key={file.id}
          type="button"
          className="button is-quiet"
          onClick={() => onOpen({ fileId: file.id, versionId: file.currentVersionId })}
        >
          {file.name}
        </button>
      ))}
      {children}
    </div>
  );
}
