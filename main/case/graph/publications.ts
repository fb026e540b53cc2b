import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname, posix } from 'node:path';
import type { CaseFile, GraphPublication, Matter } from '../../../common/case.ts';
import type { AuditEvent } from '../../../common/graph-records.ts';
import { hasCode } from '../../../base/has-code.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { actualHash, resolveExistingWorkspacePath, resolveWorkspacePath } from '../../../base/workspace-paths.ts';
import { folderProblem, workingFolder } from '../files/available-path.ts';
import type { FileHistoryChange } from '../record/case-graph.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { publishStoredVersion } from '../files/working-copies.ts';
import type { GraphContext } from './graph-context.ts';

/** New versions of files are stored with the case first, and written into its folder afterwards. */

const never = () => false;
/** Disks write several files in the time of one. */
const maxAtOnce = 4;

/** Takes the case's queue. */
export function publishPendingForCase(service: GraphContext, id: string, cancelled = never): Promise<Matter> {
  return service.store.serial(id, async () => publishPending(service, (await service.state(id)).matter, cancelled));
}

/** Once, when the owner's cases open: what an earlier run left, and what it couldn't write then. */
export async function recoverPublications(service: GraphContext): Promise<void> {
  for (const { id, hasOrders } of await service.listMatters()) {
    if (!hasOrders) continue;
    try {
      await service.store.serial(id, async () => {
        const { matter } = await service.state(id);
        const again = matter.graphPublications?.map((order) =>
          order.status === 'failed' ? { ...order, status: 'pending' as const } : order,
        );
        await publishPending(service, { ...matter, ...(again && { graphPublications: again }) });
      });
    } catch (error) {
      // One case must not keep the others shut.
      console.error(`[case-graph] the files of the case ${id} could not be written into its folder`, error);
    }
  }
}

/**
 * Writes what is ordered into the case folder, inside the case's queue, and answers the record as it then stands. A file
 * that can't be written never fails the caller: its order says why.
 */
export async function publishPending(service: GraphContext, matter: Matter, cancelled = never): Promise<Matter> {
  const orders = matter.graphPublications ?? [];
  if (!orders.some(({ status }) => status === 'pending')) return matter;
  const written = new Map<string, CaseFile['observed']>();
  const lanes = new SerialQueues();
  const laneOf = new Map(orders.map(({ relativePath }, index) => [relativePath, String(index % maxAtOnce)]));
  const graphPublications = await Promise.all(
    orders.map(async (order) => {
      if (order.status !== 'pending') return order;
      // Versions of one file follow each other.
      const lane = laneOf.get(order.relativePath)!;
      return lanes.run(lane, () => publish(service.store, matter, order, cancelled, written));
    }),
  );
  // The next scan needn't read what was written just now.
  const files = matter.files?.map((file) => {
    const observed = written.get(file.currentVersionId);
    return observed ? { ...file, observed } : file;
  });
  const published = { ...matter, ...(files && { files }), graphPublications };
  const { graph } = await service.state(matter.id);
  await service.persist(published, graph, graph.currentCommit, { kind: 'publication', jobs: graphPublications });
  return published;
}

async function publish(
  store: MatterStore,
  matter: Matter,
  order: GraphPublication,
  cancelled: () => boolean,
  written: Map<string, CaseFile['observed']>,
): Promise<GraphPublication> {
  if (cancelled()) return { ...order, status: 'cancelled', error: '任务取消后，工作副本未发布；已提交版本保留' };
  try {
    const document = matter.documents.find(({ id }) => id === order.versionId);
    if (!document) throw new Error(`The version ${order.versionId} has no document.`);
    // A new folder in the place of an unplugged drive would hide its files.
    const problem = await folderProblem(matter);
    if (problem !== undefined) throw new Error(problem);
    const folder = workingFolder(store, matter);
    const destination = resolveWorkspacePath(folder, order.relativePath);
    await mkdir(dirname(destination), { recursive: true });
    await resolveExistingWorkspacePath(folder, posix.dirname(order.relativePath));
    if ((await presentHash(folder, order.relativePath)) === document.hash) return { ...order, status: 'synced' };
    const original = { path: store.originalPath(matter.id, document), hash: document.hash };
    const outcome = await publishStoredVersion(destination, original, order.expectedHash, cancelled, {
      written: (observed) => written.set(order.versionId, observed),
    });
    if (outcome === 'published') return { ...order, status: 'synced' };
    return { ...order, status: 'conflict', error: '工作文件已有外部修改，已保留新版本候选' };
  } catch (error) {
    if (cancelled()) return { ...order, status: 'cancelled', error: '任务已取消，成果版本保留，工作副本未发布' };
    console.error(`[case-graph] ${order.relativePath} could not be written into its case folder`, error);
    return { ...order, status: 'failed', error: reasonOf(error) };
  }
}

function reasonOf(error: unknown): string {
  if (hasCode(error, 'EACCES', 'EPERM', 'EBUSY')) {
    return '工作文件无法写入，请关闭编辑器或检查权限；新版本已保留';
  }
  if (hasCode(error, 'EEXIST', 'EISDIR', 'ENOTDIR')) return '目标位置被同名文件或目录占用，新版本已保留';
  return '工作文件尚未同步，新版本已保留，可在预览中查看';
}

/** What the working file holds now; nothing when there is none. */
async function presentHash(folder: string, relativePath: string): Promise<string | undefined> {
  try {
    return await actualHash(await resolveExistingWorkspacePath(folder, relativePath));
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

/** Notes a commit of the file history in the graph, once, and answers the commit of the case that it belongs to. */
export function recordFileHistory(
  service: GraphContext,
  id: string,
  { gitCommit, fileTaskId, fileIds, restored }: FileHistoryChange,
): Promise<number> {
  return service.store.serial(id, async () => {
    const { matter, graph } = await service.state(id);
    const known = graph.audit.find((event) => event.gitCommit === gitCommit);
    if (known) return known.caseCommit;
    const { actor, at } = service.context();
    const event: AuditEvent = {
      id: randomUUID(),
      caseCommit: graph.currentCommit,
      at,
      actor,
      kind: restored ? 'restored' : 'change',
      gitCommit,
      ...(fileTaskId !== undefined && { fileTaskId }),
      fileIds,
      detail:
        fileTaskId === undefined
          ? '文件版本已保存到本地版本历史。'
          : '项目文件整理已记录，可按任务撤销名称和位置变化。',
    };
    const payload = { kind: 'file-history', gitCommit, fileTaskId, fileIds, restored };
    await service.persist(matter, { ...graph, audit: [...graph.audit, event] }, graph.currentCommit, payload);
    return graph.currentCommit;
  });
}
