/*
 * Turns requests to open files, paths, cited passages, graph nodes and comparisons into resources
 * and places them in the held layout. What the current matter can supply is shown at once; the
 * rest is asked of the legal service, and whenStillWanted decides whether the answer may still be
 * shown. The shared counter "opening" links these paths: a newer request raises it, which makes
 * earlier answers stale. The layout itself lives in held, while this hook keeps only browsing, the
 * collection, the error and the comparison.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import type { FileRef, Matter, OpenFileRef } from '../../../common/case.ts';
import type { CaseGraphNode } from '../../../common/graph-records.ts';
import { linkedFile } from '../../../common/links.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { useLabels } from '../../ui/i18n.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import {
  type CaseResource,
  type DocumentOperations,
  type OpenFileOptions,
  type OpenNodeOptions,
  type OpenOptions,
  resourceKey,
} from '../case-resource.ts';
import { fileResource, historicalResource, isFromElsewhere, pathResource, sourceResource } from './find-resource.ts';
import {
  groupOf,
  openResource,
  shownTab,
  splitResourceGroup,
  type OpenResourceOptions,
  type ResourceGroup,
  type ResourceLayout,
} from './resource-layout.ts';
import type { HeldLayout } from './use-resource-layout.ts';

interface DocumentsOptions {
  matter: Matter;
  workspaceId: string;
  /** What is opened then stands beside the graph. */
  graphActive: boolean;
  held: HeldLayout;
  /** A resource came forward; the path is what the folder tree marks. */
  onOpenResource: (path?: string) => void;
}

export interface Comparison {
  readonly left: FileRef;
  readonly right: FileRef;
}

interface Shown {
  /** The lawyer looks at the collection or the graph instead of the open documents. */
  browsing: boolean;
  /** The collection lies over the documents. */
  collectionOpen: boolean;
  error: string;
  comparison?: Comparison | undefined;
}

export type Documents = ReturnType<typeof useDocuments>;

