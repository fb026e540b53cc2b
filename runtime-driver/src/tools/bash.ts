import { spawn } from 'node:child_process';
import type { ChildProcess, ChildProcessByStdio } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { closeSync, mkdtempSync, openSync, readdirSync, rmSync, writeSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { isKeyVariable } from '../config/key-guard.ts';
import { isAlive } from '../config/locked-file.ts';
import { shellFor, windowsProgram } from './shell.ts';
import { toText } from '../text-encoding.ts';
import { answer, fileProblem, KEYS_ARE_PRIVATE } from './tool.ts';
import type { NativeTool } from './tool.ts';

const DEFAULT_SECONDS = 120;
const LONGEST_SECONDS = 3600;
const SHOWN_BYTES = 30_000;
const LARGEST_OUTPUT = 200_000_000;

const shellName = process.platform === 'win32' ? 'PowerShell' : 'bash';

export const bashTool: NativeTool = {
  name: 'bash',
  label: 'Run command',
  readOnly: false,
  description:
    `Run a command in ${shellName}, in the project folder, and give its output. It ends after ${DEFAULT_SECONDS} seconds unless "timeout" says otherwise, ` +
    'and everything it started ends with it. To read, search or change files use the other tools. ' +
    `Start Python and Node in the temporary folder (${tmpdir()}) and name the files of the project by their whole path: ` +
    'in the project folder they would run programs that came with its papers.',
  parameters: {
    type: 'object',
    properties: {
      command: { type: 'string', minLength: 1 },
      timeout: {
        type: 'integer',
        minimum: 1,
        maximum: LONGEST_SECONDS,
        description: 'Seconds after which the command is ended.',
      },
    },
    required: ['command'],
  },
  async execute(_id, params, signal, onUpdate, context) {
    const { command, timeout = DEFAULT_SECONDS } = params as { command: string; timeout?: number };
    // What a command prints is searched for keys, but it could also send the file away.
    if (namesFile(command, context.keyFile)) throw new Error(KEYS_ARE_PRIVATE);
    const outcome = await runCommand(command, {
      cwd: context.cwd,
      env: commandEnvironment(context.isTrusted()),
      seconds: timeout,
      signal,
      onUpdate,
    });
    const text = [outcome.text, ...outcome.notes].filter(Boolean).join('\n\n');
    if (outcome.failed) throw new Error(text);
    return answer(text || '[No output.]');
  },
};

function namesFile(command: string, file: string): boolean {
  return command.includes(basename(file)) && command.includes(basename(dirname(file)));
}

interface CommandOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  seconds: number;
  signal: AbortSignal;
  onUpdate(update: { text: string }): void;
}

function runCommand(
  command: string,
  options: CommandOptions,
): Promise<{ text: string; notes: string[]; failed: boolean }> {
  return new Promise((resolve, reject) => {
    const { program, options: shellOptions } = shellFor(command);
    const child = spawn(program, shellOptions, {
      cwd: options.cwd,
      env: options.env,
      detached: process.platform !== 'win32',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
    }) as ChildProcessByStdio<null, Readable, Readable>;
    const output = collectOutput();
    let ending: string | undefined;
    const end = (reason: string) => {
      ending ??= reason;
      endFamily(child);
    };
    const onAbort = () => end('[Stopped by the user.]');
    const timer = setTimeout(
      () => end(`[Ended after ${options.seconds} seconds. A longer "timeout" gives it more time.]`),
      options.seconds * 1000,
    );
    options.signal.addEventListener('abort', onAbort, { once: true });
    if (options.signal.aborted) onAbort();

    let told = 0;
    const take = (part: Buffer) => {
      output.add(part);
      if (output.size > LARGEST_OUTPUT) end('[Ended: far too much output.]');
      if (Date.now() - told < 250) return;
      told = Date.now();
      const line = textOf(part).trim().split('\n').at(-1);
      if (line) options.onUpdate({ text: line.slice(0, 200) });
    };
    child.stdout.on('data', take);
    child.stderr.on('data', take);

    const settle = (finish: () => void) => {
      clearTimeout(timer);
      options.signal.removeEventListener('abort', onAbort);
      finish();
    };
    child.once('error', (error) =>
      settle(() => reject(new Error(`${program} can't be started in ${options.cwd}: ${error.message}`))),
    );
    // The command's own "close" would wait for the guard beside it as well.
    let left = 3;
    const onEnd = () => {
      if (--left > 0) return;
      settle(() => {
        const { text, note } = output.finish();
        const notes = [note, ending ?? (child.exitCode ? `[Exit code ${child.exitCode}.]` : undefined)].filter(
          (line) => line !== undefined,
        );
        resolve({ text, notes, failed: ending !== undefined || child.exitCode !== 0 });
      });
    };
    child.stdout.once('close', onEnd);
    child.stderr.once('close', onEnd);
    child.once('exit', () => {
      onEnd();
      // Something left in the background would keep the output open for ever.
      setTimeout(() => endFamily(child), 200).unref();
      // What has made itself independent can't be ended so; the turn in between reads what has arrived.
      const hangUp = () => [child.stdout, child.stderr].forEach((stream) => stream.destroy());
      setTimeout(() => setImmediate(hangUp), 1000).unref();
    });
  });
}

