import { accessSync, chmodSync, constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { isAbsolute } from 'node:path';
import type { TerminalSize } from '../../common/services.ts';
import { isPowerShell, resolveWindowsShell } from '../../runtime-driver/src/index.ts';

type PtyLibrary = typeof import('@lydell/node-pty');

/** The largest piece of input that is handed to a program at once, in UTF-16 code units. */
const MAX_WRITE_LENGTH = 128 * 1024;

export interface TerminalProcess {
  write(data: string): void;
  resize(size: TerminalSize): void;
  /** Ends the shell and what runs in it. Nothing is told of it. */
  end(): void;
}

export interface TerminalStart {
  shell: string;
  cwd: string;
  size: TerminalSize;
  isPackaged: boolean;
  onOutput: (text: string) => void;
  onExit: (ending: { exitCode: number; signal?: number }) => void;
}

/** The configured shell, else the user's own, else that of the system. Fails when it can't be run. */
export async function resolveShell(configured: string): Promise<string> {
  const wanted = configured.trim();
  if (process.platform === 'win32') return resolveWindowsShell(wanted).path;
  const shell = wanted || process.env['SHELL'] || (process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash');
  if (!isAbsolute(shell)) throw new Error(`Integrated terminal shell must be an absolute path: ${shell}`);
  await access(shell, constants.X_OK);
  return shell;
}

/** The library is loaded with the first terminal. What it fails with belongs to the terminal, so it is an answer too. */
export async function loadPtyLibrary(): Promise<PtyLibrary | Error> {
  try {
    return await import('@lydell/node-pty');
  } catch (error) {
    return error instanceof Error ? error : new Error(String(error));
  }
}

/** Starts a shell in a terminal of its own; fails when that can't be done. */
export function startTerminalProcess(library: PtyLibrary | Error, start: TerminalStart): TerminalProcess {
  if (library instanceof Error) throw library;
  if (process.platform === 'darwin') ensureSpawnHelperExecutable(start.isPackaged);
  const { shell, cwd, size, onOutput, onExit } = start;
  const pty = library.spawn(shell, isPowerShell(shell) ? ['-NoLogo', '-NoProfile'] : [], {
    name: 'xterm-256color',
    ...size,
    cwd,
    env: buildTerminalEnv(),
  });
  const subscriptions = [pty.onData(onOutput), pty.onExit(onExit)];
  return {
    write: (data) => piecesOf(data).forEach((piece) => pty.write(piece)),
    resize: ({ cols, rows }) => unlessGone(() => pty.resize(cols, rows)),
    end() {
      for (const subscription of subscriptions) subscription.dispose();
      // To the whole group first, so that what runs in the shell ends with it.
      if (process.platform !== 'win32' && pty.pid > 0) unlessGone(() => process.kill(-pty.pid, 'SIGHUP'));
      unlessGone(() => pty.kill());
    },
  };
}

/** A process that is just ending can't be reached any more, and needn't be. */
function unlessGone(act: () => void): void {
  try {
    act();
  } catch {
    // Gone.
  }
}

function buildTerminalEnv(): NodeJS.ProcessEnv {
  const { TERMINFO: _, TERMINFO_DIRS: __, ...env } = process.env;
  return { ...env, ...characterLocale(env), TERM: 'xterm-256color' };
}

/** A program that is started from the desktop often has no locale, and its shells would write Chinese as escape signs. */
function characterLocale({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (process.platform === 'win32' || /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')) return {};
  return { LC_CTYPE: process.platform === 'darwin' ? 'UTF-8' : 'C.UTF-8' };
}

/** Never ends a piece between the two halves of a character. */
export function piecesOf(data: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < data.length;) {
    let end = Math.min(start + MAX_WRITE_LENGTH, data.length);
    if (end < data.length && /[\uD800-\uDBFF]/.test(data[end - 1]!)) end--;
    pieces.push(data.slice(start, end));
    start = end;
  }
  return pieces;
}

/** On macOS the library starts shells through a small program of its own, which an installation may have left unable to run. */
function ensureSpawnHelperExecutable(isPackaged: boolean): void {
  const helper = createRequire(import.meta.url).resolve(`@lydell/node-pty-darwin-${process.arch}/spawn-helper`);
  try {
    accessSync(helper, constants.X_OK);
  } catch (error) {
    if (isPackaged) throw error;
    chmodSync(helper, 0o755);
  }
}
