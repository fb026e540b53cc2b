/*
 * Turns timelines into evidence records from three sides: the child's own answers and tool calls,
 * its parent's tool calls and acceptance lines, and a failed status. Each builder gives what it
 * found, possibly nothing, and `mergeEvidenceRecords` lays that over the stored records by id,
 * then sorts and caps them. The ids are built from message, call or child ids, so a timeline can
 * be read again and again without adding duplicates. The one state kept here is a cache of
 * acceptance lines by message object. `workspaceGitRef` stands apart and asks git for a commit.
 */
import type {
  OrchestrationChild,
  OrchestrationEvidenceRecord,
  OrchestrationStatus,
} from '../../../common/orchestration.ts';
import { sessionKey } from '../../../common/state.ts';
import type { ToolItem, TranscriptItem, TranscriptMessage } from '../../../common/transcript.ts';
import { compareTexts } from '../../../base/compare-texts.ts';
import type { DesktopAppStore } from '../store.ts';
import type { WorkspaceRef } from '../../../runtime-driver/src/types.ts';
import { firstText } from '../value-readers.ts';
import { runGit } from '../../../base/run-git.ts';
import { shortenLine } from '../../../base/shorten-line.ts';
import {
  readThreadAction,
  sendMessageToThreadAction,
  toolOutputDetails,
  toolOutputText,
} from './thread-tool-details.ts';

/**
 * Evidence notes what a child thread reported and ran, and what its parent did about it. Every fact has one id, so a
 * fact that is found again updates its record.
 */

const MAX_EVIDENCE_RECORDS_PER_CHILD = 80;
const MAX_DETAIL_LENGTH = 260;

/**
 * The three ids are left out because `evidenceOf` fills them in from the child, so a builder can't
 * give them differently.
 */
type EvidenceFact = Omit<OrchestrationEvidenceRecord, 'childThreadId' | 'parentSessionId' | 'childSessionId'>;

/** The fact as a record of the child. */
export function evidenceOf(
  child: Pick<OrchestrationChild, 'id' | 'parentSessionId' | 'childSessionId'>,
  fact: EvidenceFact,
): OrchestrationEvidenceRecord {
  return {
    ...fact,
    childThreadId: child.id,
    parentSessionId: child.parentSessionId,
    childSessionId: child.childSessionId,
  };
}

export function evidenceFromChildTranscript(
  child: OrchestrationChild,
  items: readonly TranscriptItem[],
): OrchestrationEvidenceRecord[] {
  // User messages, blank answers and rows of other kinds give an empty list, which `flatMap`
  // drops; a single record is taken as it is.
  return items.flatMap((item) => {
    if (item.kind === 'tool') return commandEvidenceFromTool(child, item);
    const isReport = item.kind === 'message' && item.role === 'assistant' && item.text.trim() !== '';
    return isReport ? workerEvidenceFromMessage(child, item) : [];
  });
}

function workerEvidenceFromMessage(child: OrchestrationChild, message: TranscriptMessage): OrchestrationEvidenceRecord {
  // Only the start of the text counts: "Blocked: no access" and "[blocker]: no access" match, "We
  // are blocked: no access" doesn't.
  const isBlocker = /^\s*(\[?blocker\]?|blocked)\s*:/i.test(message.text);
  // Case matters here, unlike above: "[P1]: leak" gives P1, while "p1: leak" and "P4: leak" give
  // undefined and end as a plain report.
  const severity = /^\s*\[?(P[0-3])\]?\s*:/.exec(message.text)?.[1] as OrchestrationEvidenceRecord['severity'];
  const fact = {
    id: `worker:${message.id}`,
    source: 'worker-reported',
    detail: shortenLine(message.text, MAX_DETAIL_LENGTH),
    createdAt: message.createdAt,
  } as const;
  if (isBlocker) {
    return evidenceOf(child, { ...fact, kind: 'blocker', status: 'blocked', title: 'Worker reported blocker' });
  }
  if (severity) {
    const title = `${severity} review finding`;
    return evidenceOf(child, { ...fact, kind: 'review_finding', status: 'reported', title, severity });
  }
  return evidenceOf(child, { ...fact, kind: 'worker_report', status: 'reported', title: 'Worker reported output' });
}

/**
 * Whole words only: "npm run test" and "tsc -p ." match, "npm run tests" and "latest" don't.
 */
const testWords = /\b(test|spec|typecheck|build|playwright|vitest|jest|tsc)\b/i;

