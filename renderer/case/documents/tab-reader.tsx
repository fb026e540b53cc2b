/*
 * Picks the reader for a tab's resource and ties its callbacks to this tab and pane. Reading
 * changes go up with the tab's id and activation with the pane's id. Files and nodes opened from
 * the reader are directed to the same pane, while cited passages name this pane as their origin,
 * so that they open beside it.
 */
import type { Matter } from '../../../common/case.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import type { ReadingState } from '../case-resource.ts';
import { NodeReader } from '../readers/node-reader.tsx';
import { ResourceReader } from '../readers/resource-reader.tsx';
import { WorkspaceFileReader } from '../readers/workspace-file-reader.tsx';
import type { ResourceTab } from './resource-layout.ts';
import type { Documents } from './use-documents.ts';

interface TabReaderProps {
  matter: Matter;
  tab: ResourceTab;
  groupId: string;
  reading: ReadingState | undefined;
  active: boolean;
  documents: Documents;
  onReport: (tabId: string, changes: ReadingState) => void;
  onActivate: (groupId: string) => void;
  onPrompt: (text: string) => void;
  onMatter: (matter: Matter) => void;
}

/**
 * One shared object, so a tab without a state passes the same reference on every render instead of
 * a new one.
 */
const unread: ReadingState = {};

/** What stands in a tab. What it opens stands in its pane, what it cites beside it. */
export function TabReader(props: TabReaderProps) {
  const { matter, tab, groupId, reading = unread, active, documents, onPrompt, onMatter } = props;
  const { resource } = tab;
  // When a file carries an owning matter, its citations and links are looked up there; otherwise
  // the current matter is used.
  const owner = resource.kind === 'file' ? resource.ownerMatterId : undefined;
  const report = useStableCallback((changes: ReadingState) => props.onReport(tab.id, changes));
  const activate = useStableCallback(() => props.onActivate(groupId));
  const openSource = useStableCallback((anchorId: string) =>
    documents.openCited(anchorId, { origin: groupId, owner: owner ?? matter.id }),
  );
  // Pane and owner come after the spread and so override whatever the reader passes in its
  // options.
  const openFile = useStableCallback<Parameters<typeof documents.openFile>, void>((ref, options) =>
    documents.openFile(ref, { ...options, groupId, ownerMatterId: owner ?? matter.id }),
  );
  const openNode = useStableCallback<Parameters<typeof documents.openNode>, void>((node, options) =>
    documents.openNode(node, { ...options, groupId }),
  );

  switch (resource.kind) {
    case 'file':
      return (
        <ResourceReader
          matter={matter}
          resource={resource}
          reading={reading}
          active={active}
          onReading={report}
          onOpen={openFile}
          onSource={openSource}
          onPrompt={onPrompt}
          onMatter={onMatter}
          onActivate={activate}
        />
      );
    case 'workspace-file':
      return <WorkspaceFileReader resource={resource} reading={reading} onReading={report} onActivate={activate} />;
    // A node gets neither a reading state nor an activation callback, only ways to open further
    // nodes and sources.
    case 'node':
      return <NodeReader matterId={matter.id} resource={resource} onOpen={openNode} onSource={openSource} />;
  }
}
