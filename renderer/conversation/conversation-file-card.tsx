import { use, useCallback } from 'react';
import { fileScheme, linkedFile } from '../../common/links.ts';
import { FileActions, type CaseFileTarget } from '../ui/file-actions.tsx';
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
  const workspaceId = use(CaseFileScope);
  const title = name || path.split(/[\\/]/).at(-1)!;
  // An agent may call the file by its title.
  const [, type] = /\.(\w{1,5})$/.exec(title) ?? [];
  const resolveFile = useCallback(() => resolveCaseFile(workspaceId ?? '', path), [workspaceId, path]);
  const fallbackFile = workspaceId && !path.startsWith(fileScheme) ? { workspaceId, path } : undefined;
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
      {workspaceId && <FileActions resolveFile={resolveFile} fallbackFile={fallbackFile} />}
    </span>
  );
}

/** The card of a file that a tool has written. */
export function GeneratedArtifactCard({ path, onOpen }: { path: string; onOpen: (path: string) => void }) {
  return <ConversationFileCard path={path} onOpen={onOpen} />;
}

export async function resolveCaseFile(workspaceId: string, path: string): Promise<CaseFileTarget> {
  const cases = window.legalApp;
  if (!cases) throw new Error('File action target is unavailable');
  const matter = await cases.project(workspaceId);
  const linked = linkedFile(path);
  if (!linked) return { id: matter.id, ref: await cases.resolveFile(matter.id, path) };
  // The link names one exact version, which may lie in another case of the same account.
  const { matterId, ref } = await cases.resolveHistoricalReference(matter.id, linked);
  return { id: matterId, ref };
}
