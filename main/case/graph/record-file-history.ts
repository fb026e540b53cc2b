/*
 * Adds an audit event for a commit of the file history to the case graph, filed under the current
 * commit of the case, which doesn't advance.
 */
import { randomUUID } from 'node:crypto';
import type { AuditEvent } from '../../../common/graph-records.ts';
import type { FileHistoryChange } from '../record/case-graph.ts';
import type { GraphContext } from './graph-context.ts';

/** Notes a commit of the file history in the graph, once, and answers the commit of the case that it belongs to. */
export function recordFileHistory(
  service: GraphContext,
  id: string,
  { gitCommit, fileTaskId, fileIds, restored }: FileHistoryChange,
): Promise<number> {
  // Search and append share one turn in the case's queue; otherwise two calls with the same
  // gitCommit could both find nothing and note it twice.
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
    // The record goes back unchanged, and the audit is extended in a copy, so the loaded graph
    // stays as it was.
    await service.persist(matter, { ...graph, audit: [...graph.audit, event] }, graph.currentCommit, payload);
    return graph.currentCommit;
  });
}
