/*
 * Checks on real files that a session loses nothing when writing and reading overlap, and that an
 * answer cut off halfway is kept as one message. What was written is judged by the branch, in the
 * second test after opening the file again.
 */
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { textOf } from './entries.ts';
import { SessionFile } from './session-file.ts';

test('whatever moment a message is written at, a reading under way forgets nothing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-session-'));
  const file = SessionFile.create(join(folder, 'a.jsonl'), { id: 'a', cwd: folder });
  file.release();
  for (let turns = 0; turns < 20; turns++) {
    const reading = file.refresh();
    // Waiting 0 to 9 turns lets the message fall into different stages of the reading. Rounds 10
    // to 19 repeat this with a release before the reading has ended.
    for (let turn = 0; turn < turns % 10; turn++) await nextTurn();
    // The answers of the disk arrive while this thread is busy, and are out of date when they are looked at.
    for (const end = performance.now() + 2; performance.now() < end;);
    file.append({ type: 'message', message: { role: 'user', text: String(turns) } });
    if (turns >= 10) file.release();
    await reading;
    expect(file.branch()).toHaveLength(turns + 1);
    file.release();
  }
  rmSync(folder, { recursive: true });
});

// Each note holds the whole answer so far, and an empty one takes it back. "The rent" has 8
// characters, so a piece that starts at 20 leaves a gap and is not joined.
test.each<[string, readonly string[], string, string | undefined]>([
  [
    'in pieces, one of them half a character',
    ['The rent', 'The rent \ud83d', 'The rent \ud83d\ude00'],
    '',
    'The rent 😀',
  ],
  ['begun anew after an error', ['The rent is', '', 'It is'], '', 'It is'],
  ['taken back and not begun again', ['The rent is', ''], '', undefined],
  ['torn in its last line', ['The rent'], '{"type":"arriving","start":8,"te', 'The rent'],
  ['with a line missing', ['The rent'], '{"type":"arriving","start":20,"text":" due"}\n', 'The rent'],
])('an answer that was cut off: %s', async (_case, notes, behind, kept) => {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-session-'));
  const path = join(folder, 'a.jsonl');
  const killed = SessionFile.create(path, { id: 'a', cwd: folder });
  killed.append({ type: 'message', message: { role: 'user', text: 'What is the rent?' } });
  for (const note of notes) killed.noteArriving(note);
  killed.append({ type: 'session_info', title: 'Renamed meanwhile' });
  killed.release();
  // Written past the session, since a torn line could not come from a proper append.
  appendFileSync(path, behind);

  const next = await SessionFile.open(path);
  next.keepCutOffAnswer();
  // The second call must not add the answer again.
  next.keepCutOffAnswer();
  next.release();
  const reopened = await SessionFile.open(path);
  const answers = reopened
    .branch()
    .flatMap((entry) =>
      entry.type === 'message' && entry.message.role === 'assistant' ? [textOf(entry.message)] : [],
    );
  expect(answers).toEqual(kept === undefined ? [] : [kept]);
  rmSync(folder, { recursive: true });
});
