/*
 * Runs the same shell command in the program's terminal panel and in a bare pseudo-terminal, three
 * times in turn, and returns the ratio of the median times.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { spawn } from '@lydell/node-pty';
import { median } from './median.ts';
import { openTerminal } from './open-terminal.ts';

const ROUNDS = 3;
const LINE =
  '\u001b[32m2024-03-11\u001b[0m 恒岳诉沐泽 \u001b[1;34mevidence/contract.pdf\u001b[0m checked, nothing new\r\n';

/** `cat` of 50 MB of coloured lines, then 10 MB of `yes`, in the panel, against the same in a bare pseudo-terminal. */
export async function measure(): Promise<number> {
  const { folder, run, end } = await openTerminal();
  // The shell computes the 2, so `END-2` appears only in the output and not in the echo of the
  // typed command.
  const command = 'cat lines; yes | head -c 10M; echo END-$((1 + 1))';
  try {
    await writeFile(join(folder, 'lines'), LINE.repeat(Math.ceil(50_000_000 / Buffer.byteLength(LINE))));
    const shown: number[] = [];
    const bare: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      shown.push(await run(`clear; ${command}`, 'END-2'));
      bare.push(await readBare(folder, command));
      // Clears the old `END-2` from the panel, which the next round's wait could otherwise take
      // for its own.
      await run('clear; echo $((40 + 2))', '42');
    }
    console.error(`terminal-ratio: ${median(shown).toFixed(0)} ms against ${median(bare).toFixed(0)} ms`);
    return median(shown) / median(bare);
  } finally {
    await end();
  }
}

function readBare(cwd: string, command: string): Promise<number> {
  const start = performance.now();
  const terminal = spawn('/bin/sh', ['-c', command], { cwd });
  return new Promise((resolve) => {
    let last = '';
    terminal.onData((text) => {
      // Keeping the last 20 characters finds a marker that is split between two chunks.
      last = (last + text).slice(-20);
      if (last.includes('END-2')) resolve(performance.now() - start);
    });
  });
}
