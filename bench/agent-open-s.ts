/*
 * Writes a session file of 5000 turns into the temporary folder, then times opening it again and
 * turning its branch into transcript items. The writing stays outside the measured span, and the
 * result is in seconds.
 */
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Pictures } from '../runtime-driver/src/sessions/pictures.ts';
import { SessionFile } from '../runtime-driver/src/sessions/session-file.ts';
import { transcriptOf } from '../runtime-driver/src/sessions/transcript.ts';
import { writeTurns } from './written-turns.ts';

/** Reading a thread of 20,000 entries and 45 MB until its transcript can be shown. */
export async function measure(): Promise<number> {
  const path = join(tmpdir(), `corvelane-bench-${process.pid}.jsonl`);
  const file = SessionFile.create(path, { id: 'bench', cwd: '/' });
  writeTurns(file, 5000, () => ({
    found: 'The tenant pays on the first day. '.repeat(200),
    answer: 'The rent is due on the first day of the month. '.repeat(20),
  }));
  const before = performance.now();
  const opened = await SessionFile.open(path);
  const items = transcriptOf(opened.branch(), new Pictures('/nowhere'));
  const seconds = (performance.now() - before) / 1000;
  await rm(path);
  // 5000 turns at four rows each make 20,000, so a reader that drops entries fails here instead of
  // looking fast.
  if (items.length !== 20_000) throw new Error(`The transcript has ${items.length} rows.`);
  return seconds;
}
