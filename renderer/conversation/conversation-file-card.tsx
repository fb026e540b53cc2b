import { use, useCallback, useState, type MouseEvent } from 'react';
import { fileScheme, linkedFile } from '../../common/links.ts';
import type { LegalApp } from '../../common/requests/case.ts';
import { ContextMenu, type MenuAnchor } from '../ui/context-menu.tsx';
import { FileActionMenuItems, FileActions, type CaseFileTarget } from '../ui/file-actions.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { FileIcon } from '../ui/icons.tsx';
import { CaseFileScope } from '../ui/page-contexts.ts';

interface ConversationFileCardProps {
  /** A `corvelane-file:` link or a file's path. */
  path: string;
  name?: string | undefined;
  onOpen: (path: string) => void;
}

/** A file that a conversation names: it opens at a press and, in a project, also with other programs. */
export function ConversationFileCard({ path, name, onOpen }: ConversationFileCardProps) {
  const { t } = useI18n();
  const title = titleOf(path, name);
  // An agent may call the file by its title.
  const [, type] = /\.(\w{1,5})$/.exec(title) ?? [];
  const target = useFileTarget(path);
  return (
    <span className="card file-card">
      <button type="button" aria-label={t('Open {file}', { file: title })} onClick={() => onOpen(path)}>
        <FileIcon />
        <strong className="one-line">{title}</strong>
        <small className="one-line" aria-hidden="true">
          {type && `${type.toUpperCase()} · `}
          {t('Open preview')}
        </small>
      </button>
      {target && <FileActions {...target} />}
    </span>
  );
}

/** The same in the line of a sentence. Other programs are offered by the second button of the mouse. */
export function FileInSentence({ path, name, onOpen }: ConversationFileCardProps) {
  const { t } = useI18n();
  const [button, setButton] = useState<HTMLButtonElement | null>(null);
  const [menu, setMenu] = useState<MenuAnchor>();
  const title = titleOf(path, name);
  const target = useFileTarget(path);
  const openMenu = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setMenu({ x: event.clientX, y: event.clientY });
  };
  return (
    <>
      <button
        ref={setButton}
        type="button"
        className="file-in-sentence"
        aria-label={t('Open {file}', { file: title })}
        title={title}
        onClick={() => onOpen(path)}
        onContextMenu={target && openMenu}
      >
        <FileIcon />
        <span className="one-line">{title}</span>
      </button>
      {target && menu && (
        <ContextMenu anchor={menu} anchorElement={button} label={t('Open with')} onClose={() => setMenu(undefined)}>
          <FileActionMenuItems {...target} applicationsInline />
        </ContextMenu>
      )}
    </>
  );
}

function titleOf(path: string, name: string | undefined): string {
  return name || path.split(/[\\/]/).at(-1)!;
}

/** What other programs are given; nothing outside of a project. */
function useFileTarget(path: string) {
  const workspaceId = use(CaseFileScope);
  const resolveFile = useCallback(
    (legal: LegalApp) => resolveCaseFile(legal, workspaceId ?? '', path),
    [workspaceId, path],
  );
  if (!workspaceId) return undefined;
  return { resolveFile, fallbackFile: path.startsWith(fileScheme) ? undefined : { workspaceId, path } };
}

/** The card of a file that a tool has written. */
export function GeneratedArtifactCard({ path, onOpen }: { path: string; onOpen: (path: string) => void }) {
  return <ConversationFileCard path={path} onOpen={onOpen} />;
}

export async function resolveCaseFile(legal: LegalApp, workspaceId: string, path: string): Promise<CaseFileTarget> {
  const matter = await legal.project(workspaceId);
  const linked = linkedFile(path);
  if (!linked) return { id: matter.id, ref: await legal.resolveFile(matter.id, path) };
  // The link names one exact version, which may lie in another case of the same account.
  const { matterId, ref } = await legal.resolveHistoricalReference(matter.id, linked);
  return { id: matterId, ref };
}
