import type { Ref } from 'react';
import { useCaseDesk } from './case-desk.ts';
import { useOpenCase } from './open-case.ts';
import { FolderTree } from './folder-tree/folder-tree.tsx';

export interface ProjectFolderTreeProps {
  ref?: Ref<HTMLElement>;
  workspaceId: string;
  active: boolean;
  collapsed: boolean;
  onToggleCollapsed: () => void;
}

/** The folder tree of the shown project: it marks the file that is read, and follows the changes of the case. */
export function ProjectFolderTree(props: ProjectFolderTreeProps) {
  const { openFromTree } = useCaseDesk();
  const { matter, revealedPath } = useOpenCase();
  return (
    <FolderTree
      key={props.workspaceId}
      {...props}
      selectedPath={revealedPath}
      refreshKey={matter?.updatedAt}
      onOpenFile={openFromTree}
    />
  );
}
