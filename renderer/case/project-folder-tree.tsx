import { useLabels } from '../ui/i18n.tsx';

export interface ProjectFolderTreeProps {
  workspaceId: string;
  active: boolean;
  collapsed: boolean;
  onToggleCollapsed: () => void;
}

/** Loads again when the case changes; what it marks and opens goes over `useCaseDesk()`. */
export function ProjectFolderTree({ collapsed }: ProjectFolderTreeProps) {
  const { l } = useLabels();
  return (
    <nav className="tree" hidden={collapsed} aria-label={l('项目目录树', 'Project folders')}>
      <p className="empty">{l('案件文件夹的目录将显示在这里。', 'The folders of the case will be listed here.')}</p>
    </nav>
  );
}