function commandEvidenceFromTool(child: OrchestrationChild, tool: ToolItem): OrchestrationEvidenceRecord {
  const command = firstText(tool.input, ['cmd', 'command', 'script']);
  // The id comes from the call and not from its status, so a record stored as running is
  // overwritten with passed or failed once the call has ended.
  return evidenceOf(child, {
    id: `command:${tool.callId}`,
    kind: 'command',
    source: 'command',
    status: tool.status === 'running' ? 'running' : tool.status === 'error' ? 'failed' : 'passed',
    title: command && testWords.test(command) ? 'Test command run' : 'Command or tool run',
    detail: tool.detail ? shortenLine(tool.detail, MAX_DETAIL_LENGTH) : tool.label,
    ...(command && { command }),
    toolName: tool.toolName,
    createdAt: tool.createdAt,
  });
}

/** What the parents' timelines tell about these children, by child id. */
export function parentEvidenceIndex(
  store: DesktopAppStore,
  children: readonly OrchestrationChild[],
): ReadonlyMap<string, readonly OrchestrationEvidenceRecord[]> {
  const childrenById = new Map(children.map((child) => [child.id, child]));
  // Siblings share a parent, and the set lets its timeline be read once for them all: three
  // children of one session cost one pass.
  const parents = new Set(
    children.map((child) => sessionKey({ workspaceId: child.parentWorkspaceId, sessionId: child.parentSessionId })),
  );
  const index = new Map<string, OrchestrationEvidenceRecord[]>();
  for (const parent of parents) {
    const transcript = store.sessions.at(parent).transcript;
    for (const record of evidenceFromParentTranscript(childrenById, transcript)) {
      const records = index.get(record.childThreadId);
      if (records) records.push(record);
      else index.set(record.childThreadId, [record]);
    }
  }
  return index;
}

type ChildrenById = ReadonlyMap<string, OrchestrationChild>;

export function evidenceFromParentTranscript(
  childrenById: ChildrenById,
  transcript: readonly TranscriptItem[],
): OrchestrationEvidenceRecord[] {
  return transcript.flatMap((item) => {
    if (item.kind === 'message' && item.role === 'assistant') {
      return explicitAcceptanceEvidenceFromParentMessage(childrenById, item);
    }
    // A call that is running or failed gives false here, and `|| []` turns that, or a call that
    // concerns none of these children, into nothing.
    return (item.kind === 'tool' && item.status === 'success' && threadToolEvidence(childrenById, item)) || [];
  });
}

/** A line of the parent such as "orchestrator-accepted: <child id> looks good". */
function explicitAcceptanceEvidenceFromParentMessage(
  childrenById: ChildrenById,
  message: TranscriptMessage,
): OrchestrationEvidenceRecord[] {
  return acceptancesIn(message).flatMap(({ childId, remark }) => {
    const child = childrenById.get(childId);
    if (!child) return [];
    // The child id is part of the record id because one message can accept several children. Two
    // lines for the same child in one message share an id, and in the merge the later one wins.
    return evidenceOf(child, {
      id: `accepted:${message.id}:${childId}`,
      kind: 'orchestrator_acceptance',
      source: 'orchestrator-accepted',
      status: 'accepted',
      title: 'Orchestrator accepted child evidence',
      detail: shortenLine(remark || message.text, MAX_DETAIL_LENGTH),
      createdAt: message.createdAt,
    });
  });
}

interface Acceptance {
  childId: string;
  remark: string;
}

/** Every event of a child reads its parent's whole timeline again; a row never changes, so it is searched once. */
const knownAcceptances = new WeakMap<TranscriptMessage, readonly Acceptance[]>();

function acceptancesIn(message: TranscriptMessage): readonly Acceptance[] {
  // The cache goes by the message object, so a changed message has to come as a new object; a text
  // changed in place would still give the old lines. An empty result is kept as well, which spares
  // searching the many messages that accept nothing.
  let found = knownAcceptances.get(message);
  if (!found) {
    found = message.text.split('\n').flatMap((line) => {
      // The id ends at the first space: "orchestrator-accepted: c1 looks good" gives "c1" and
      // "looks good", and a line without a remark gives an empty one. The remark is matched lazily
      // so that trailing spaces stay out of it.
      const [, childId, remark] = /^\s*orchestrator-accepted:\s*(\S+)\s*(.*?)\s*$/i.exec(line) ?? [];
      return childId ? { childId, remark: remark ?? '' } : [];
    });
    knownAcceptances.set(message, found);
  }
  return found;
}

