import { access } from 'node:fs/promises';
import type { Matter } from '../../../common/case.ts';
import { hasCode } from '../../../base/has-code.ts';
import { actualHash } from '../../../base/workspace-paths.ts';
import type { MatterStore } from '../record/matter-store.ts';

/**
 * Lets a case into the graph that has a record of its own from before. All of an owner's cases are moved together, in a
 * verified step; one alone only when it is a demonstration or the environment allows it, and never an incomplete one.
 */
export async function checkMigration(store: MatterStore, matter: Matter): Promise<void> {
  try {
    await access(store.recordPath(matter.id));
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return;
    throw error;
  }
  if (!matter.synthetic && process.env['CORVELANE_CASE_GRAPH_ALLOW_LEGACY_MIGRATION'] !== '1') {
    throw new Error('旧案件迁移尚未通过目标平台验证，原案件和历史已保留');
  }
  for (const document of matter.documents) {
    const hash = await actualHash(store.originalPath(matter.id, document)).catch(() => undefined);
    if (hash === undefined) throw new Error('旧案件材料副本不完整，未转换；原案件已保留');
    if (hash !== document.hash) throw new Error('旧案件材料副本校验不一致，未转换；原案件已保留');
  }
  const hashes = new Map(matter.documents.map(({ id, hash }) => [id, hash]));
  for (const { documentId, hash } of (matter.files ?? []).flatMap(({ versions }) => versions)) {
    if (hashes.get(documentId) !== hash) throw new Error('旧案件文件版本与材料索引不一致，未转换；原案件已保留');
  }
}
