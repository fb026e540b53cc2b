import { createHash } from 'node:crypto';
import { basename } from 'node:path';
import type { Catalog, SessionRecord } from './catalog.ts';
import { sessionKey } from './types.ts';
import type { CatalogWorkspace, SessionRef } from './types.ts';

/** What happens to the list of workspaces and sessions. Nothing is written for one that comes back as it was. */

/** Lists a folder, or gives it another name when it is listed already. */
export function withWorkspace(catalog: Catalog, folder: string, name: string | undefined): Catalog {
  const { workspaces } = catalog;
  const known = workspaces.findIndex((workspace) => workspace.path === folder);
  const workspace = workspaces[known];
  if (workspace) {
    if (!name || workspace.displayName === name) return catalog;
    return { ...catalog, workspaces: workspaces.with(known, { ...workspace, displayName: name }) };
  }
  const added: CatalogWorkspace = {
    workspaceId: workspaceIdOf(folder),
    path: folder,
    displayName: name || basename(folder) || folder,
    lastOpenedAt: new Date().toISOString(),
    sortOrder: Math.max(-1, ...workspaces.map((other) => other.sortOrder ?? 0)) + 1,
  };
  return { ...catalog, workspaces: [...workspaces, added] };
}

export function withWorkspaceName(catalog: Catalog, workspaceId: string, displayName: string): Catalog {
  const workspaces = catalog.workspaces.map((workspace) =>
    workspace.workspaceId === workspaceId ? { ...workspace, displayName } : workspace,
  );
  return { ...catalog, workspaces };
}

export function withoutWorkspace(catalog: Catalog, workspaceId: string): Catalog {
  const stays = (entry: { workspaceId: string }) => entry.workspaceId !== workspaceId;
  return {
    ...catalog,
    workspaces: catalog.workspaces.filter(stays),
    sessions: catalog.sessions.filter(stays),
    worktrees: catalog.worktrees.filter(stays),
  };
}

/** Nothing for a workspace that was removed while its session was at work. */
export function withSession(catalog: Catalog, record: SessionRecord): Catalog {
  const { workspaces, sessions } = catalog;
  if (!workspaces.some(({ workspaceId }) => workspaceId === record.workspaceId)) return catalog;
  const at = sessions.findIndex((other) => isRecordOf(other, record));
  return { ...catalog, sessions: at < 0 ? [...sessions, record] : sessions.with(at, record) };
}

/** Another list for some of a workspace's sessions: those that changed, without those that are gone. */
export function withFoundSessions(
  catalog: Catalog,
  workspaceId: string,
  changed: readonly SessionRecord[],
  gone: readonly string[],
): Catalog {
  const replaced = new Set([...gone, ...changed.map((record) => record.sessionId)]);
  const others = catalog.sessions.filter(
    (record) => record.workspaceId !== workspaceId || !replaced.has(record.sessionId),
  );
  return { ...catalog, sessions: [...others, ...changed] };
}

/** The session is on its way: until the application has followed, the list tells from where and to where. */
export function withMove(catalog: Catalog, sourceRef: SessionRef, targetRef: SessionRef): Catalog {
  return { ...catalog, moves: [...withoutMove(catalog, sourceRef).moves, { sourceRef, targetRef }] };
}

export function withoutMove(catalog: Catalog, source: SessionRef): Catalog {
  return { ...catalog, moves: catalog.moves.filter((move) => sessionKey(move.sourceRef) !== sessionKey(source)) };
}

/** The session is listed under its new workspace. */
export function relocated(catalog: Catalog, from: SessionRef, to: SessionRef): Catalog {
  const sessions = catalog.sessions.map((record) =>
    isRecordOf(record, from) ? { ...record, workspaceId: to.workspaceId } : record,
  );
  return { ...catalog, sessions };
}

function isRecordOf(record: SessionRecord, { workspaceId, sessionId }: SessionRef): boolean {
  return record.sessionId === sessionId && record.workspaceId === workspaceId;
}

/** The same folder has the same id in every catalog, so a lost list of projects loses no thread. */
function workspaceIdOf(path: string): string {
  const name = basename(path)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 24);
  return `${name || 'project'}-${createHash('sha256').update(path).digest('hex').slice(0, 12)}`;
}

const sessionsByWorkspace = new WeakMap<Catalog['sessions'], Map<string, SessionRecord[]>>();

/** Sorted out once for each list: every start asks for the sessions of hundreds of workspaces. */
export function sessionsOf({ sessions }: Catalog, workspaceId: string): readonly SessionRecord[] {
  let groups = sessionsByWorkspace.get(sessions);
  if (!groups) {
    groups = new Map();
    for (const record of sessions) {
      const group = groups.get(record.workspaceId);
      if (group) group.push(record);
      else groups.set(record.workspaceId, [record]);
    }
    sessionsByWorkspace.set(sessions, groups);
  }
  return groups.get(workspaceId) ?? [];
}
