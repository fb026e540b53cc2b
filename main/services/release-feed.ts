/*
 * Parses and ranks versions, checks release manifests and fetches files from a list of origins. A
 * manifest comes as a response from fetchFromOrigins, is read by readManifest up to a fixed size,
 * and becomes a ReleaseManifest only after parseRelease has checked each field against the
 * platform, architecture and channel asked for. The functions share no state. A file that no
 * origin has gives undefined, while broken data and origins that can't be reached give errors.
 */
import type { ReleaseManifest } from '../../common/services.ts';

/** Versions and manifests of releases, as their feed tells them. */

const LONGEST_VERSION = 80;
const LONGEST_NOTES = 16_000;
/**
 * 5 GiB, that is 5,368,709,120 bytes; an installer has to be smaller than this.
 */
const LARGEST_INSTALLER = 5 * 1024 ** 3;
const LARGEST_MANIFEST = 65_536;
const UNCACHED = { 'cache-control': 'no-cache' };

interface Version {
  numbers: readonly [number, number, number];
  prerelease: readonly string[];
}

const identifiers = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*';
/**
 * A lone 0 is allowed but no leading zero: "1.02.0" is not a version.
 */
const number = '(0|[1-9]\\d*)';
/**
 * Groups 1 to 3 are the numbers and group 4 the prerelease. What stands behind a plus sign must be
 * well formed but is not captured, so it has no influence on the rank.
 */
const grammar = new RegExp(`^${number}\\.${number}\\.${number}(?:-(${identifiers}))?(?:\\+${identifiers})?$`);
const isNumeric = (identifier: string) => /^\d+$/.test(identifier);

/** A version after the rules of Semantic Versioning 2.0.0, or nothing. */
export function parseVersion(text: string): Version | undefined {
  // The length is checked first, so that the expression never runs over a text of any size.
  const found = text.length <= LONGEST_VERSION ? grammar.exec(text) : null;
  if (!found) return undefined;
  const numbers = [Number(found[1]), Number(found[2]), Number(found[3])] as const;
  const prerelease = found[4]?.split('.') ?? [];
  // Numbers beyond the safe integers would compare wrongly and are refused. "1.0.0-01" fails for
  // its leading zero, while "1.0.0-0" and "1.0.0-0a" pass.
  const isSound = numbers.every(Number.isSafeInteger) && !prerelease.some((one) => isNumeric(one) && /^0./.test(one));
  return isSound ? { numbers, prerelease } : undefined;
}

/** What isn't a version ranks equal to everything: nothing is offered because of it. */
export function compareSemver(one: string, other: string): number {
  const [a, b] = [parseVersion(one), parseVersion(other)];
  if (!a || !b) return 0;
  for (const [index, value] of a.numbers.entries()) {
    // The first number that differs decides: 1.10.0 ranks above 1.9.5, as 10 is compared with 9 as
    // a number.
    const difference = Math.sign(value - b.numbers[index]!);
    if (difference) return difference;
  }
  // At least one has no prerelease, and that one ranks higher: for 1.0.0 against 1.0.0-rc.1 the
  // lengths are 0 and 2, which gives 1. Two plain releases give 0.
  if (a.prerelease.length === 0 || b.prerelease.length === 0)
    return Math.sign(b.prerelease.length - a.prerelease.length);
  for (const [index, identifier] of a.prerelease.entries()) {
    const against = b.prerelease[index];
    // All identifiers so far were equal and the longer list wins: alpha.1 ranks above alpha.
    if (against === undefined) return 1;
    const difference = compareIdentifiers(identifier, against);
    if (difference) return difference;
  }
  return a.prerelease.length < b.prerelease.length ? -1 : 0;
}

function compareIdentifiers(one: string, other: string): number {
  if (one === other) return 0;
  // Identifiers may have more digits than a number holds exactly, hence BigInt.
  if (isNumeric(one) && isNumeric(other)) return BigInt(one) < BigInt(other) ? -1 : 1;
  // A numeric identifier ranks below one with letters, so beta.2 comes before beta.x.
  if (isNumeric(one) !== isNumeric(other)) return isNumeric(one) ? -1 : 1;
  return one < other ? -1 : 1;
}

