import { readFile } from 'node:fs/promises';

/** Answers which drive a folder is on, without touching the drive: by its letter or share, or by where it was mounted. */
export async function readDrives(): Promise<(path: string) => string> {
  const table = process.platform === 'linux' ? await readFile('/proc/self/mounts', 'utf8').catch(() => '') : '';
  const mounted = table
    .split('\n')
    .map((line) => readEscapes(line.split(' ')[1] ?? ''))
    .filter(Boolean)
    .toSorted((one, other) => other.length - one.length);
  return (path) =>
    mounted.find((place) => `${path}/`.startsWith(`${place}/`)) ??
    /^(?:[a-z]:|\\\\[^\\]+\\[^\\]+|\/Volumes\/[^/]+)/i.exec(path)?.[0].toLowerCase() ??
    '/';
}

/** Blanks and other signs stand there by their number. */
function readEscapes(text: string): string {
  return text.replace(/\\([0-7]{3})/g, (_, octal: string) => String.fromCharCode(Number.parseInt(octal, 8)));
}
