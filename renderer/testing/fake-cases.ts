/*
 * Builds cases out of sample papers and answers the requests that read or change them. A case
 * comes into being the first time its project or its id is asked for, and from then on the map in
 * createFakeCases holds its newest form. Reads go through get; writes go through change, which
 * puts a new object in the map and pushes it as onChanged. Ids of versions and passages follow
 * from the places of the papers and their texts, so samplePassage can name a passage before a case
 * has been built.
 */
import type { CaseFile, DocumentRecord, FileVersion, Matter, WorkpaperRecord } from '../../common/case.ts';
import type { CaseRequests } from '../../common/requests/case.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import type { WorkspaceDirectoryEntry } from '../../common/workspace-files.ts';
import type { PushEvent } from './fake-state.ts';
import { chinesePapers, englishPapers, paperBytes, type SamplePaper } from './sample-papers.ts';

const papersOf: Readonly<Record<string, readonly SamplePaper[]>> = { harbour: englishPapers, jiangbei: chinesePapers };

/** The id of one version of a sample paper: both counted from 0. */
const versionId = (paper: number, version: number) =>
  `${String(paper).padStart(8, '0')}-0000-4000-8000-${String(version).padStart(12, '0')}`;

/** The passage that begins so, in the newest version that holds it: what sample answers cite. */
export function samplePassage(workspaceId: string, beginning: string): string {
  for (const [index, paper] of (papersOf[workspaceId] ?? []).entries()) {
    const passage = paper.versions.at(-1)!.findIndex((text) => text.startsWith(beginning));
    // This must match the anchor ids that sampleMatter makes: the version id, then the passage
    // counted from 1. The third passage of the first paper, in the second of its two versions, is
    // 00000000-0000-4000-8000-000000000001-3.
    if (passage >= 0) return `${versionId(index, paper.versions.length - 1)}-${passage + 1}`;
  }
  throw new Error(`No sample paper has a passage that begins with "${beginning}".`);
}

