import type { Anchor, FileRef, OpenFileRef } from '../../common/case.ts';
import type { CaseGraphNode, CaseGraphSnapshot } from '../../common/graph-records.ts';

/** One exact version of a case file. */
export interface FileResource {
  readonly kind: 'file';
  readonly ref: FileRef;
  readonly title: string;
  /** The cited passage, which the reader shows and quotes. */
  readonly source?: Anchor;
  /** Present when the version belongs to another case: it is read-only then. */
  readonly ownerMatterId?: string;
  readonly ownerMatterName?: string;
}

/** A file of the project folder that the case doesn't know. */
export interface WorkspaceFileResource {
  readonly kind: 'workspace-file';
  readonly workspaceId: string;
  /** Relative to the project folder when it lies inside, with "/" between its parts. */
  readonly path: string;
  readonly title: string;
}

/** One revision of a node of the case graph. */
export interface NodeResource {
  readonly kind: 'node';
  readonly node: CaseGraphNode;
  readonly title: string;
  /** The version of the graph that it was seen in: read-only when it was a past one. */
  readonly snapshot?: Pick<CaseGraphSnapshot, 'commit'> & Partial<Pick<CaseGraphSnapshot, 'readonly'>>;
}

/** What a tab shows. */
export type CaseResource = FileResource | WorkspaceFileResource | NodeResource;

/** How far a tab was read, and what was begun in it. Its reader writes it; it is kept with the layout. */
export interface ReadingState {
  /** In pixels from the top. */
  readonly position?: number;
  /** Of a PDF, from 1. */
  readonly page?: number;
  /** An empty text means that nothing is selected. */
  readonly selection?: { readonly text: string; readonly location: string; readonly ordinal?: number };
  /** A passage is being replaced: the tab can't be closed, and no other file takes its place. */
  readonly editing?: boolean;
  readonly replacement?: string;
  /** The passage that the replacement was typed for: it is never offered for another. */
  readonly replacementOf?: string;
}

/** How a resource is opened. */
export interface OpenOptions {
  /** The pane; the active one without it. */
  readonly groupId?: string;
  /** The tab stays when the next resource is opened. */
  readonly pin?: boolean;
  /** False opens it behind what the pane shows. */
  readonly activate?: boolean;
  /** False leaves the active pane active. */
  readonly focus?: boolean;
  /** The file that this one was copied from: it is read on from the same place. */
  readonly copyOf?: string;
}

export interface OpenFileOptions extends OpenOptions {
  /** The case that the version belongs to; the shown one without it. */
  readonly ownerMatterId?: string;
  readonly source?: Anchor;
}

export interface OpenNodeOptions extends OpenOptions {
  readonly revisionId?: string;
  readonly snapshot?: CaseGraphSnapshot;
}

/** What the views of a case can have opened beside them. A failure is told where the documents are. */
export interface DocumentOperations {
  openFile: (ref: OpenFileRef, options?: OpenFileOptions) => void;
  /** A path, relative or whole, or a `corvelane-file:` link. */
  openPath: (path: string, options?: OpenOptions) => void;
  openSource: (anchorId: string) => void;
  openNode: (node: CaseGraphNode, options?: OpenNodeOptions) => void;
  openComparison: (left: OpenFileRef, right: OpenFileRef) => void;
  /** Leaves the documents for the collection or the graph. */
  browse: () => void;
}

/** What tells two resources apart; the cited passage doesn't. */
export function resourceKey(resource: CaseResource): string {
  switch (resource.kind) {
    case 'file':
      return `file:${resource.ownerMatterId ?? ''}:${resource.ref.fileId}:${resource.ref.versionId}`;
    case 'workspace-file':
      return `path:${resource.workspaceId}:${resource.path}`;
    case 'node':
      return `node:${resource.node.id}:${resource.node.revision.id}`;
  }
}

/** The type under which a dragged file of the project folder travels: {workspaceId, path, kind} as JSON. */
export const workspaceFileDragType = 'application/x-corvelane-workspace-file';
