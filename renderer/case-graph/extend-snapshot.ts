import type { CaseGraphSnapshot } from '../../common/graph-records.ts';

/** The first view with what the second one knows besides. Views of different commits or cases are never mixed. */
export function extendSnapshot(base: CaseGraphSnapshot, extra: CaseGraphSnapshot | undefined): CaseGraphSnapshot {
  if (!extra || extra.caseId !== base.caseId || extra.commit !== base.commit) return base;
  return {
    ...base,
    nodes: joined(base.nodes, extra.nodes),
    relations: joined(base.relations, extra.relations),
    progress: { ...base.progress, ...extra.progress },
    milestones: { ...base.milestones, ...extra.milestones },
  };
}

function joined<Item extends { readonly id: string }>(base: readonly Item[], extra: readonly Item[]): Item[] {
  return [...new Map([...base, ...extra].map((item) => [item.id, item])).values()];
}