/** The parent read a child, or sent it a message. */
function threadToolEvidence(childrenById: ChildrenById, row: ToolItem): OrchestrationEvidenceRecord | undefined {
  const details = toolOutputDetails(row.output);
  if (!details) return undefined;
  const { action, childThreadId, threadId, message } = details;
  // `childThreadId` goes first, and `threadId` is used only when that isn't text. Each action
  // below then checks its own field, so a read that carries only `threadId` makes no record.
  const child = childrenById.get(String(typeof childThreadId === 'string' ? childThreadId : threadId));
  if (!child) return undefined;
  const fact = { source: 'orchestrator-observed', status: 'reported', createdAt: row.createdAt } as const;
  if (action === readThreadAction && childThreadId === child.id) {
    return evidenceOf(child, {
      ...fact,
      id: `observed-read:${row.callId}`,
      kind: 'orchestrator_observation',
      title: 'Orchestrator read child output',
      detail: shortenLine(toolOutputText(row.output), MAX_DETAIL_LENGTH),
    });
  }
  if (action === sendMessageToThreadAction && threadId === child.id) {
    // `source` has to stay behind the spread, or the observed one from `fact` would win.
    return evidenceOf(child, {
      ...fact,
      id: `follow-up:${row.callId}`,
      kind: 'orchestrator_action',
      source: 'orchestrator-action',
      title: 'Orchestrator sent follow-up',
      ...(typeof message === 'string' && { detail: shortenLine(message, MAX_DETAIL_LENGTH) }),
    });
  }
  return undefined;
}

/** One record for as long as the child is failed, with what the child last said before. */
export function blockerEvidenceFromChildStatus(
  child: OrchestrationChild,
  status: OrchestrationStatus,
  time: string,
): OrchestrationEvidenceRecord[] {
  if (status !== 'failed') return [];
  // The id holds no time, so each further projection of the failed child overwrites this record
  // instead of adding another.
  return [
    evidenceOf(child, {
      id: `blocker-status:${child.id}`,
      kind: 'blocker',
      source: 'blocker',
      status: 'blocked',
      title: 'Child thread failed',
      detail: child.latestTranscript,
      createdAt: time,
    }),
  ];
}

/** Newest first. */
export function mergeEvidenceRecords(
  stored: readonly OrchestrationEvidenceRecord[],
  derived: readonly OrchestrationEvidenceRecord[],
): OrchestrationEvidenceRecord[] {
  // Nothing is removed here: a stored record that isn't derived again stays until the cap pushes
  // it out. Where both exist, derived fields lie over stored ones, and a field the derived record
  // leaves out keeps its stored value; set to undefined, it would erase it.
  const records = new Map(stored.map((record) => [record.id, record]));
  for (const record of derived) records.set(record.id, { ...records.get(record.id), ...record });
  // Sorting comes before the cap, which keeps the front of the list. Times are compared as texts,
  // so they need one format that sorts that way, such as ISO.
  return capEvidenceRecords([...records.values()].sort((a, b) => compareTexts(b.createdAt, a.createdAt)));
}

/** What went wrong and what was accepted outlives newer records of ordinary work. */
export function capEvidenceRecords(records: readonly OrchestrationEvidenceRecord[]): OrchestrationEvidenceRecord[] {
  // Up to 80 records keep their order. Of 100 with 10 that matter, those 10 come first and then
  // the first 70 of the others, so the result is no longer sorted by time as a whole. The order
  // passed in decides which are cut, and if more than 80 matter, their tail is cut too.
  if (records.length <= MAX_EVIDENCE_RECORDS_PER_CHILD) return [...records];
  const matters = (record: OrchestrationEvidenceRecord) =>
    record.status === 'blocked' || record.status === 'failed' || record.source === 'orchestrator-accepted';
  return [...records.filter(matters), ...records.filter((record) => !matters(record))].slice(
    0,
    MAX_EVIDENCE_RECORDS_PER_CHILD,
  );
}

/** Where the parent's folder stood when the child was made; nothing outside a repository, or in one that isn't trusted. */
export async function workspaceGitRef(
  store: DesktopAppStore,
  { workspaceId, path }: WorkspaceRef,
): Promise<OrchestrationEvidenceRecord['git'] | undefined> {
  const trusted = store.isTrusted(path);
  // `--abbrev-ref` acts only on what follows it, so the first line is the full hash and the second
  // the branch name. A failing git gives an empty output, and with it no hash and no result.
  const output = await runGit(path, ['rev-parse', 'HEAD', '--abbrev-ref', 'HEAD'], { trusted }).catch(() => '');
  const [headSha, branchName] = output.split('\n').map((line) => line.trim());
  if (!headSha) return undefined;
  // With a detached HEAD git prints "HEAD" in place of a branch, so the name is left out.
  return { workspaceId, headSha, ...(branchName && branchName !== 'HEAD' && { branchName }) };
}
