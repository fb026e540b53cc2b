import { randomUUID } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  currentVersion,
  type ArtifactRecord,
  type CaseFile,
  type DocumentRecord,
  type FileVersion,
  type Matter,
} from '../../../common/case.ts';
import type { CaseGraphNode } from '../../../common/graph-records.ts';
import { writeImmutableVersion } from '../../../base/workspace-paths.ts';
import { citedIds } from '../../../common/links.ts';
import { artifactRootIdentity } from '../record/case-results.ts';
import { createDocx } from '../documents/create-docx.ts';
import { hash, nameOfTitle } from '../record/file-identity.ts';
import { findPassage } from '../../../common/find-passage.ts';
import { folderOfRole } from '../files/own-papers.ts';
import { storeOriginal } from '../files/register-version.ts';
import { orderVersion } from '../files/write-owed.ts';
import { digest } from './digest.ts';
import { requireValue } from '../../../common/case-graph/errors.ts';
import type { Projection } from './projection.ts';

/**
 * New versions of files that a change of the graph brings. Their bytes are written and read back before anything is
 * stored; what a refused change leaves behind is an original that no record names.
 */

/** A result as it was written in the graph becomes a Word file, or the next version of one. */
export async function prepareArtifact(projection: Projection, node: CaseGraphNode, sources: string[]): Promise<void> {
  const { store, matter, context } = projection;
  const { title, body = '', file: ref, legacyId } = node.revision.data;
  const file = matter.files?.find(({ id }) => id === ref?.fileId);
  const current = file && currentVersion(file);
  const named = file?.versions.find(({ id }) => id === ref?.versionId);
  const recordOf = (id: string | undefined) => matter.artifacts.find((artifact) => artifact.id === id);
  // Without a file, the versions are known by the identity that they share.
  const unfiled = file ? undefined : matter.artifacts.findLast((one) => artifactRootIdentity(matter, one) === node.id);
  const parent = recordOf(named?.artifactId) ?? recordOf(current?.artifactId) ?? unfiled ?? recordOf(legacyId);
  requireValue(body.trim() !== '', '成果正文不能为空');
  requireValue(
    citedIds(body).every((id) => findPassage(matter, id)),
    '成果含无效来源标识',
  );
  const artifact: ArtifactRecord = {
    id: randomUUID(),
    fileId: file?.id ?? node.id,
    ...(parent && { parentId: parent.id }),
    kind: parent?.kind ?? 'draft',
    // The node of a result that has a file is called like the file.
    title: parent && title === file?.name ? parent.title : title,
    body,
    status: 'draft',
    createdAt: context.at,
    basedOnRevision: matter.revision,
  };
  matter.artifacts.push(artifact);
  // The next scan gives all versions of such a result their file, the older ones first.
  if (unfiled) return;
  const name = file?.name ?? artifactName(title, node.id);
  const isRestored = node.revision.restoredFromRevisionId !== undefined;
  const original = await storeOriginal({ store }, matter.id, name, await createDocx(matter, artifact));
  const outcome = await original.outcome;
  requireValue(outcome.status === 'ready', '新文书副本解析失败，未提交图修改');
  const { id, format, hash } = original;
  const fileId = artifact.fileId!;
  const version: FileVersion = {
    id,
    documentId: id,
    artifactId: artifact.id,
    hash,
    createdAt: context.at,
    origin: originOf(projection),
    sources,
    ...(isRestored && named && { restoredFromVersionId: named.id }),
  };
  const target = file ?? newFile(matter, fileId, name);
  addVersion(projection, node, target, version, { id, fileId, name, hash, format, importedAt: context.at, ...outcome });
}

const originOf = ({ context }: Projection) => (context.actor.kind === 'agent' ? 'agent' : 'user');

function newFile(matter: Matter, id: string, name: string): CaseFile {
  const file: CaseFile = {
    id,
    name,
    role: 'document',
    relativePath: `${folderOfRole.document}/${name}`,
    versions: [],
    currentVersionId: '',
  };
  (matter.files ??= []).push(file);
  return file;
}

/** An older version of a file that came from outside comes back as its newest one. */
export async function prepareMaterial(projection: Projection, node: CaseGraphNode): Promise<void> {
  const { store, matter, context } = projection;
  const ref = node.revision.data.file!;
  const file = matter.files?.find(({ id }) => id === ref.fileId);
  const old = file?.versions.find(({ id }) => id === ref.versionId);
  const document = matter.documents.find(({ id }) => id === old?.documentId);
  requireValue(file && old && document, '历史材料副本不存在，未恢复节点');
  const bytes = await readFile(store.originalPath(matter.id, document));
  requireValue((await hash(bytes)) === document.hash, '历史材料副本校验失败，未恢复节点');
  const id = randomUUID();
  const path = store.originalPath(matter.id, { id, format: document.format });
  await mkdir(dirname(path), { recursive: true });
  await writeImmutableVersion(path, bytes);
  const anchors = document.anchors.map((anchor) => ({ ...anchor, id: `${id}-${anchor.ordinal}`, documentId: id }));
  const version: FileVersion = {
    id,
    documentId: id,
    hash: document.hash,
    createdAt: context.at,
    origin: originOf(projection),
    restoredFromVersionId: old.id,
    ...(old.sources && { sources: old.sources }),
  };
  addVersion(projection, node, file, version, { ...document, id, importedAt: context.at, anchors });
}

/** Makes the version the current one, and has it written into the case folder. */
function addVersion(
  { matter, renewed }: Projection,
  node: CaseGraphNode,
  file: CaseFile,
  version: FileVersion,
  document: DocumentRecord,
): void {
  matter.documents.push(document);
  file.versions.push(version);
  file.currentVersionId = version.id;
  renewed.add(node.id);
  orderVersion(matter, file, version);
}

/** Two results may have the same title, so the name ends with something of the node's own. */
function artifactName(title: string, nodeId: string): string {
  return `${nameOfTitle(title)}-${digest(nodeId).slice(0, 8)}.docx`;
}
