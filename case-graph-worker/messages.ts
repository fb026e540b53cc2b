import type { Matter } from '../common/case.ts';
import type { CaseGraphState } from '../common/graph-records.ts';

/** A case as it is stored: its record and its graph, always of the same commit. */
export interface StoredCase {
  matter: Matter;
  graph: CaseGraphState;
}

/** The lists of a graph, in the order in which their changes are judged. */
export const graphLists = [
  'nodes',
  'nodeRevisions',
  'relations',
  'relationRevisions',
  'commits',
  'audit',
  'grants',
] as const;
export type GraphList = (typeof graphLists)[number];
export type GraphRecord = CaseGraphState[GraphList][number];

/**
 * A part of something large, which goes ahead of the message that it belongs to: one message of many megabytes would hold
 * up its receiver. Records are JSON texts, one on each line. The record of the case is one text that may lie in several
 * pieces; `kept` is a range of bytes of the text that the process has already.
 */
export type Piece =
  | { readonly list: GraphList | 'matter'; readonly text: Uint8Array }
  | { readonly list: 'matter'; readonly kept: readonly [start: number, end: number] };

/** One write of a case. What changed comes ahead as pieces. */
export interface CaseWrite {
  caseId: string;
  commandId: string;
  signature: string;
  /** The commit that has to be the stored one; -1 when the case must not be stored yet. */
  expectedCommit?: number;
  /**
   * The command of the last write, on which this one builds: the pieces hold what differs from it. Without it they hold the
   * whole case. No piece of the record means that it stays as it is.
   */
  after?: string;
  /** What lists of cases show, and what tells the case by its folder. */
  entry: { readonly id: string };
  currentCommit: number;
  baselineAt: string;
}

/** `stale`: another write was the last one, so the whole case is needed. */
export type WriteAnswer = { commit: number } | 'stale';

/** What a stored case is besides its pieces. `command` was the last one that wrote it. */
export interface CaseHead {
  command: string;
  currentCommit: number;
  baselineAt: string;
}

export interface Receipt {
  caseId: string;
  commandId: string;
  signature: string;
  commit: number;
}

export interface GraphRequests {
  /** Makes the file when there is none. Otherwise the first write does; reading never. */
  create(): void;
  /** Whether nothing at all is stored. */
  isEmpty(): boolean;
  /**
   * Sends the case in pieces; without its record when `command` was the last one that wrote it, and nothing but some lists
   * when they are named.
   */
  readCase(caseId: string, command?: string, only?: readonly GraphList[]): CaseHead | undefined;
  /** Sends the record in pieces and answers the last command that wrote it. */
  readMatter(caseId: string): string | undefined;
  /** The entries of all cases as JSON texts. One that can't be read any more is missing, and its case is damaged. */
  listMatters(): { entries: string[]; damaged: string[] };
  putCase(write: CaseWrite): WriteAnswer;
  receipt(caseId: string, commandId: string): Receipt | undefined;
  getLayout(caseId: string): unknown;
  saveLayout(caseId: string, layout: unknown): void;
  close(): void;
}

export type GraphMethod = keyof GraphRequests;

export type GraphWorkerMessage =
  | { id: number; pieces: readonly Piece[] }
  | { id: number; method: GraphMethod; args: readonly unknown[] };

/** `restoredFrom`, a date: the database was damaged, and is as its copy had it then. Nobody has asked for this. */
export type GraphWorkerReply =
  | { restoredFrom: string }
  | { id: number; pieces: readonly Piece[] }
  | { id: number; result?: unknown }
  | { id: number; error: string };
