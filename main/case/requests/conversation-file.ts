/*
 * Turns a path from a conversation into a file and version of the case. A file already imported
 * from that path is tried first, then an attachment shown in the asking window, which is received
 * and published. What remains goes to files.resolveFile, as does any path when the case has no
 * project folder.
 */
import { resolve } from 'node:path';
import type { FileRef } from '../../../common/case.ts';
import type { TranscriptItem } from '../../../common/transcript.ts';
import type { CaseRequest, CaseSide } from '../owners/case-side.ts';

/** The exact version that a path or link in a conversation means. Attached files are taken into the case for that. */
export async function resolveConversationFile(
  side: CaseSide,
  { window, owner }: CaseRequest,
  id: string,
  path: string,
): Promise<FileRef> {
  const { files, store } = owner;
  const matter = await store.get(id);
  if (typeof path !== 'string') throw new Error('文件路径无效');
  const { projectPath } = matter;
  if (projectPath !== undefined) {
    const imported = matter.files?.find((file) => file.importedFrom === path);
    const [first] = imported?.versions ?? [];
    // Answers the first version, so a link keeps its meaning: after an edit makes version 2, the
    // attachment still means version 1.
    if (imported && first && !isBelow(projectPath, resolve(path))) {
      return { fileId: imported.id, versionId: first.id };
    }
    if (!isBelow(projectPath, path) && (await isAttachedIn(side, window, projectPath, path))) {
      const received = await files.receive(id, path, 'Conversation attachment');
      side.publish('onChanged', received);
      const file = received.files?.find((file) => file.importedFrom === path);
      if (file) return { fileId: file.id, versionId: file.currentVersionId };
    }
  }
  return files.resolveFile(id, path);
}

/** Only what the lawyer attached in the conversation that the asking window shows: an answer could name any path. */
async function isAttachedIn(
  { application, transcriptIn }: CaseSide,
  window: CaseRequest['window'],
  projectPath: string,
  path: string,
): Promise<boolean> {
  const shown = await transcriptIn(window);
  const folder = shown && application.getWorkspacePath(shown.workspaceId);
  // The window may show a conversation of another project, whose attachments must not enter this
  // case.
  if (!shown || !folder || resolve(folder) !== projectPath) return false;
  return shown.transcript.some((item) => attachedPaths(item).includes(path));
}

function attachedPaths(item: TranscriptItem): string[] {
  if (item.kind !== 'message' || item.role !== 'user') return [];
  return (item.attachments ?? []).flatMap((attachment) => (attachment.kind === 'file' ? [attachment.fsPath] : []));
}

function isBelow(folder: string, path: string): boolean {
  // The separator belongs to the prefix: /cases/Ab is not below /cases/A, nor is a folder below
  // itself.
  return path.startsWith(`${folder}/`) || path.startsWith(`${folder}\\`);
}
