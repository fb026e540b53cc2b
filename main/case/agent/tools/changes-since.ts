import { diffArrays } from 'diff';
import type { Anchor, CaseFile, FileVersion, Matter } from '../../../../common/case.ts';
import { cite } from '../../../../common/links.ts';
import { paperLines, placeOf, withRedline } from './passage-lines.ts';

/** In characters, for all changes together. */
const room = 12_000;
const longestText = 2000;
/** What stays of the words before and behind those that have changed. */
const around = 60;
/** Two quite different texts may take seconds. */
const timeout = 300;

interface Place {
  file: CaseFile;
  version: FileVersion;
}

/**
 * What a version says otherwise than the named one, or else than the one that the agent knows: its own last one, and of a
 * material the one before. Nobody finds that by reading two long contracts, and one word of a long clause may turn it round.
 */
export function changesSince(matter: Matter, place: Place, named?: string): object | undefined {
  const known = named ? placeNamed(matter, named) : knownBefore(place);
  if (!known) return undefined;
  const [before, after] = [linesIn(matter, known), linesIn(matter, place)];
  if (before.length === 0 || after.length === 0) return undefined;
  const all = changesBetween(before, after);
  let length = 0;
  const places = all?.filter(({ removed, added }) => {
    const size = removed.length + added.length;
    if (length + size > room) return false;
    length += size;
    return true;
  });
  const left =
    all && all.length > places!.length
      ? `另有 ${all.length - places!.length} 处，请读 since 那一版来对照。`
      : undefined;
  return {
    since: known.version.id,
    by: named || isNewPaper(matter, place) ? undefined : authorOf(known.version, place),
    places,
    more: all ? left : '两版差别太大，请分别读完。',
  };
}

/** By the id of a version or of a file, which agents mix up. */
function placeNamed({ files = [] }: Matter, named: string): Place {
  for (const file of files) {
    const version = file.versions.find(({ id }) => id === (file.id === named ? file.currentVersionId : named));
    if (version) return { file, version };
  }
  throw new Error('since 不是本案文件的版本，请照抄 read_case_file 返回的 versionId');
}

function knownBefore({ file, version }: Place): Place | undefined {
  if (version.origin === 'agent') return undefined;
  const known = file.versions
    .slice(0, file.versions.indexOf(version))
    .findLast(({ conflict, origin }) => !conflict && (file.role === 'material' || origin === 'agent'));
  return known && { file, version: known };
}

/** Nobody corrects a PDF: whoever wrote it has sent another one. */
const isNewPaper = ({ documents }: Matter, { version }: Place) =>
  documents.find(({ id }) => id === version.documentId)?.format === 'pdf';

const authorOf = (known: FileVersion, { file: { versions }, version }: Place) =>
  versions.slice(versions.indexOf(known) + 1, versions.indexOf(version) + 1).some(({ origin }) => origin === 'external')
    ? somebody
    : '律师';

/** The lawyer works in an office program, and a contract comes back from the other side under the name that it was sent with. */
const somebody =
  '存入文件夹的人：多半是律师在 Word 中所改，应当保留；也可能是对方发回的稿子，对客户不利的先问律师，不能当作已经同意。';

interface Line {
  text: string;
  anchor: Anchor;
}

interface Change {
  removed: string;
  added: string;
}

/** A passage of a PDF is a whole page. */
function linesIn({ documents }: Matter, { file, version }: Place): Line[] {
  const anchors = documents.find(({ id }) => id === version.documentId)?.anchors ?? [];
  return paperLines(anchors, file, version).flatMap(({ anchor, text, redline }) =>
    withRedline(text, redline)
      .split('\n')
      .map((line) => ({ text: line, anchor })),
  );
}

function changesBetween(before: readonly Line[], after: readonly Line[]): Change[] | undefined {
  const parts = diffArrays([...before], [...after], { timeout, comparator: (one, other) => one.text === other.text });
  return parts?.flatMap(({ value, added, removed }, index) => {
    const next = parts[index + 1];
    if (removed) return changesOf(value, next?.added ? next.value : []);
    return added && !parts[index - 1]?.removed ? changesOf([], value) : [];
  });
}

function changesOf(removed: readonly Line[], added: readonly Line[]): Change[] {
  if (removed.length !== added.length) return [{ removed: written(removed), added: written(added) }];
  return removed.map((line, index) => {
    const [one, other] = differing(line.text, added[index]!.text);
    return { removed: written([{ ...line, text: one }]), added: written([{ ...added[index]!, text: other }]) };
  });
}

function written(lines: readonly Line[]): string {
  const shown = (text: string) =>
    text.length > longestText ? `${text.slice(0, longestText)}…（用 read_source 读完）` : text;
  return lines.map(({ text, anchor }) => `${placeOf(anchor)}${shown(text)} ${cite(anchor.id)}`).join('\n');
}

/** Both without the words that they have in common, except for the nearest ones and the clause's number. */
function differing(one: string, other: string): [string, string] {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && one[start] === other[start]) start++;
  let end = 0;
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end++;
  const [from, behind] = [start, end].map((length) => (length > 2 * around ? length - around : 0)) as [number, number];
  const cut = (text: string) =>
    (from > 0 ? `${text.slice(0, 10)}…` : '') + text.slice(from, text.length - behind) + (behind > 0 ? '…' : '');
  return [cut(one), cut(other)];
}
