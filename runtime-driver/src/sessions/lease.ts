import { randomUUID } from 'node:crypto';
import { unlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { isAlive, readText, withLockedFile } from '../config/locked-file.ts';
import { patientlySync } from '../patiently.ts';

/** Who has a session in hand. */
export interface LeaseHolder {
  surface: string;
  pid: number;
  hostname: string;
}

/** The value by which the command-line tool names itself. */
export const CLI_SURFACE = 'cli';

export class SessionLeasedError extends Error {
  readonly code = 'SESSION_LEASED';
  readonly holder: LeaseHolder;

  constructor(holder: LeaseHolder) {
    super(`This thread is in use by another process (pid ${holder.pid} on ${holder.hostname}).`);
    this.name = 'SessionLeasedError';
    this.holder = holder;
  }
}

interface LeaseRecord extends LeaseHolder {
  id: string;
  /** Milliseconds; renewed while the holder lives. */
  renewedAt: number;
}

const RENEW_EVERY_MS = 10_000;
/** After so long without renewal a holder counts as gone, even if its pid is taken by someone else now. */
const EXPIRES_AFTER_MS = 60_000;

/** Leases of this process: a record with its pid but another id was left by an earlier process. */
const heldHere = new Set<string>();

class LeaseLost extends Error {}

/** The user knows of the thread, and nothing of this file. */
const SAVING = { name: 'This conversation' };

export interface Lease {
  release(): void;
}

/**
 * The right to write a session's file. It is held while a session runs or is changed, not while it is merely
 * shown, so that the command line and the window can take turns. `onLost` is called when another process took over
 * after this one had stood still for too long: nothing may be written from then on.
 */
export function takeLease(path: string, surface: string, onLost: () => void): Lease {
  const id = randomUUID();
  const file = `${path}.lease`;
  let taken = false;
  const renew = () =>
    withLockedFile(
      file,
      (text) => {
        const current = parseRecord(text);
        if (taken && current?.id !== id) throw new LeaseLost();
        if (current && current.id !== id && isHeld(current)) throw new SessionLeasedError(holderOf(current));
        const record: LeaseRecord = { surface, pid: process.pid, hostname: hostname(), id, renewedAt: Date.now() };
        return { next: JSON.stringify(record) };
      },
      SAVING,
    );
  renew();
  taken = true;
  heldHere.add(id);
  const timer = setInterval(() => {
    try {
      renew();
    } catch (error) {
      // A full disk or a lock held for long is no loss; the next renewal tries again.
      if (!(error instanceof LeaseLost)) return;
      clearInterval(timer);
      heldHere.delete(id);
      onLost();
    }
  }, RENEW_EVERY_MS);
  timer.unref();
  return {
    release() {
      clearInterval(timer);
      if (!heldHere.delete(id)) return;
      try {
        withLockedFile(file, (text) => {
          if (parseRecord(text)?.id === id) patientlySync(() => unlinkSync(file));
          return {};
        });
      } catch {
        // On a full disk: it expires by itself, and the work it stood for is done.
      }
    },
  };
}

/** Throws when another process has the session in hand. */
export function checkLease(path: string): void {
  const holder = holderElsewhere(path);
  if (holder) throw new SessionLeasedError(holder);
}

/** The other process that has the session in hand. */
export function holderElsewhere(path: string): LeaseHolder | undefined {
  const current = parseRecord(readText(`${path}.lease`));
  return current && !heldHere.has(current.id) && isHeld(current) ? holderOf(current) : undefined;
}

function isHeld(record: LeaseRecord): boolean {
  // A time that lies ahead was written before the clock was set back.
  if (Math.abs(Date.now() - record.renewedAt) > EXPIRES_AFTER_MS) return false;
  if (record.hostname !== hostname()) return true;
  if (record.pid === process.pid) return heldHere.has(record.id);
  return isAlive(record.pid);
}

function holderOf({ surface, pid, hostname: host }: LeaseRecord): LeaseHolder {
  return { surface, pid, hostname: host };
}

function parseRecord(text: string | undefined): LeaseRecord | undefined {
  try {
    const record = JSON.parse(text ?? '') as LeaseRecord;
    return typeof record.id === 'string' && typeof record.renewedAt === 'number' ? record : undefined;
  } catch {
    return undefined;
  }
}