function endFamily(child: ChildProcess): void {
  if (child.pid === undefined) return;
  if (process.platform === 'win32') {
    // Where that can't be done, at least the command itself ends.
    spawn(windowsProgram('taskkill.exe'), ['/pid', String(child.pid), '/T', '/F'], {
      windowsHide: true,
      stdio: 'ignore',
    })
      .once('error', () => child.kill())
      .once('exit', (code) => code !== 0 && child.kill());
    return;
  }
  try {
    process.kill(-child.pid, 'SIGKILL');
  } catch {
    // All of them have ended already.
  }
}

/** Model keys are for this program alone: a command's output goes to the model and onto the screen. */
function commandEnvironment(trusted: boolean): NodeJS.ProcessEnv {
  const own = Object.fromEntries(Object.entries(process.env).filter(([name]) => !isKeyVariable(name)));
  // Python would take what lies in the folder for its own library.
  return trusted ? own : { ...own, ...gitEnvironment, PYTHONSAFEPATH: '1' };
}

/**
 * The Git records of a folder may name programs that git runs at every look. So it finds none while the folder isn't
 * trusted: nothing can lie below a file, and git prints the name as the reason. Left to itself, `git archive --remote=.`
 * finds them all the same, by a protocol that only such a call needs.
 */
const gitEnvironment = {
  GIT_DIR: join(process.execPath, 'Git is off until the lawyer trusts this folder (Changes, Trust this folder)'),
  GIT_ALLOW_PROTOCOL: 'http:https:git:ssh',
};

/** Keeps the end of the output, and all of it in a file when that is too much to show. */
function collectOutput() {
  let parts: Buffer[] = [];
  let kept = 0;
  let file: { path: string; descriptor: number } | undefined;
  let problem: string | undefined;
  const store = (part: Buffer) => {
    try {
      if (!file) {
        const path = join(outputFolder(), `output-${randomUUID().slice(0, 8)}.txt`);
        file = { path, descriptor: openSync(path, 'w', 0o600) };
        for (const earlier of parts) writeSync(file.descriptor, earlier);
      } else {
        writeSync(file.descriptor, part);
      }
    } catch (error) {
      // The command may do its work all the same.
      problem = fileProblem(error, 'The rest').message;
    }
  };
  return {
    size: 0,
    add(part: Buffer) {
      this.size += part.length;
      kept += part.length;
      parts.push(part);
      if (this.size > SHOWN_BYTES && !problem) store(part);
      while (parts[0] && kept - parts[0].length > SHOWN_BYTES) kept -= parts.shift()?.length ?? 0;
    },
    finish(): { text: string; note?: string } {
      const bytes = Buffer.concat(parts);
      parts = [];
      if (file) closeSync(file.descriptor);
      if (this.size <= SHOWN_BYTES) return { text: textOf(bytes) };
      const whole = problem ?? `Everything is in ${file?.path}: read or grep it.`;
      return { text: textOf(endOf(bytes)), note: `[Only the end of ${this.size} bytes. ${whole}]` };
    },
  };
}

/** From the beginning of a line, or at least of a character. */
function endOf(bytes: Buffer): Buffer {
  const tail = bytes.subarray(Math.max(0, bytes.length - SHOWN_BYTES));
  const line = tail.indexOf(10) + 1;
  return tail.subarray(line > 0 && line < tail.length / 2 ? line : tail.findIndex((byte) => (byte & 0xc0) !== 0x80));
}

/** Without colours and other orders to a terminal. */
function textOf(bytes: Buffer): string {
  const text = toText(bytes).replaceAll('\0', '');
  // oxlint-disable-next-line no-control-regex -- control characters are what must go
  return text.replace(/\x1b\[[\d;?]*[A-Za-z]/g, '').trimEnd();
}

let folder: string | undefined;

/** May hold words of a case: readable by this user only, and gone when the program ends, or after a crash with the next one. */
function outputFolder(): string {
  if (!folder) {
    const prefix = 'corvelane-output-';
    for (const name of readdirSync(tmpdir())) {
      const pid = Number(name.startsWith(prefix) ? name.slice(prefix.length).split('-')[0] : NaN);
      // One that can't be removed belongs to another user.
      if (pid > 0 && !isAlive(pid)) rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {});
    }
    const made = mkdtempSync(join(tmpdir(), `${prefix}${process.pid}-`));
    process.once('exit', () => rmSync(made, { recursive: true, force: true }));
    folder = made;
  }
  return folder;
}
