/*
 * Joins the trail of a case's files with the work done over it: organising moves files, restoring
 * previews and applies earlier versions. Each method passes the instance itself to a function of a
 * neighbouring module, so both kinds of work share one trail with its cached states, its restore
 * plans and its set of recovered cases.
 */
import type { FileRef, OrganizationTask, RestorePreview, RestoreResult } from '../../../../common/case.ts';
import { FileTrail } from './file-trail.ts';
import * as organizing from './organize-files.ts';
import * as restoring from './restore-plans.ts';

/** The trail of each case's files, with what the agent and the lawyer do over it. */
export class FileVersionHistory extends FileTrail {
  recover(id: string): Promise<void> {
    return organizing.recover(this, id);
  }

  organize(
    id: string,
    operations: readonly organizing.OrganizeOperation[],
    context: organizing.OrganizeContext,
  ): Promise<OrganizationTask> {
    return organizing.organize(this, id, operations, context);
  }

  /**
   * Unless `cancelled` is set, the task's moves decide whether it ends as completed or partial.
   */
  closeTask(id: string, taskId: string, cancelled = false): Promise<void> {
    return organizing.closeTask(this, id, taskId, cancelled);
  }

  previewFile(id: string, ref: FileRef): Promise<RestorePreview> {
    return restoring.previewFile(this, id, ref);
  }

  previewUndo(id: string, taskId: string): Promise<RestorePreview> {
    return restoring.previewUndo(this, id, taskId);
  }

  apply(
    id: string,
    token: string,
    fileIds: readonly string[] | undefined,
    restore: restoring.RestoreVersion,
  ): Promise<RestoreResult> {
    return restoring.apply(this, id, token, fileIds, restore);
  }
}