/** The manifest with its own fields alone; fails at the first rule that it breaks. */
export function parseRelease(value: unknown, platform: string, arch: string, channel: string): ReleaseManifest {
  // Object turns null and undefined into an empty object, so they fail the check below instead of
  // throwing a TypeError here.
  const given = Object(value) as Record<keyof ReleaseManifest, unknown>;
  const { schemaVersion, version, file, bytes, sha256, notes, publishedAt } = given;
  const parsed = typeof version === 'string' ? parseVersion(version) : undefined;
  // The file name is derived from the version and architecture, so a manifest can't name any other
  // file or a path.
  const name = `corvelane-${String(version)}-${arch}`;
  const isSound =
    schemaVersion === 1 &&
    parsed !== undefined &&
    (channel !== 'stable' || parsed.prerelease.length === 0) &&
    given.platform === platform &&
    ['win32', 'darwin'].includes(platform) &&
    given.arch === arch &&
    ['x64', 'arm64'].includes(arch) &&
    given.channel === channel &&
    file === (platform === 'win32' ? `${name}-setup.exe` : `${name}.dmg`) &&
    Number.isSafeInteger(bytes) &&
    (bytes as number) > 0 &&
    (bytes as number) < LARGEST_INSTALLER &&
    typeof sha256 === 'string' &&
    /^[0-9a-f]{64}$/.test(sha256) &&
    typeof notes === 'string' &&
    notes.length <= LONGEST_NOTES &&
    typeof publishedAt === 'string' &&
    !Number.isNaN(Date.parse(publishedAt));
  if (!isSound) throw new Error('Invalid release manifest');
  // Built anew from the known fields, which leaves behind whatever else the manifest contained.
  const fields = { schemaVersion, version, platform, arch, channel, file, bytes, sha256, notes, publishedAt };
  return fields as ReleaseManifest;
}

/** The first of the origins that has the file; nothing when all say that there is none. */
export async function fetchFromOrigins(
  { origins, fetch }: { origins: readonly string[]; fetch: typeof globalThis.fetch },
  path: string,
  signal: AbortSignal,
): Promise<Response | undefined> {
  let isUnavailable = false;
  for (const origin of origins) {
    let response: Response;
    try {
      response = await fetch(`${origin}/${path}`, {
        signal,
        headers: UNCACHED,
        credentials: 'omit',
        redirect: 'error',
      });
    } catch (error) {
      // After an abort the other origins are not tried, and the caller gets the abort itself
      // instead of the general error.
      if (signal.aborted) throw error;
      isUnavailable = true;
      continue;
    }
    if (response.ok) return response;
    // A 404 is a clear answer that the file isn't there; any other failing status leaves that
    // open.
    if (response.status !== 404) isUnavailable = true;
    // The body won't be read, so it is cancelled to release the connection before the next origin
    // is tried.
    await response.body?.cancel().catch(() => undefined);
  }
  // With 404 from one origin and 500 from another, nobody knows whether the file exists, so this
  // fails. Undefined needs a 404 from all of them.
  if (isUnavailable) throw new Error('Update source unavailable');
  return undefined;
}

export async function readManifest(response: Response): Promise<unknown> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of responseChunks(response.body)) {
    length += chunk.length;
    // Counted while reading, before the chunk is kept: 65,536 bytes still pass, and one more ends
    // the reading.
    if (length > LARGEST_MANIFEST) throw new Error('Oversized manifest');
    chunks.push(chunk);
  }
  // Decoded only when joined, since a character of several bytes may be split between two chunks.
  return JSON.parse(Buffer.concat(chunks).toString('utf8')) as unknown;
}

/** The connection is let go however the reading ends. */
export async function* responseChunks(body: Response['body']): AsyncGenerator<Uint8Array> {
  if (!body) throw new Error('Empty response');
  const reader = body.getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      yield value;
    }
  } finally {
    // Also runs when the consumer leaves its loop early, as readManifest does with an oversized
    // manifest. The cancelling has to come before the lock is released, because the reader can't
    // do it afterwards.
    await reader.cancel().catch(() => undefined);
    reader.releaseLock();
  }
}
