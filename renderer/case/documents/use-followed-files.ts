/*
 * Keeps open tabs in step with two sources: the case's file list, matched by file id, and the
 * workspace's move events, matched by path. The first runs as an effect when `files` changes and
 * refreshes titles; the second rewrites path and title as an event arrives. Both go through
 * `held.change`, and both call `onOpenResource` if the shown tab of the active group has moved
 * while the tree is revealing it.
 */
import { useEffect, useRef } from 'react';
import type { Matter } from '../../../common/case.ts';
import type { LegalApp } from '../../../common/requests/case.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { lastPart } from './find-resource.ts';
import { changeTabs, groupOf, shownTab } from './resource-layout.ts';
import { pathOf } from './use-documents.ts';
import type { HeldLayout } from './use-resource-layout.ts';

interface FollowedFilesOptions {
  matter: Matter;
  workspaceId: string;
  legal: LegalApp;
  held: HeldLayout;
  /** The folder tree marks what the active pane shows. */
  isRevealing: boolean;
  onOpenResource: (path?: string) => void;
}

/** Open documents keep up with files that are renamed or moved. */
export function useFollowedFiles({
  matter,
  workspaceId,
  legal,
  held,
  isRevealing,
  onOpenResource,
}: FollowedFilesOptions) {
  const { files } = matter;
  const pathsSeen = useRef<ReadonlyMap<string, string | undefined>>(new Map());

  const followCase = useStableCallback(() => {
    const layout = held.now();
    const shown = shownTab(groupOf(layout, layout.activeGroupId))?.resource;
    if (isRevealing && shown?.kind === 'file' && !shown.ownerMatterId) {
      // Undefined on the first run, as the map is still empty, so opening a case never counts as a
      // move.
      const before = pathsSeen.current.get(shown.ref.fileId);
      const path = pathOf(matter, shown);
      if (before !== undefined && path !== undefined && path !== before) onOpenResource(path);
    }
    // Replaced only after the comparison above, which needs the paths of the run before.
    pathsSeen.current = new Map(files?.map(({ id, relativePath }) => [id, relativePath]));
    held.change((before) =>
      changeTabs(before, (tab) => {
        const { resource } = tab;
        if (resource.kind !== 'file' || resource.ownerMatterId) return tab;
        const name = files?.find(({ id }) => id === resource.ref.fileId)?.name;
        return name === undefined || name === resource.title ? tab : { ...tab, resource: { ...resource, title: name } };
      }),
    );
  });
  useEffect(followCase, [files, followCase]);

  const followMove = useStableCallback<Parameters<Parameters<LegalApp['onProjectEntryMoved']>[0]>, void>(
    ({ workspaceId: movedIn, matterId, fromPath, toPath }) => {
      if (movedIn !== workspaceId || matterId !== matter.id) return;
      let revealed: string | undefined;
      held.change((before) => {
        const shownId = groupOf(before, before.activeGroupId)?.activeId;
        return changeTabs(before, (tab) => {
          const { resource } = tab;
          if (resource.kind !== 'workspace-file' || resource.workspaceId !== workspaceId) return tab;
          // The slash keeps a move of `a/b` from catching `a/bc`.
          if (resource.path !== fromPath && !resource.path.startsWith(`${fromPath}/`)) return tab;
          // From `a` to `b/c`, `a/x.txt` keeps `/x.txt` and becomes `b/c/x.txt`; the moved entry
          // itself keeps an empty rest.
          const path = toPath + resource.path.slice(fromPath.length);
          if (tab.id === shownId) revealed = path;
          return { ...tab, resource: { ...resource, path, title: lastPart(path) } };
        });
      });
      // `held.change` runs its update at once, so `revealed` is already set here.
      if (isRevealing && revealed !== undefined) onOpenResource(revealed);
    },
  );
  useEffect(() => legal.onProjectEntryMoved(followMove), [legal, followMove]);
}
