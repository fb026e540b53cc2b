import { currentVersion, type FactRecord, type Matter } from '../../../../common/case.ts';
import { isOutdated } from '../../../../common/paper-sources.ts';
import { rowOf, rowText } from '../../../../common/table-rows.ts';
import { turnTaker } from '../../../../base/turn-taker.ts';
import { nameInCase } from '../../../../common/name-in-case.ts';
import { searchForm } from '../../../../common/search-text.ts';
import { caseFiles } from '../../files/case-files.ts';
import { findPassage, passageMeantBy } from '../../../../common/find-passage.ts';
import { replacementOf } from './replaced-papers.ts';
import { type CurrentDocument, currentDocuments } from '../current-documents.ts';
import type { CaseTool, CaseToolCall } from './case-tool.ts';
import { paperLines, type PassageLine, redlineOf, searchableTexts } from './passage-lines.ts';
import { readWhole } from './read-whole.ts';
import { waitingBeside } from './waiting-beside.ts';
import { type CaseToolResult, jsonResult, textResult } from './tool-context.ts';

/** The tools that read a case and change nothing. */

const pageLength = 30;
const filesPerPage = 100;
const windowLength = 12_000;
/** Enough to see whether a passage is the right one. */
const excerptLength = 1500;

/** A word, or several in quotation marks, as other search engines have them. */
const termIn = /["“]([^"“”]+)["”]|\S+/g;

interface Offset {
  offset?: number;
}

const offset = { type: 'integer', minimum: 0 };

export const searchTool: CaseTool<Offset & { query: string; scope?: 'materials' | 'facts' }> = {
  name: 'case_search',
  label: '查找案件材料',
  description: [
    '逐段查找当前案件的材料，返回每段的来源标识 id、文件名 name、位置 label 和用途 category。表格的一行作为一段，各格以 | 隔开。',
    'query 用材料所用的语言写几个短词，以空格隔开，每个词都须在同一段（或其文件名）中出现：“逾期付款违约金”往往查不到，应写“逾期 违约金”。PDF 的一页是一段，常见的英文词请加引号连成短语，如 "pay less notice"。',
    '没有查到时换说法再查，如“解除”“终止”“退租”，查过几种说法才能说材料里没有。要读完一份文件，用 read_case_file 的 whole，不要逐词去查。',
    '每页 30 段，total 是总数，用 offset 翻页；只因文件名相符的段落排在后面。每段最多给 1500 个字符；带 totalCharacters 的，引用前先用 read_source 读完整段。redline 是 text 中尚未接受的修订，不能当作已经约定。',
    '只查各文件的当前版本；内容完全相同的文件只查一份，其余名称在 copies 中，不能当作两份证据。needs-ocr（待识别）和 failed（读取失败）的材料查不到，可能与问题有关时须告诉律师。',
    'category 为 document 或 workpaper 的是本案写成的文书和工作底稿，排在最后，查到多少次也不能证明任何事实；要沿着其中的引用回到材料原文。',
    'scope 为 facts 时查找已记录的案件事实，包括律师更正过的。',
  ].join('\n'),
  promptGuidelines: [
    '案件材料用 case_search、read_source、read_case_file 阅读：只有它们返回来源标识。read 和 grep 读到的文字没有来源标识，不能引用。',
    '每句关于案件事实的话后面紧跟所依据的来源标识，写作 [[来源标识]]，聊天回复和文书都一样；有几处依据就写几个。界面把它显示为编号，点开就是那一段原文，因此不必再写文件名和页码。来源标识只能照抄工具返回的，不得自编。供律师复制后发给别人的文字（微信、短信、邮件）中不写，依据列在它后面。',
  ],
  parameters: {
    type: 'object',
    properties: {
      query: { type: 'string', description: '几个短词，以空格隔开；留空则列出全部。' },
      scope: { type: 'string', enum: ['materials', 'facts'], description: '默认为 materials（材料）。' },
      offset,
    },
    required: ['query'],
  },
  async run({ context, caseId, input: { query, scope, offset = 0 } }) {
    const matter = await context.store.get(caseId);
    const terms = Array.from(query.matchAll(termIn), ([word, phrase]) => searchForm(phrase ?? word)).filter(Boolean);
    const isMatch = (text: string) => terms.every((term) => text.includes(term));
    if (scope === 'facts') {
      const facts = matter.facts.filter(({ text, archived }) => !archived && isMatch(searchForm(text)));
      const page = facts.slice(offset, offset + pageLength);
      return jsonResult({ total: facts.length, facts: page.map((fact) => describeFact(matter, fact)) });
    }
    const takeTurns = turnTaker();
    const found: Found[] = [];
    for (const paper of currentDocuments(matter)) {
      if (paper.document.status !== 'ready') continue;
      const name = paper.file ? nameInCase(matter.files ?? [], paper.file) : paper.name;
      // The first search of a large case takes a while, since it prepares every passage.
      await takeTurns();
      const lines = paperLines(paper.document.anchors, paper.file);
      const isOwn = paper.category === 'document' || paper.category === 'workpaper';
      const names = [name, ...paper.copies].join(' ');
      const isNamed = terms.length > 0 && isMatch(searchForm(names));
      for (const [index, text] of searchableTexts(lines, names).entries()) {
        if (!isMatch(text)) continue;
        const line = lines[index]!;
        const saysNothing = isNamed && !isMatch(searchForm(line.text + (line.redline ?? '')));
        found.push({ paper, name, line, rank: (isOwn ? 2 : 0) + (saysNothing ? 1 : 0) });
      }
    }
    const total = found.length;
    const matches = found
      .toSorted((one, other) => one.rank - other.rank)
      .slice(offset, offset + pageLength)
      .map(({ paper: { category, copies }, name, line: { anchor, text, redline } }) => ({
        id: anchor.id,
        text: excerptOf(text, terms),
        ...(text.length > excerptLength && { totalCharacters: text.length }),
        redline,
        label: anchor.label,
        name,
        category,
        ...(copies.length > 0 && { copies }),
      }));
    return jsonResult({ total, matches });
  },
};

interface Found {
  paper: CurrentDocument;
  name: string;
  line: PassageLine;
  /** Materials come first, and last of each what only its file's name says: a contract has hundreds of such passages. */
  rank: number;
}

/** A page of a PDF is one passage, and what was looked for may stand at its end. */
function excerptOf(text: string, terms: readonly string[]): string {
  if (text.length <= excerptLength) return text;
  const ends = terms.map((term) => endOf(term, text)).filter((end) => end <= text.length);
  const last = Math.max(0, ...ends);
  if (last <= excerptLength) return text.slice(0, excerptLength);
  const start = Math.min(last - excerptLength / 2, text.length - excerptLength);
  return `…${text.slice(start, start + excerptLength)}`;
}

/** Where a text first holds this, which is compared in another form; behind its end when it doesn't. */
function endOf(term: string, text: string): number {
  let [from, to] = [0, text.length + 1];
  while (from < to) {
    const middle = Math.floor((from + to) / 2);
    if (middle > text.length || searchForm(text.slice(0, middle)).includes(term)) to = middle;
    else from = middle + 1;
  }
  return from;
}

/** What the lawyer has confirmed has to be kept to, but for what its paper says otherwise since. */
export function describeFact(matter: Matter, fact: FactRecord): FactRecord & { outdated?: true } {
  return isOutdated(matter, fact) ? { ...fact, outdated: true } : fact;
}

export const readSourceTool: CaseTool<Offset & { sourceId: string }> = {
  name: 'read_source',
  label: '核对原文',
  description:
    '读取一个来源标识所指的整段原文，任何版本的都可以。每次最多 12000 个字符；totalCharacters 更大时用 offset 接着读完。有 replacedBy 的，所在文件已有新版本：其中 id 是新版本里文字相同的一段，没有 id 就说明这段文字已被改动或删去。',
  parameters: {
    type: 'object',
    properties: {
      sourceId: { type: 'string', description: '案件工具返回的来源标识，照抄，不带方括号。' },
      offset,
    },
    required: ['sourceId'],
  },
  async run({ context, caseId, input: { sourceId, offset } }) {
    const matter = await context.store.get(caseId);
    const passage = findPassage(matter, passageMeantBy(matter, sourceId));
    if (!passage) throw new Error('来源不属于当前案件');
    const { document, anchor, name } = passage;
    const { id, label, ordinal } = anchor;
    // Not its number, which lies too near to the numbers of clauses.
    const row = rowOf(document.anchors, ordinal - 1);
    const shown = { id, label, text: rowText(row), redline: redlineOf(row) };
    return jsonResult({
      ...withWindow(shown, 'text', offset),
      name,
      replacedBy: replacementOf(matter, passage),
    });
  },
};

export const readArtifactTool: CaseTool<Offset & { artifactId: string }> = {
  name: 'read_artifact',
  label: '读取已有成果',
  description:
    '分页读取一份已保存的成果，连同其中的来源标识。续写或修改前先读完最新一版，保留律师改过的文字和原有的章节结构。律师在 Word 中改过的文件，以 read_case_file 读到的当前版本为准。每次最多 12000 个字符，用 offset 接着读。',
  parameters: {
    type: 'object',
    properties: { artifactId: { type: 'string', description: '案件信息 artifacts 中的 id。' }, offset },
    required: ['artifactId'],
  },
  async run({ context, caseId, input: { artifactId, offset } }) {
    const { artifacts, files = [] } = await context.store.get(caseId);
    const artifact = artifacts.find(({ id }) => id === artifactId);
    if (!artifact) throw new Error('成果不属于当前案件');
    const file = files.find(({ id }) => id === artifact.fileId);
    const isEdited = file && currentVersion(file)?.artifactId !== artifact.id;
    return jsonResult({ ...(isEdited && { notice: editedSince }), ...withWindow(artifact, 'body', offset) });
  },
};

/** Written anew from the older text, the document would lose what was corrected in it. */
const editedSince =
  '文件此后已有改动，下面是旧文。请用 read_case_file 读 fileId 的当前版本，在那一版上用 edit_case_file 逐处修改；要整篇重写，须把其中的改动都写进去。';

/** The record with one window of its long text, and how long the whole is. */
function withWindow<Field extends string>(record: Readonly<Record<Field, string>>, field: Field, offset = 0): object {
  const text = record[field];
  return { ...record, [field]: text.slice(offset, offset + windowLength), totalCharacters: text.length };
}

type FileToRead = Offset & { fileId?: string; versionId?: string; whole?: boolean; since?: string };

export const readCaseFileTool: CaseTool<FileToRead> = {
  name: 'read_case_file',
  label: '读取案件文件',
  description: [
    '不给 fileId：列出案件文件夹里的文件，每页 100 个，total 是总数，用 offset 翻页。案件信息 documents 中已有各文件的 fileId，不必先列。',
    '给出 fileId 和 whole：true：一次读完一份文件，每次约 40000 个字符，通常一次就够。text 中每行一段，行首〔〕中是位置或自动编号，行末的 [[来源标识]] 就是引用这一段时照抄的；表格一行作为一段，各格以 | 隔开。有 next 时还没有读完，把它填作 offset 接着读：附表和补充条款往往在最后，会改变前面的期限和金额。',
    '只给 fileId：每页 30 段，带 totalCharacters 的段落只给了开头，用 read_source 读完。不给 versionId 则读当前版本。',
    'changes 是此版与 since 那一版的差别，没有标成修订的也在内；不给 since，文书与你写的最后一版比较，材料与前一版比较，by 说明是谁改的。比较两份草稿用 since，不要只凭通读。earlierVersions 是已被替换的版本，outdated 是文书中依据已有新版本的语句：用 read_source 看新版本怎么写，再决定是否要改。修改文件前必须先读过要修改的那个版本。',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: {
      fileId: { type: 'string' },
      versionId: { type: 'string' },
      whole: { type: 'boolean' },
      since: { type: 'string', description: '与 whole 同用：要比较的另一版或另一份文件的标识。' },
      offset,
    },
  },
  run: (call) => (call.input.fileId ? readFile(call, call.input.fileId) : listFiles(call)),
};

async function listFiles({
  context,
  caseId,
  input: { offset = 0 },
}: CaseToolCall<FileToRead>): Promise<CaseToolResult> {
  const { matter, notice } = await caseFiles(context.store, context.publish).syncAnyway(caseId);
  const { files = [] } = matter;
  // A file keeps each version it ever had. What the list is read for is the newest, or a large case would fill the
  // model's memory with it.
  const listed = files.slice(offset, offset + filesPerPage).map(({ observed: _observed, versions, ...file }) => ({
    ...file,
    versions: versions
      .filter(({ id, conflict }) => conflict || id === file.currentVersionId)
      .map(({ id, createdAt, origin, conflict, reviewedAt }) => ({ id, createdAt, origin, conflict, reviewedAt })),
  }));
  return jsonResult({ total: files.length, files: listed, notice: notice?.message });
}

async function readFile(
  { context, caseId, input: { versionId, offset = 0, whole, since } }: CaseToolCall<FileToRead>,
  fileId: string,
): Promise<CaseToolResult> {
  const files = caseFiles(context.store, context.publish);
  // Models fill in blanks for what they leave out.
  const ref = { fileId, ...(versionId && { versionId }) };
  const located = await files.locate(caseId, ref);
  // With every passage on its own line: quotation marks within a passage are escaped, so this stays JSON.
  if (whole) return textResult(JSON.stringify(await readWhole(located, offset, since)).replaceAll(']]","', ']]",\n"'));
  const { file, version, document } = located;
  const { status, error } = document;
  // A text without line ends is one passage, however long: the rest of it is for read_source.
  const anchors = document.anchors
    .slice(offset, offset + pageLength)
    .map((anchor) => (anchor.text.length > windowLength ? withWindow(anchor, 'text') : anchor));
  const waiting = offset === 0 ? waitingBeside(located.matter, file) : undefined;
  return jsonResult({ file, version, status, error, waiting, anchors });
}