/** Finds what is to be opened and shows it. An answer that comes when something newer was asked for is dropped. */
export function useDocuments({ matter, workspaceId, graphActive, held, onOpenResource }: DocumentsOptions) {
  const { l } = useLabels();
  const { legal } = useRequests();
  const [shown, setShown] = useState<Shown>({ browsing: false, collectionOpen: false, error: '' });
  // A ref, because pending answers must read the current number and raising it needs no render.
  const opening = useRef(0);
  useEffect(
    () => () => {
      // On unmount this makes every pending answer stale, so none sets state or changes the layout
      // afterwards.
      opening.current++;
    },
    [],
  );

  // Merges into the latest state, so that two updates in a row don't undo each other.
  const update = (changes: Partial<Shown>) => setShown((before) => ({ ...before, ...changes }));
  const fail = (reason: unknown) => update({ error: failureMessage(reason) });
  const unavailable = () => l('无法找到请求的文件版本。', 'The requested file version is unavailable.');

  /** Tells the tree and forgets a comparison that the shown resource has no part in. */
  const cameForward = (resource: CaseResource) => {
    setShown(({ comparison }) => ({
      browsing: false,
      collectionOpen: false,
      error: '',
      comparison: isCompared(resource, comparison) ? comparison : undefined,
    }));
    // A node has no path in the folder tree, so nothing is reported for it.
    if (resource.kind !== 'node') onOpenResource(pathOf(matter, resource));
  };
  // With activate set to false, the resource enters the layout in the background: browsing, error
  // and comparison stay as they are.
  const show = (resource: CaseResource, options: OpenResourceOptions) => {
    held.change((layout) => openResource(layout, resource, options));
    if (options.activate !== false) cameForward(resource);
  };

  /** Runs `then` with the answer, unless something newer was opened or a pane it was meant for is gone. */
  const whenStillWanted = <Answer>(
    request: Promise<Answer>,
    panes: readonly (string | undefined)[],
    then: (answer: Answer) => void,
  ) => {
    // The number is taken when asking, so callers must raise the counter first. If a request
    // starts at 4 and another raises it to 5, the first one's answer is dropped, and so is its
    // failure.
    const mine = opening.current;
    const ifWanted =
      <Value>(act: (value: Value) => void) =>
      (value: Value) => {
        if (mine === opening.current) act(value);
      };
    // Looked up when the answer arrives, since a pane may close in the meantime. An undefined
    // entry means no particular pane and passes.
    const arePanesThere = () => panes.every((id) => id === undefined || groupOf(held.now(), id));
    request.then(
      ifWanted((answer) => {
        if (arePanesThere()) then(answer);
      }),
      ifWanted(fail),
    );
  };

  const openFile = (ref: OpenFileRef, options: OpenFileOptions = {}) => {
    // Opening in the background leaves the counter alone and so doesn't cancel what is being
    // looked for, though a later request in the foreground still cancels it.
    if (options.activate !== false) opening.current++;
    // The target pane is fixed now, so a late answer goes where the lawyer was when asking.
    const { ownerMatterId = matter.id, source, groupId = held.now().activeGroupId, ...open } = options;
    const hasTabs = held.now().groups.some(({ tabs }) => tabs.length > 0);
    // A passage goes beside the pane that is showing a file as such, or else beside the target
    // pane. With the graph active or no tab open, there is nothing to stand beside.
    const adjacentTo = source && !graphActive && hasTabs ? (paneBeingRead(held.now().groups) ?? groupId) : undefined;
    const showThere = (resource: CaseResource) => {
      // Decided only when showing: if another pane became active during the wait, focus is false
      // unless the caller asked for it.
      const focus = open.focus ?? held.now().activeGroupId === groupId;
      show(resource, { ...open, groupId, adjacentTo, focus });
    };

    // Only a file of the current matter can be found locally; another owner's goes through the
    // request below.
    const local = ownerMatterId === matter.id ? fileResource(matter, ref, source) : undefined;
    if (local) {
      if (groupOf(held.now(), groupId)) showThere(local);
      return;
    }
    const { fileId, versionId } = ref;
    // The request needs an exact version, whereas a local match has already returned without
    // requiring one.
    if (versionId === undefined) {
      fail(l('无法找到请求的准确文件版本。', 'The requested exact file version is unavailable.'));
      return;
    }
    whenStillWanted(
      legal.resolveHistoricalReference(ownerMatterId, { fileId, versionId }),
      [groupId, adjacentTo],
      (found) => showThere(historicalResource(matter, found, l('案件文件', 'Case file'))),
    );
  };

  const openPath = (path: string, options: OpenOptions = {}) => {
    const linked = linkedFile(path);
    if (linked) {
      openFile(linked, options);
      return;
    }
    // Raised only after the link case, because openFile does its own counting.
    opening.current++;
    const resource = pathResource(matter, workspaceId, path);
    if (resource?.kind === 'workspace-file' && isFromElsewhere(resource.path)) {
      // The program takes what the lawyer attached into the case, and says why it refuses anything else.
      const { groupId = held.now().activeGroupId } = options;
      // The pane is passed on explicitly, or openFile would take whichever is active when the
      // answer comes.
      whenStillWanted(legal.resolveFile(matter.id, path), [groupId], (ref) => openFile(ref, { ...options, groupId }));
    } else if (resource) show(resource, { ...options, groupId: options.groupId ?? held.now().activeGroupId });
    else fail(unavailable());
  };

  /** The passage opens beside the document that cites it, when there is one. */
  const openCited = (
    anchorId: string,
    { origin, pin = false, owner = matter.id }: { origin?: string | undefined; pin?: boolean; owner?: string },
  ) => {
    opening.current++;
    const groupId = held.now().activeGroupId;
    const showThere = (resource: CaseResource) =>
      show(resource, { groupId, adjacentTo: origin, pin, focus: held.now().activeGroupId === groupId });
    const local = owner === matter.id ? sourceResource(matter, anchorId) : undefined;
    if (local) showThere(local);
    else {
      // The origin is checked too: if the citing pane has closed, the answer is dropped.
      whenStillWanted(legal.resolveHistoricalReference(owner, { anchorId }), [groupId, origin], (found) =>
        showThere(historicalResource(matter, found, l('案件文件', 'Case file'))),
      );
    }
  };

  const openNode = (node: CaseGraphNode, { revisionId, snapshot, ...options }: OpenNodeOptions = {}) => {
    // Another revision is fetched first, then openNode runs again with the node found. The
    // revisionId is no longer among the options, so the second run goes straight to opening.
    if (revisionId !== undefined && revisionId !== node.revision.id) {
      opening.current++;
      whenStillWanted(legal.graphNode(matter.id, node.id, revisionId), [options.groupId], (found) =>
        openNode(found, options),
      );
      return;
    }
    const { anchorId, file } = node.revision.data;
    const known = anchorId ? sourceResource(matter, anchorId) : file && fileResource(matter, file);
    // Must come before the opening below, which takes the active pane as its target. Without it, a
    // passage open in another pane would be opened a second time in the active one.
    if (known && options.groupId === undefined) held.change((layout) => inPaneWith(layout, known));
    // An anchor takes precedence over a file, and a revision with neither is shown as the node
    // itself.
    if (anchorId) openCited(anchorId, { pin: options.pin ?? false });
    else if (file) openFile(file, options);
    else {
      opening.current++;
      const { title } = node.revision.data;
      const seenIn = snapshot && { snapshot: { commit: snapshot.commit, readonly: snapshot.readonly } };
      show({ kind: 'node', title, node, ...seenIn }, options);
    }
  };

  const openComparison = (leftRef: OpenFileRef, rightRef: OpenFileRef) => {
    opening.current++;
    // Both files must be found before the layout is touched, so a failed comparison leaves the
    // panes alone.
    const [left, right] = [fileResource(matter, leftRef), fileResource(matter, rightRef)];
    if (!left || !right) {
      fail(unavailable());
      return;
    }
    // A single pane is split first, which ensures a second one for the right file. Splitting and
    // both openings form one change.
    held.change((before) => {
      const layout = before.groups.length === 1 ? splitResourceGroup(before, before.groups[0]!.id, 'right') : before;
      const [first, second] = layout.groups;
      const withLeft = openResource(layout, left, { groupId: first!.id, pin: true });
      return openResource(withLeft, right, { groupId: second!.id, pin: true });
    });
    // Set directly, as cameForward can only keep or drop a comparison that already exists.
    setShown({
      browsing: false,
      collectionOpen: false,
      error: '',
      comparison: { left: left.ref, right: right.ref },
    });
    onOpenResource();
  };

  const operations: DocumentOperations & { openCited: typeof openCited } = {
    openFile: useStableCallback(openFile),
    openPath: useStableCallback(openPath),
    openSource: useStableCallback((anchorId: string) =>
      openCited(anchorId, { origin: graphActive ? undefined : paneBeingRead(held.now().groups) }),
    ),
    openCited: useStableCallback(openCited),
    openNode: useStableCallback(openNode),
    openComparison: useStableCallback(openComparison),
    browse: useStableCallback(() => {
      opening.current++;
      update({ browsing: true, collectionOpen: false });
    }),
  };
  const more = {
    update: useStableCallback(update),
    cameForward: useStableCallback(cameForward),
    /** A tab was chosen: what is still being looked for must not take its place. */
    chose: useStableCallback((resource: CaseResource) => {
      opening.current++;
      setShown((before) => ({
        ...before,
        browsing: false,
        comparison: isCompared(resource, before.comparison) ? before.comparison : undefined,
      }));
    }),
  };
  // Each of them stays the same function, so this needs to be made only once.
  const [stable] = useState(() => ({ ...operations, ...more }));
  // A new object arises only when the view state or the held layout changes, which spares
  // consumers needless updates.
  return useMemo(() => ({ ...stable, ...shown, ...held }), [stable, shown, held]);
}

