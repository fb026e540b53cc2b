import type { CaseFile, DocumentRecord, FileVersion, Matter } from '../../../../common/case.ts';
import { replacedSources } from '../../../../common/paper-sources.ts';
import { changesSince } from './changes-since.ts';
import { waitingBeside } from './waiting-beside.ts';
import { paperLines, placeOf, withRedline } from './passage-lines.ts';

/** About as much as a model reads at once without forgetting the question. */
const partLength = 40_000;
const longestLine = 12_000;
const mostVersions = 10;

/** The message beside it speaks to the lawyer who sees the button. */
const recognition =
  '用命令把各页转成 PNG（放在临时文件夹），用 read 看。看不了或要引用原文的，请律师在窗口中打开此文件，按“重试”（Retry），识别后再读。';

/** It takes moments: the agent may ask as soon as a paper is saved. */
const stillReading = '此版正在读取，尚无文字：过几秒再读一次，不要当作空文件。';

const lookAtPictures =
  '文中还有这么多张图片或图示，其中的文字不在 text 里：可能与问题有关时，用命令从文件的 word/media（图示在 word/diagrams，图表的数字在 word/charts）中取到临时文件夹，再用 read 逐张查看。';

const lookAtAttached =
  '末尾的〔附件〕是嵌在此文件里的其他文件，只读到了名称：可能与问题有关时，请律师把它另存到案件文件夹。';

interface Paper {
  matter: Matter;
  file: CaseFile;
  version: FileVersion;
  document: DocumentRecord;
}

/**
 * A document in one piece, from behind the passage with this number. A passage's id stands at the end of its line, as it is
 * written when it is cited: before the line it would lie beside the document's own numbers, and be taken for one of them.
 * Each line is a text of its own: run together, an id lies between two passages, and is taken for the next one's.
 */
export async function readWhole(paper: Paper, offset: number, since?: string): Promise<object> {
  const { matter, file, version, document } = paper;
  const isOwn = file.role !== 'material';
  const lines = paperLines(document.anchors, file, version);
  const parts: string[] = [];
  let length = 0;
  let last = offset;
  for (const { anchor, last: end, text, redline } of lines) {
    if (end <= offset) continue;
    const shown = text.length > longestLine ? `${text.slice(0, longestLine)}…（用 read_source 读完）` : text;
    const whole = withRedline(shown, redline);
    if (parts.length > 0 && length + whole.length > partLength) break;
    parts.push(`${placeOf(anchor)}${whole} [[${anchor.id}]]`);
    length += whole.length;
    last = end;
  }
  const isCut = lines.length > 0 && last < lines.at(-1)!.last;
  const earlier = file.versions.filter(({ id, conflict }) => id !== version.id && !conflict);
  return {
    fileId: file.id,
    versionId: version.id,
    name: file.name,
    status: document.status,
    error: document.status === 'failed' ? document.error : undefined,
    pictures: document.pictures,
    advice: adviceOn(document),
    waiting: offset === 0 ? waitingBeside(matter, file) : undefined,
    text: parts,
    next: isCut ? last : undefined,
    changes: offset === 0 ? changesSince(matter, paper, since) : undefined,
    outdated: isOwn && offset === 0 ? await outdatedSentences(paper) : undefined,
    earlierVersions:
      earlier.length > 0
        ? earlier.slice(-mostVersions).map(({ id, createdAt, origin }) => ({ versionId: id, createdAt, origin }))
        : undefined,
  };
}

function adviceOn({ status, pictures, anchors }: DocumentRecord): string | undefined {
  if (status === 'needs-ocr') return recognition;
  if (status === 'processing') return stillReading;
  const hasAttached = anchors.some(({ label }) => label.startsWith('附件 '));
  return [pictures && lookAtPictures, hasAttached && lookAtAttached].filter(Boolean).join('\n') || undefined;
}

/** The sentences that rest on passages whose papers say something else by now. */
async function outdatedSentences({ matter, file, version }: Paper): Promise<object[] | undefined> {
  const replaced = replacedSources(matter, file, version);
  if (replaced.size === 0) return undefined;
  const { sentencesOf } = await import('../../../../common/paper-sentences.ts');
  return sentencesOf(matter, file, version)
    .map(({ text, sources }) => ({ text, sources: sources.filter((id) => replaced.has(id)) }))
    .filter(({ sources }) => sources.length > 0);
}
