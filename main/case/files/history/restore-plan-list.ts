/*
 * Keeps restore previews in memory until they are confirmed, each plan under the random token of
 * its preview. newPreview builds the preview, store keeps it, find hands it out again and remove
 * drops it. The expiry time written into the preview, ten minutes after it was built, decides in
 * both store and find whether a plan still counts.
 */
import { randomUUID } from 'node:crypto';
import type { FileRef, RestorePreview } from '../../../../common/case.ts';

/** What a file was when its restoring was previewed. One without a hash was gone, and its place was free. */
export interface ExpectedFile {
  path: string;
  hash: string | undefined;
  versionId: string;
}

type RestorePlan = {
  matterId: string;
  preview: RestorePreview;
  expected: ReadonlyMap<string, ExpectedFile>;
} & ({ ref: FileRef } | { taskId: string });

const maxPlans = 50;
const planMs = 10 * 60_000;

export class RestorePlans {
  private readonly plans = new Map<string, RestorePlan>();

  store(plan: RestorePlan): RestorePreview {
    for (const [token, { preview }] of this.plans) if (isExpired(preview)) this.plans.delete(token);
    const [oldest] = this.plans.keys();
    // A Map yields its keys in order of insertion, so with 50 plans kept the one stored longest
    // ago makes room.
    if (oldest !== undefined && this.plans.size >= maxPlans) this.plans.delete(oldest);
    this.plans.set(plan.preview.token, plan);
    return plan.preview;
  }

  find(matterId: string, token: string): RestorePlan {
    const plan = this.plans.get(token);
    // A token of another matter fails just like an unknown or expired one.
    if (plan?.matterId !== matterId || isExpired(plan.preview)) throw new Error('恢复预览已过期，请重新预览');
    return plan;
  }

  /** Each plan is carried out once. */
  remove(token: string): void {
    this.plans.delete(token);
  }
}

export function newPreview(
  kind: RestorePreview['kind'],
  title: string,
  items: RestorePreview['items'],
): RestorePreview {
  return { token: randomUUID(), kind, title, expiresAt: new Date(Date.now() + planMs).toISOString(), items };
}

function isExpired({ expiresAt }: RestorePreview): boolean {
  return Date.parse(expiresAt) <= Date.now();
}
