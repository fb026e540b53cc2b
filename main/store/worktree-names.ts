/*
 * Builds the path, display name and branch for a new checkout, with one random suffix shared by
 * folder and branch so that equal titles are unlikely to collide.
 */
import { randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import { APP_BRANCH_PREFIX, type WorktreeCreateOptions } from './git-worktree-manager.ts';
import { shortenLine } from '../../base/shorten-line.ts';

/** Names a new checkout after the thread it is for. Folder and branch are plain ASCII, whatever the title. */
export function nameWorktree(worktreeRoot: string, repositoryPath: string, title: string): WorktreeCreateOptions {
  const shownTitle = shortenLine(title, 44);
  const suffix = randomUUID().slice(0, 6);
  const folder = `${shownTitle ? slugOf(shownTitle, 18) : 'wt'}-${suffix}`;
  return {
    path: join(worktreeRoot, slugOf(basename(repositoryPath) || 'repo', 20), folder),
    displayName: shownTitle || `Worktree ${suffix}`,
    branchName: `${APP_BRANCH_PREFIX}${folder}`,
    startPoint: 'HEAD',
  };
}

function slugOf(text: string, maxLength: number): string {
  const slug = text.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  // The cut can leave a hyphen at the end, so that end is trimmed last. "Review: Lease 5!" becomes
  // "review-lease-5-" and then "review-lease-5"; a title such as "案件" leaves nothing and becomes
  // "worktree".
  return slug.replace(/^-/, '').slice(0, maxLength).replace(/-$/, '') || 'worktree';
}
