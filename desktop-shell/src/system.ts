import { execFile, spawn } from 'node:child_process';
import { lstat, realpath } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { askPowerShell, powerShell, powerShellArguments } from './powershell.ts';

const run = promisify(execFile);

/**
 * Hands something to the system's opener. It has taken it when it ends well or is still busy after a while: some openers
 * stay as long as the program they started. Arguments never pass through a command shell.
 */
function hand(program: string, args: readonly string[], environment: NodeJS.ProcessEnv = {}): Promise<void> {
  return new Promise((resolve, reject) => {
    const opener = spawn(program, args, {
      stdio: 'ignore',
      detached: process.platform !== 'win32',
      windowsHide: true,
      env: { ...process.env, ...environment },
    });
    const patience = setTimeout(resolve, 3000);
    opener.unref();
    opener.on('error', () => {
      clearTimeout(patience);
      reject(new Error(`This system has no program "${program}" to open it with.`));
    });
    opener.on('exit', (code) => {
      clearTimeout(patience);
      if (code === 0) resolve();
      else reject(new Error('The system has no application that opens it.'));
    });
  });
}

function openOnWindows(target: string): Promise<void> {
  return hand(powerShell(), powerShellArguments('Start-Process -FilePath $env:OPEN_TARGET'), { OPEN_TARGET: target });
}

function open(target: string): Promise<void> {
  if (process.platform === 'darwin') return hand('open', [target]);
  if (process.platform === 'win32') return openOnWindows(target);
  return hand('xdg-open', [target]);
}

/** Opens a web address in the system's browser. */
export async function openExternal(address: string): Promise<void> {
  const url = new URL(address);
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throw new Error(`Only web addresses are opened outside: ${address}`);
  await open(url.href);
}

/** Opens a file or folder with its default application; answers what went wrong, or nothing. */
export async function openPath(path: string): Promise<string> {
  try {
    await lstat(path);
    await open(path);
    return '';
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

/** Shows a file selected in the system's file manager, or at least its folder. */
export async function revealInFolder(path: string): Promise<void> {
  await lstat(path);
  if (process.platform === 'darwin') return hand('open', ['-R', path]);
  if (process.platform === 'win32') {
    // The file manager wants its quotes in the middle of the argument, and always reports a failure.
    spawn('explorer.exe', [`/select,"${path}"`], { windowsVerbatimArguments: true, stdio: 'ignore' }).unref();
    return undefined;
  }
  const address = pathToFileURL(path).href.replaceAll(',', '%2C');
  const call = ['--session', '--print-reply', '--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1'];
  try {
    await run('dbus-send', [...call, 'org.freedesktop.FileManager1.ShowItems', `array:string:${address}`, 'string:'], {
      timeout: 3000,
    });
    return undefined;
  } catch {
    return open(dirname(path));
  }
}

/** Moves a file or folder to the system's trash; fails when that can't be done, and never deletes. */
export async function moveToTrash(path: string): Promise<void> {
  await lstat(path);
  if (process.platform === 'win32' && !(await hasRecycleBin(path)))
    throw new Error('This drive has no Trash, so nothing was deleted. In File Explorer it can be deleted for good.');
  const { default: trash } = await import('trash');
  await trash([path], { glob: false });
}

/** Windows deletes for good, without a word, what it is to recycle on a network drive or a memory stick. */
async function hasRecycleBin(path: string): Promise<boolean> {
  // A letter may stand for a folder of the network: then this is that folder's own path, which has none.
  const drive = /^[a-z]:/i.exec(await realpath(dirname(path)))?.[0];
  if (drive === undefined) return false;
  const question = `(Get-CimInstance Win32_LogicalDisk -Filter "DeviceID='$env:DRIVE'").DriveType`;
  const localDisk = '3';
  return (await askPowerShell(question, { DRIVE: drive })) === localDisk;
}