/** The cases of the sample desk, kept in memory and changed as the main process would. */
export function createFakeCases(workspaces: () => readonly WorkspaceRecord[], push: PushEvent) {
  const cases = new Map<string, Matter>();

  const project = (workspaceId: string): Matter => {
    const of = workspaces().find((one) => one.id === workspaceId);
    if (!of) throw new Error('项目不存在');
    // The case has to be stored once built: change works on what the map holds, and a case built
    // anew would lose its edits.
    const held = cases.get(`matter-${of.id}`) ?? sampleMatter(of);
    cases.set(held.id, held);
    return held;
  };
  const get = (id: string): Matter => {
    // The page may not have asked for its case yet.
    const of = workspaces().find((one) => `matter-${one.id}` === id);
    // A case already held is answered even if its workspace has since left the list, where project
    // would throw.
    const held = cases.get(id) ?? (of && project(of.id));
    if (!held) throw new Error('案件不存在');
    return held;
  };
  /** Replaces the case, tells the page, and answers it. */
  const change = (id: string, update: (matter: Matter) => Partial<Matter>): Matter => {
    const held = get(id);
    // Revision and time come last, so an update cannot set them itself: whatever it returns, a
    // case at revision 1 goes to 2.
    const changed = { ...held, ...update(held), revision: held.revision + 1, updatedAt: new Date().toISOString() };
    // Stored before the push, so that a listener that asks for the case at once gets the new one.
    cases.set(id, changed);
    push('onChanged', changed);
    return changed;
  };
  /** Tells the page of every case once more, as after a change of its graph alone. */
  const announce = () => cases.forEach((held) => push('onChanged', held));
  // An unknown file id leaves the files as they were, yet change still raises the revision and
  // tells the page.
  const changeFile = (id: string, fileId: string, update: (file: CaseFile) => Partial<CaseFile>) =>
    change(id, ({ files = [] }) => ({
      files: files.map((file) => (file.id === fileId ? { ...file, ...update(file) } : file)),
    }));
  const find = (id: string, ref: { fileId: string; versionId?: string }) => {
    const matter = get(id);
    const file = matter.files?.find((one) => one.id === ref.fileId);
    // Without a version id, the current version of the file is meant.
    const version = file?.versions.find((one) => one.id === (ref.versionId ?? file.currentVersionId));
    const document = matter.documents.find((one) => one.id === version?.documentId);
    if (!file || !version || !document) throw new Error('文件版本不属于当前案件');
    return { file, version, document };
  };

  const answers = {
    project,
    get,
    syncFiles: get,
    list: () => [],
    importFiles: get,
    previewFile: async (id, ref) => {
      const { file, version, document } = find(id, ref);
      const paper = papersOf[id.replace('matter-', '')]?.find(({ path }) => path === file.relativePath);
      // find returns the version object out of this very list, so indexOf meets it by identity.
      // The place also fits paper.versions, because sampleMatter keeps their order.
      const texts = paper?.versions[file.versions.indexOf(version)] ?? [];
      return { file, version, document, data: paper ? await paperBytes(paper, texts) : '' };
    },
    source: (id, anchorId) => {
      for (const document of get(id).documents) {
        const anchor = document.anchors.find((one) => one.id === anchorId);
        if (anchor) return { document, anchor };
      }
      throw new Error('来源不存在');
    },
    resolveHistoricalReference: () => {
      throw new Error('引用的原始版本在当前账号中不可用，未替换为其他文件或新版本。');
    },
    updateFile: (id, fileId, changes) => changeFile(id, fileId, () => changes),
    // The action 'review' sets reviewedAt and any other sets deliveredAt; a mark set earlier for
    // the other action stays.
    reviewFile: (id, ref, action) =>
      changeFile(id, ref.fileId, (file) => ({
        versions: file.versions.map((version) =>
          version.id === (ref.versionId ?? file.currentVersionId)
            ? { ...version, [action === 'review' ? 'reviewedAt' : 'deliveredAt']: new Date().toISOString() }
            : version,
        ),
      })),
    // Going through project builds the case if need be. matterId is taken out so that it does not
    // become a field of the case.
    updateProject: (workspaceId, { matterId: _case, ...details }) => change(project(workspaceId).id, () => details),
    saveWorkpaper: (id, { id: known, ...input }) =>
      change(id, ({ workpapers = [] }) => {
        // An id that is given but not held finds nothing here: the paper is then added under that
        // id with an empty history. Without an id the count names it, so with two papers held the
        // next is workpaper-3.
        const before = workpapers.find((one) => one.id === known);
        const saved: WorkpaperRecord = {
          ...input,
          id: known ?? `workpaper-${workpapers.length + 1}`,
          history: before ? [...before.history, { ...before, at: new Date().toISOString() }] : [],
        };
        return {
          workpapers: before ? workpapers.map((one) => (one === before ? saved : one)) : [...workpapers, saved],
        };
      }),
    updateFact: (id, factId, text, kind) =>
      change(id, ({ facts }) => ({
        facts: facts.map((fact) =>
          fact.id === factId
            ? {
                ...fact,
                text,
                kind,
                history: [...fact.history, { text: fact.text, kind: fact.kind, changedAt: new Date().toISOString() }],
              }
            : fact,
        ),
      })),
    // Each version gives one entry, the first of a file as created and later ones as modified. The
    // times are ISO strings in UTC, so comparing them as text puts the newest first.
    fileHistory: (id) => ({
      entries: (get(id).files ?? [])
        .flatMap((file) =>
          file.versions.map((version, index) => ({
            id: `entry-${version.id}`,
            fileId: file.id,
            versionId: version.id,
            at: version.createdAt,
            origin: version.origin,
            kind: index === 0 ? ('created' as const) : ('modified' as const),
            name: file.name,
            ...(file.relativePath !== undefined && { path: file.relativePath }),
          })),
        )
        .toSorted((one, other) => other.at.localeCompare(one.at)),
      tasks: [],
    }),
    exportHandoff: () => '/home/ann/案件交接.zip',
    resolveFile: (_id, path) => ({ fileId: path, versionId: '1' }),
    setExecutionPolicy: (id, policy) => change(id, () => ({ executionPolicy: { ...policy, revision: 2 } })),
  } satisfies Partial<{
    [Name in keyof CaseRequests]: (
      ...args: Parameters<CaseRequests[Name]>
    ) => ReturnType<CaseRequests[Name]> | Promise<ReturnType<CaseRequests[Name]>>;
  }>;

  /** The folder of a project as its tree shows it: folders first. */
  const listFolder = (workspaceId: string, folder: string): WorkspaceDirectoryEntry[] => {
    // The slash keeps the folder 'Letters' from also taking in 'Letters old/a.pdf'; the empty
    // prefix of the root fits every path.
    const inside = folder ? `${folder}/` : '';
    const paths = (project(workspaceId).files ?? []).flatMap(({ relativePath }) =>
      relativePath?.startsWith(inside) ? [relativePath.slice(inside.length)] : [],
    );
    const entry = (kind: 'directory' | 'file') => (name: string) => ({ name, path: inside + name, kind });
    // Folders exist only as parts of file paths. With 'a/b/c.pdf', 'a/d.pdf' and 'e.pdf', the root
    // lists the folder a once and then e.pdf.
    const folders = new Set(paths.filter((path) => path.includes('/')).map((path) => path.split('/')[0]!));
    return [
      ...[...folders].toSorted().map(entry('directory')),
      ...paths
        .filter((path) => !path.includes('/'))
        .toSorted()
        .map(entry('file')),
    ];
  };

  return { answers, change, changeFile, announce, listFolder };
}

