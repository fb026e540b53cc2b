import { createContext, useContext, useMemo, useState } from 'react';
import type { Matter } from '../../common/case.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/** A cited source that the conversation asks to show. */
export interface CaseSourceRequest {
  id: string;
  workspaceId: string;
}

/** A file that the conversation or the folder tree asks to open. */
export interface CaseFileRequest {
  /** Relative to the workspace, or a `corvelane-file:` link. */
  path: string;
  workspaceId: string;
  nonce: number;
  pin?: boolean;
}

/**
 * The case of the shown project, and what is to be opened in it. The page holds it once: composer, folder tree and case
 * panel read it here and change it here. The operations stay the same functions for the life of the page.
 */
export interface OpenCase {
  /** None until the case panel has found it. */
  matter: Matter | undefined;
  sourceRequest: CaseSourceRequest | undefined;
  fileRequest: CaseFileRequest | undefined;
  /** The file that the folder tree marks. */
  revealedPath: string | undefined;
  /** What couldn't be imported, by case: it is told also to who has looked at another project meanwhile. */
  failedImports: Readonly<Record<string, string>>;

  /** The case that was found for a project, or none any more. */
  hold: (workspaceId: string, matter: Matter | undefined) => void;
  /** The case as a request answered it, which the news of a later change may have overtaken. */
  take: (answer: Matter) => void;
  ask: (request: { source: CaseSourceRequest } | { file: CaseFileRequest }) => void;
  /** Whoever has carried a request out says so. A new one may have come meanwhile, and stays. */
  consume: (request: CaseSourceRequest | CaseFileRequest) => void;
  reveal: (workspaceId: string, path: string) => void;
  /** Without a message what was told before is done with. */
  reportImport: (caseId: string, failure?: string) => void;
  /** For when another owner has signed in. */
  forget: () => void;
}

export const OpenCaseContext = createContext<OpenCase | undefined>(undefined);

export function useOpenCase(): OpenCase {
  const open = useContext(OpenCaseContext);
  if (!open) throw new Error('This component has to stand inside the page of a project.');
  return open;
}

/** For the page, which gives it to all others. What belongs to another project than the shown one isn't told. */
export function useHeldCase(shownWorkspaceId: string): OpenCase {
  const [held, setHeld] = useState<{ workspaceId: string; matter: Matter }>();
  const [source, setSource] = useState<CaseSourceRequest>();
  const [file, setFile] = useState<CaseFileRequest>();
  const [revealed, setRevealed] = useState<{ workspaceId: string; path: string }>();
  const [failedImports, setFailedImports] = useState<OpenCase['failedImports']>({});

  const hold = useStableCallback<Parameters<OpenCase['hold']>, void>((workspaceId, matter) => {
    if (workspaceId === shownWorkspaceId) setHeld(matter && { workspaceId, matter });
  });
  const operations = useMemo(
    () => ({
      hold,
      take: (answer: Matter) =>
        setHeld((now) => {
          const isOvertaken = now?.matter.id === answer.id && now.matter.updatedAt > answer.updatedAt;
          return now && !isOvertaken ? { ...now, matter: answer } : now;
        }),
      ask: (request: Parameters<OpenCase['ask']>[0]) => {
        if ('file' in request) setFile(request.file);
        setSource('source' in request ? request.source : undefined);
      },
      consume: (done: CaseSourceRequest | CaseFileRequest) => {
        setSource((now) => (now === done ? undefined : now));
        setFile((now) => (now === done ? undefined : now));
      },
      reveal: (workspaceId: string, path: string) => setRevealed({ workspaceId, path }),
      reportImport: (caseId: string, failure = '') => setFailedImports((now) => ({ ...now, [caseId]: failure })),
      forget: () => {
        setSource(undefined);
        setFile(undefined);
        setHeld(undefined);
      },
    }),
    [hold],
  );

  const ofShown = <Held extends { workspaceId: string }>(one: Held | undefined) =>
    one?.workspaceId === shownWorkspaceId ? one : undefined;
  const matter = ofShown(held)?.matter;
  const sourceRequest = ofShown(source);
  const fileRequest = ofShown(file);
  const revealedPath = ofShown(revealed)?.path;
  return useMemo(
    () => ({ matter, sourceRequest, fileRequest, revealedPath, failedImports, ...operations }),
    [matter, sourceRequest, fileRequest, revealedPath, failedImports, operations],
  );
}
