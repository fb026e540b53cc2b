import type { OrchestrationChild } from '../../common/orchestration.ts';
import { isLegacyChild } from './child-records.ts';
import { capEvidenceRecords } from './evidence.ts';

/** The children as they are kept between runs: what a session can tell again is not saved. */
export function toPersistedOrchestrationChildren(
  children: readonly OrchestrationChild[],
): readonly OrchestrationChild[] | undefined {
  if (children.length === 0) return undefined;
  return children.map((child) => ({
    ...child,
    ...(!isLegacyChild(child) && { latestTranscript: child.goal, transcript: [] }),
    evidence: capEvidenceRecords(child.evidence),
  }));
}
