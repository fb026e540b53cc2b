/*
 * Checks how child threads are supervised: first the pure functions for the interval, the loop and
 * the evidence records, and in one test a whole round over a started store with a driver in
 * memory. The loop tests pass a fixed clock into the functions and follow one loop from queued
 * through running to complete or stopped. The evidence tests turn transcript items into records,
 * then merge and cap them. They share one child fixture, which each test spreads into a copy
 * instead of changing it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { OrchestrationChild, OrchestrationEvidenceRecord, SupervisionLoop } from '../../common/orchestration.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import {
  capEvidenceRecords,
  evidenceFromChildTranscript,
  evidenceFromParentTranscript,
  mergeEvidenceRecords,
} from '../store/child-threads/evidence.ts';
import {
  createSupervisionLoop,
  nextSupervisionRunAt,
  projectSupervisionLoop,
  setLoopGate,
  supervisionIntervalMs,
} from '../store/child-threads/supervision-loops.ts';
import { openStore } from './testing/open-store.ts';
import { setChildSupervisionLoop } from './child-requests.ts';
import { runOrchestrationSupervisionTick } from '../store/child-threads/supervision.ts';
import { refreshState } from '../store/rebuild.ts';

// The interval table below stubs an environment variable. Left in place, it would shift the
// 00:01:00 times that the loop test expects from the default of 60 seconds.
afterEach(() => vi.unstubAllEnvs());

/**
 * Ten seconds lie between the two instants, so a next run counted from `start` (00:01:00) can be
 * told from one counted from `later` (00:01:10).
 */
const start = '2026-01-01T00:00:00.000Z';
const later = '2026-01-01T00:00:10.000Z';

const child: OrchestrationChild = {
  id: 'c1',
  parentWorkspaceId: 'w',
  parentSessionId: 'parent',
  childWorkspaceId: 'w',
  childSessionId: 's1',
  title: 't',
  goal: 'g',
  status: 'running',
  latestTranscript: '',
  transcript: [],
  evidence: [],
  createdAt: start,
  updatedAt: start,
};

// A finite positive setting is cut to whole milliseconds and raised to at least 250. Positivity is
// judged before the cut: '0.5' gives 250, not the default. Everything else falls back to 60_000.
test.each([
  ['100', 250],
  ['300.9', 300],
  ['0.5', 250],
  ['0', 60_000],
  ['-5', 60_000],
  ['soon', 60_000],
  ['', 60_000],
  ['Infinity', 60_000],
])('the interval setting %j gives %i ms', (setting, interval) => {
  vi.stubEnv('CORVELANE_ORCHESTRATION_SUPERVISION_INTERVAL_MS', setting);
  expect(supervisionIntervalMs()).toBe(interval);
});

test('a loop follows its child until the parent stops it', () => {
  // Shows status, gate, the HH:MM:SS part of the next run and the reason in one string; '-' stands
  // for no next run.
  const show = (loop: SupervisionLoop) =>
    `${loop.status}/${loop.gate} ${loop.nextRunAt?.slice(11, 19) ?? '-'} ${loop.reason}`;
  const first = createSupervisionLoop('queued', start);
  expect(show(first)).toBe('monitoring/continue 00:01:00 Child queued; waiting for the run to start.');
  // Projected ten seconds later, the loop keeps its planned 00:01:00: going from queued to running
  // changes the reason but does not postpone the run.
  const running = projectSupervisionLoop(first, 'running', later);
  expect(show(running)).toBe('monitoring/continue 00:01:00 Monitoring child thread.');
  // `toBe` compares identity: an unchanged status must hand back the very same object, not an
  // equal copy.
  expect(projectSupervisionLoop(running, 'running', later)).toBe(running);
  const complete = projectSupervisionLoop(running, 'complete', later);
  expect(show(complete)).toBe('attention/wake - Child completed; parent review is ready.');
  expect(projectSupervisionLoop(complete, 'complete', later)).toBe(complete);
  expect(show(projectSupervisionLoop(complete, 'failed', later))).toMatch(/^attention\/wake - Child failed/);
  // A child that runs again leaves attention and is planned afresh from `later`: 00:00:10 plus 60
  // seconds is 00:01:10.
  expect(show(projectSupervisionLoop(complete, 'running', later))).toMatch(/^monitoring\/continue 00:01:10/);
  const stopped = setLoopGate({ ...child, supervisionLoop: running }, 'stop', 'enough', later);
  expect(stopped).toMatchObject({ status: 'stopped', stoppedAt: later });
  // A stopped loop stays as it is, even when its child completes afterwards.
  expect(projectSupervisionLoop(stopped, 'complete', later)).toBe(stopped);

  const due = (loop: SupervisionLoop, changes = {}) => ({ ...child, supervisionLoop: loop, ...changes });
  // Only the running loop counts towards the next run here. A child without a session id is not
  // planned at all, hence `undefined` below.
  expect(nextSupervisionRunAt([due(stopped), due(complete), due(running)])).toBe('2026-01-01T00:01:00.000Z');
  expect(nextSupervisionRunAt([due(running, { childSessionId: '' })])).toBeUndefined();
});

