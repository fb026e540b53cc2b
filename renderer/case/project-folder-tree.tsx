import { useI18n } from '../ui/i18n.tsx';

export interface ProjectFolderTreeProps {
  workspaceId: string;
  /** A change loads the tree again. */
  refreshKey: string;
  selectedPath: string | undefined;
  active: boolean;
  collapsed: boolean;
  onToggleCollapsed: () => void;
  onOpenFile: (path: string, options?: { pin: boolean }) => void;
}

export function ProjectFolderTree({ collapsed }: ProjectFolderTreeProps) {
  const { language } = useI18n();
  return (
    <nav className="tree" hidden={collapsed} aria-label={language === 'zh-CN' ? '项目目录树' : 'Project folders'}>
      <p className="empty">
        {language === 'zh-CN' ? '案件文件夹的目录将显示在这里。' : 'The folders of the case will be listed here.'}
      </p>
    </nav>
  );
}
