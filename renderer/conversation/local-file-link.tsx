import type { MouseEvent, ReactNode } from 'react';
import { useI18n } from '../ui/i18n.tsx';

interface LocalFileLinkProps {
  path: string;
  children: ReactNode;
  onOpen: (path: string) => void;
  onReveal?: ((path: string) => void) | undefined;
}

/** A file of this machine that a message names. */
export function LocalFileLink({ path, children, onOpen, onReveal }: LocalFileLinkProps) {
  const { t } = useI18n();
  return (
    <button
      type="button"
      className="file-link"
      title={t('Open {file} · Right-click to show in Finder', { file: path })}
      onClick={() => onOpen(path)}
      onContextMenu={onReveal && revealOnRightClick(path, onReveal)}
    >
      {children}
    </button>
  );
}

/** The second button of a file shows it in its folder, in place of the page's menu. */
export function revealOnRightClick(path: string, onReveal: (path: string) => void) {
  return (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onReveal(path);
  };
}