test('a round of supervision is told only when something changed', async () => {
  const { store, driver, project, session } = await openStore();
  const own = { ...driver.addSession(project.workspaceId, { status: 'running' }) };
  const watched = {
    ...child,
    parentWorkspaceId: project.workspaceId,
    parentSessionId: session.sessionId,
    childWorkspaceId: own.workspaceId,
    childSessionId: own.sessionId,
    supervisionLoop: createSupervisionLoop('running', start),
  };
  store.changeState({ orchestrationChildren: [watched] });
  await refreshState(store);
  // The spy is set after the refresh, so that only what the round itself emits is counted.
  const emit = vi.spyOn(store, 'emit');
  await runOrchestrationSupervisionTick(store);
  expect(store.state.orchestrationChildren[0]?.supervisionLoop).toMatchObject({ iterationCount: 1 });
  expect(emit).not.toHaveBeenCalled();

  // The stop gate also cancels the child's current run, and with no loop left to follow the timer
  // is gone.
  const cancelled = await setChildSupervisionLoop(store, { childThreadId: 'c1', gate: 'stop' });
  expect(driver.calls).toContainEqual(['cancelCurrentRun', own]);
  expect(cancelled.orchestrationChildren[0]?.supervisionLoop).toMatchObject({ gate: 'stop' });
  expect(store.orchestrationSupervisionTimer).toBeUndefined();
  const unknown = await setChildSupervisionLoop(store, { childThreadId: 'x', gate: 'stop' });
  expect(unknown.lastError).toBe('This child conversation is no longer in the list.');
});

/**
 * The id defaults to the text; the acceptance test passes its own because the id becomes part of
 * the evidence id.
 */
const said = (text: string, id = text): TranscriptItem => ({
  kind: 'message',
  role: 'assistant',
  id,
  text,
  createdAt: start,
});
const ran = (command: string): TranscriptItem => ({
  kind: 'tool',
  id: command,
  callId: command,
  createdAt: start,
  toolName: 'bash',
  status: 'success',
  label: `Ran ${command}`,
  input: { command },
});

// The review marker needs a capital P, while the blocker marker takes either case and optional
// brackets. A test command is known by a whole word: `test.sh` counts, `tests.sh` and `protests`
// do not.
test.each([
  [said('[P1]: The deadline is missed'), 'review_finding reported "P1 review finding"'],
  [said('p1: lower case is prose'), 'worker_report reported "Worker reported output"'],
  [said('Blocked: no access'), 'blocker blocked "Worker reported blocker"'],
  [said(' [BLOCKER] : no access'), 'blocker blocked "Worker reported blocker"'],
  [ran('./scripts/test.sh'), 'command passed "Test command run"'],
  [ran('bin/typecheck --all'), 'command passed "Test command run"'],
  [ran('./scripts/tests.sh'), 'command passed "Command or tool run"'],
  [ran('ls protests'), 'command passed "Command or tool run"'],
])('evidence %#: what a child did', (item, expected) => {
  const [record] = evidenceFromChildTranscript(child, [item]);
  expect(`${record?.kind} ${record?.status} "${record?.title}"`).toBe(expected);
});

test("a parent's acceptance names the child", () => {
  const children = new Map([['c1', child]]);
  // The second line has stray spaces and mixed case and must still match; the third names no known
  // child and must give no record.
  const message = 'Checked both.\n Orchestrator-Accepted: c1 looks good \norchestrator-accepted: nobody fine';
  const [accepted, ...others] = evidenceFromParentTranscript(children, [said(message, 'm')]);
  expect(accepted).toMatchObject({ id: 'accepted:m:c1', childThreadId: 'c1', detail: 'looks good' });
  expect(others).toEqual([]);
  // With no words after the child's id, the detail is the acceptance line itself.
  expect(evidenceFromParentTranscript(children, [said('orchestrator-accepted: c1')])).toMatchObject([
    { detail: 'orchestrator-accepted: c1' },
  ]);
});

test('a fact found again updates its record, and what matters outlives the rest', () => {
  // The id doubles as the milliseconds after `start`, so a higher id is a newer record.
  const record = (id: number, status: OrchestrationEvidenceRecord['status']): OrchestrationEvidenceRecord => ({
    id: String(id),
    childThreadId: 'c1',
    kind: 'command',
    source: 'command',
    status,
    title: 't',
    createdAt: new Date(Date.parse(start) + id).toISOString(),
  });
  // The found record overwrites the status of its namesake, but a detail that only the old one has
  // survives. The newer record 2 comes first.
  const merged = mergeEvidenceRecords(
    [{ ...record(1, 'running'), detail: 'kept' }],
    [record(1, 'passed'), record(2, 'passed')],
  );
  expect(merged).toMatchObject([{ id: '2' }, { id: '1', status: 'passed', detail: 'kept' }]);
  // Ids run from 90 down to 1, and the last, oldest one has failed. A cut to 80 by age alone would
  // drop ids 10 to 1; the failed record must stay and even lead.
  const many = Array.from({ length: 90 }, (_, index) => record(90 - index, index === 89 ? 'failed' : 'passed'));
  const kept = capEvidenceRecords(many);
  expect(kept).toHaveLength(80);
  expect(kept[0]).toMatchObject({ id: '1', status: 'failed' });
});
