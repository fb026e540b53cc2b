import type { ReadingState, WorkspaceFileResource } from '../case-resource.ts';

export interface WorkspaceFileReaderProps {
  resource: WorkspaceFileResource;
  reading: ReadingState;
  onReading: (changes: ReadingState) => void;
  onActivate: () => void;
}

export function WorkspaceFileReader({ resource }: WorkspaceFileReaderProps) {
  return <p className="empty">{resource.path}</p>;
}
