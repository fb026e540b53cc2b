/*
 * Walks the case folders under a root and yields the record of each after comparing its ids,
 * hashes and references with each other and with the originals on disk. The documents are checked
 * first, because that step collects the passage ids against which files, facts and results are
 * then tested. The first fault throws and ends the walk, though cases yielded before it have
 * already reached the consumer.
 */
import { existsSync } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Matter } from '../../../common/case.ts';
import { actualHash } from '../../../base/workspace-paths.ts';
import { citedIds } from '../../../common/links.ts';

/** Reads the cases that lie in files of their own, and refuses any that doesn't hold together. */

const caseFolder = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
/**
 * The id becomes part of a file name below, so dots and slashes are left out.
 */
const documentId = /^[a-zA-Z0-9-]{1,100}$/;

async function caseFolders(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true });
  // A symbolic link to a folder isn't a directory for readdir's entries, so it is passed over.
  return entries.filter((entry) => entry.isDirectory() && caseFolder.test(entry.name)).map(({ name }) => name);
}

/** Whether any case has a record in a file of its own. */
export async function hasLegacyCases(root: string): Promise<boolean> {
  // Presence is enough here, whereas legacyCases throws on a case folder that has no matter.json.
  return (await caseFolders(root)).some((folder) => existsSync(join(root, folder, 'matter.json')));
}

/** One case after the other: all of them together can be more than the memory holds. */
export async function* legacyCases(root: string): AsyncGenerator<Matter> {
  for (const folder of await caseFolders(root)) {
    const matter = await readCase(join(root, folder), folder);
    const refuse = (isWrong: boolean, reason: string) => {
      if (isWrong) throw new Error(`案件 ${matter.name} ${reason}`);
    };
    const anchors = await checkDocuments(join(root, folder), matter, refuse);
    checkFiles(matter, anchors, refuse);
    const isUnknown = (source: string) => !anchors.has(source);
    refuse(
      matter.facts.some(({ sources }) => !Array.isArray(sources) || sources.some(isUnknown)),
      '的事实来源引用缺失。',
    );
    // Collected from the whole list first, so a parent may stand after its child.
    const results = new Set(matter.artifacts.map(({ id }) => id));
    for (const { parentId, body } of matter.artifacts) {
      refuse(parentId !== undefined && !results.has(parentId), '的文书父版本缺失。');
      refuse(citedIds(body ?? '').some(isUnknown), '的文书来源引用缺失。');
    }
    yield matter;
  }
}

type Refuse = (isWrong: boolean, reason: string) => void;

async function readCase(path: string, folder: string): Promise<Matter> {
  let matter: Matter;
  try {
    matter = JSON.parse(await readFile(join(path, 'matter.json'), 'utf8')) as Matter;
  } catch (error) {
    throw new Error(`案件 ${folder} 的原始记录不可完整读取，迁移未发布。`, { cause: error });
  }
  const lists: unknown[] = [matter?.documents, matter?.facts, matter?.artifacts, matter?.runs];
  // A file that holds just null fails at the first comparison, before matter.id is read. The files
  // list isn't required; checkFiles takes a missing one as empty.
  if (matter?.schemaVersion !== 1 || matter.id !== folder || !lists.every(Array.isArray)) {
    throw new Error(`案件 ${folder} 的记录结构不完整，迁移未发布。`);
  }
  return matter;
}

/** Answers the identifiers of all passages. */
async function checkDocuments(path: string, matter: Matter, refuse: Refuse): Promise<ReadonlySet<string>> {
  // Both sets span the whole case, so a passage id that occurs in two documents is refused.
  const anchors = new Set<string>();
  const documents = new Set<string>();
  const originals = join(path, 'originals');
  const missing = '的原件缺失或哈希不一致，迁移未发布。';
  for (const document of matter.documents) {
    const { id, format, hash } = document;
    const isSound = documentId.test(id) && !documents.has(id) && Array.isArray(document.anchors);
    refuse(!isSound, '含无效或重复的材料标识。');
    documents.add(id);
    const folder = await lstat(originals).catch(() => undefined);
    // This has to come before the lstat of the original, which would follow a link in the parent
    // folder and refuse only one at the file itself.
    refuse(folder?.isSymbolicLink() === true, '的原件目录包含外部链接，迁移未发布。');
    // Id a1 with format ".docx" gives a1.docx; separators and dots in the format drop out.
    const original = join(originals, `${id}.${format.replace(/[^a-z0-9]/g, '')}`);
    const file = folder && (await lstat(original).catch(() => undefined));
    // The hash is taken only once the path is known to be a regular file. A missing originals
    // folder ends here too, as file is then undefined.
    refuse(!file?.isFile() || (await actualHash(original)) !== hash, missing);
    for (const anchor of document.anchors) {
      refuse(!anchor.id || anchors.has(anchor.id) || anchor.documentId !== id, '的来源引用标识不一致。');
      anchors.add(anchor.id);
    }
  }
  return anchors;
}

function checkFiles(matter: Matter, anchors: ReadonlySet<string>, refuse: Refuse): void {
  const documents = new Map(matter.documents.map((document) => [document.id, document]));
  const results = new Set(matter.artifacts.map(({ id }) => id));
  const files = new Set<string>();
  for (const file of matter.files ?? []) {
    // An empty version list has no current version, so such a file is refused.
    const hasCurrent = Array.isArray(file.versions) && file.versions.some(({ id }) => id === file.currentVersionId);
    refuse(!file.id || files.has(file.id) || !hasCurrent, '的文件版本索引不一致。');
    files.add(file.id);
    const versions = new Set<string>();
    for (const { id, documentId, hash, artifactId, sources } of file.versions) {
      // A version and its document share one id and one hash; a version without a document fails,
      // since the lookup gives undefined.
      const isKnown = !versions.has(id) && documentId === id && documents.get(id)?.hash === hash;
      refuse(!isKnown || (artifactId !== undefined && !results.has(artifactId)), '的文件版本或文书引用不一致。');
      refuse(
        (sources ?? []).some((source) => !anchors.has(source)),
        '的文件来源引用缺失。',
      );
      versions.add(id);
    }
  }
}