/** The case behind a project. Those of the first English and Chinese project have papers. */
function sampleMatter(of: WorkspaceRecord): Matter {
  const papers = papersOf[of.id] ?? [];
  // Filled while the versions are mapped below, so it is complete only after files has been built.
  const documents: DocumentRecord[] = [];
  const files = papers.map((paper, index): CaseFile => {
    const { path, versions: texts, day, status, ...told } = paper;
    const name = path.split('/').at(-1)!;
    const format = name.split('.').at(-1)!;
    // The last of three versions is dated 08:20 UTC on the day of the paper, the one before it
    // 02:20, and the first 20:20 on the previous day.
    const versions = texts.map((passages, number): FileVersion => {
      const id = versionId(index, number);
      const isLast = number === texts.length - 1;
      // Earlier versions came a few hours before.
      const createdAt = new Date(Date.parse(`2025-${day}T08:20:00Z`) - (texts.length - 1 - number) * 6 * 3_600_000);
      // The status of a paper marks its last version alone, as reviewedAt or deliveredAt;
      // otherwise this is false, which spreads to nothing.
      const mark = isLast && (status === 'reviewed' || status === 'delivered') && { [`${status}At`]: `2025-${day}` };
      // One id serves as version id, document id and hash, and find gets from a version to its
      // document by it. Earlier versions are ready whatever the status of the paper.
      documents.push({
        id,
        fileId: `file-${index}`,
        name,
        hash: id,
        format,
        status: isLast && (status === 'processing' || status === 'failed' || status === 'needs-ocr') ? status : 'ready',
        ...(isLast && status === 'failed' && { error: '文件已加密或损坏，请提供可打开的版本' }),
        importedAt: createdAt.toISOString(),
        anchors: passages.map((text, place) => ({
          id: `${id}-${place + 1}`,
          documentId: id,
          ordinal: place + 1,
          text,
          ...(format === 'pdf'
            ? { label: `第 ${place + 1} 页`, page: place + 1 }
            : { label: `第 ${place + 1} ${format === 'docx' ? '段' : '行'}` }),
        })),
      });
      const origin = told.role === 'material' ? 'received' : 'agent';
      return { id, documentId: id, hash: id, createdAt: createdAt.toISOString(), origin, ...mark };
    });
    return {
      ...told,
      id: `file-${index}`,
      name,
      relativePath: path,
      importedFrom: `/home/ann/Inbox/${name}`,
      currentVersionId: versions.at(-1)!.id,
      versions,
    };
  });
  return {
    schemaVersion: 1,
    id: `matter-${of.id}`,
    name: of.name,
    position: '',
    objective: '',
    synthetic: false,
    revision: 1,
    createdAt: of.lastOpenedAt,
    updatedAt: of.lastOpenedAt,
    documents,
    facts: [],
    artifacts: [],
    runs: [],
    projectPath: of.path,
    files,
    executionPolicy: { mode: 'collaborative', commandPermission: 'read-only', revision: 1 },
  };
}