/** Goes to the pane in which it is open already, unless that is the active one or none. */
function inPaneWith(layout: ResourceLayout, resource: CaseResource): ResourceLayout {
  const key = resourceKey(resource);
  const panes = layout.groups.filter(({ tabs }) => tabs.some((tab) => resourceKey(tab.resource) === key));
  const [first] = panes;
  // If several panes hold it and the active one is among them, the layout stays; otherwise the
  // first such pane becomes active.
  if (!first || panes.some(({ id }) => id === layout.activeGroupId)) return layout;
  return { ...layout, activeGroupId: first.id };
}

/** The first pane that shows a file as such, not for a passage in it. */
function paneBeingRead(groups: readonly ResourceGroup[]): string | undefined {
  // Panes are tried in layout order. One without a shown tab, or showing a passage, a workspace
  // file or a node, is passed over.
  return groups.find((group) => {
    const resource = shownTab(group)?.resource;
    return resource?.kind === 'file' && !resource.source;
  })?.id;
}

function isCompared(resource: CaseResource, comparison: Comparison | undefined): boolean {
  if (!comparison || resource.kind !== 'file' || resource.ownerMatterId) return false;
  // The version decides, not the file: another version of a compared file ends the comparison.
  return [comparison.left, comparison.right].some(({ versionId }) => versionId === resource.ref.versionId);
}

/** Where the folder tree has it. */
export function pathOf(matter: Matter, resource: CaseResource): string | undefined {
  if (resource.kind === 'workspace-file') return resource.path;
  // Nodes and files owned by another matter have no place in this matter's tree.
  if (resource.kind !== 'file' || resource.ownerMatterId) return undefined;
  return matter.files?.find(({ id }) => id === resource.ref.fileId)?.relativePath;
}
