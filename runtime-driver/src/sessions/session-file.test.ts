import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { SessionFile } from './session-file.ts';

test('whatever moment a message is written at, a reading under way forgets nothing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-session-'));
  const file = SessionFile.create(join(folder, 'a.jsonl'), { id: 'a', cwd: folder });
  file.release();
  for (let turns = 0; turns < 20; turns++) {
    const reading = file.refresh();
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
