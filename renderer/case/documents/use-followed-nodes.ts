/*
 * Reads the graph again for the nodes open in followed tabs and puts each answer into the tabs
 * that show that node. A change notice for this case only raises a counter, which reruns the
 * reading effect. Answers are applied to the layout as it is on arrival, not as it was when asked.
 */
import { useEffect, useState } from 'react';
import type { CaseGraphSnapshot } from '../../../common/graph-records.ts';
import type { LegalApp } from '../../../common/requests/case.ts';
import type { NodeResource } from '../case-resource.ts';
import { changeTabs, type ResourceTab } from './resource-layout.ts';
import type { HeldLayout } from './use-resource-layout.ts';

/** Open nodes of the case graph keep up with the case, unless a past version was opened. */
export function useFollowedNodes(matterId: string, legal: LegalApp, held: HeldLayout): void {
  const { now, change } = held;
  const [changes, setChanges] = useState(0);
  useEffect(() => legal.onChanged(({ id }) => id === matterId && setChanges((count) => count + 1)), [legal, matterId]);

  useEffect(() => {
    let isCurrent = true;
    const followed = now()
      .groups.flatMap(({ tabs }) => tabs)
      .filter(isFollowed);
    // Two tabs on the same node share one request.
    for (const nodeId of new Set(followed.map(({ resource }) => resource.node.id))) {
      legal.graphSnapshot(matterId, undefined, nodeId).then(
        (snapshot) =>
          isCurrent && change((layout) => changeTabs(layout, (tab) => broughtUpToDate(tab, nodeId, snapshot))),
        // What is open stays as it was read; the graph itself tells why it can't be read.
        () => undefined,
      );
    }
    return () => {
      // A rerun or unmount drops answers still on their way, so an older snapshot can't replace a
      // newer one.
      isCurrent = false;
    };
  }, [legal, matterId, now, change, changes]);
}

function isFollowed(tab: ResourceTab): tab is ResourceTab & { resource: NodeResource } {
  // A tab without a snapshot isn't followed either.
  return tab.resource.kind === 'node' && tab.resource.snapshot?.readonly === false;
}

function broughtUpToDate(
  tab: ResourceTab,
  nodeId: string,
  { nodes, commit, readonly }: CaseGraphSnapshot,
): ResourceTab {
  // Checked again, because the tab may show something else by now.
  if (!isFollowed(tab) || tab.resource.node.id !== nodeId || tab.resource.snapshot?.commit === commit) return tab;
  const node = nodes.find(({ id }) => id === nodeId);
  // A node that is absent from the snapshot leaves its tab as last read.
  if (!node) return tab;
  return {
    ...tab,
    resource: { ...tab.resource, node, title: node.revision.data.title, snapshot: { commit, readonly } },
  };
}
