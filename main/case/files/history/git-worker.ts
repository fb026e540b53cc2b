/*
 * Hands the work on a case's repository to one worker thread and gives back its answers as
 * promises. Each exported function pairs a method name with an input and an expected result, and
 * all of them go through the same request call.
 */
import { workerThread } from '../../../../base/worker-thread.ts';
import type { GitCheckpoint, GitCheckpointInput, GitVersionsInput } from './checkpoints.ts';

/** All writes to all repositories go through this one thread, one at a time. */
const thread = workerThread('git-history.worker.js', (code) => `版本服务已退出（${code}），请重试`, '版本记录失败：');

/**
 * The answer comes back untyped and the callers cast it unchecked, so a method's name, input and
 * cast must change together.
 */
async function invokeGitWorker(method: string, input: unknown): Promise<unknown> {
  return thread.request(method, input);
}

export async function writePrivateGitCheckpoint(input: GitCheckpointInput): Promise<GitCheckpoint> {
  return (await invokeGitWorker('checkpoint', input)) as GitCheckpoint;
}

export async function storePrivateGitVersions(input: GitVersionsInput): Promise<string[]> {
  return (await invokeGitWorker('store', input)) as string[];
}

export async function findLaterGitHead(gitdir: string, oid: string | undefined): Promise<string | undefined> {
  return (await invokeGitWorker('later', { gitdir, oid })) as string | undefined;
}

export async function publishPrivateGitHead(gitdir: string, oid: string): Promise<void> {
  await invokeGitWorker('publish', { gitdir, oid });
}
