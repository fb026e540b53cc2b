/*
 * Puts a revision into words, as its title, text and states in a fixed order with dots between
 * them. Each completion criterion adds the title of the node it names and, through
 * `conditionName`, what that node must reach.
 */
import { citation } from '../../common/links.ts';
import type { CaseGraphSnapshot, CompletionCriterion, NodeRevision } from '../../common/graph-records.ts';
import { nodeTitle } from '../case/node-title.ts';
import type { Translate } from '../ui/i18n.tsx';
import { titleIn } from './panel.ts';
import { milestoneNames, name, originNames, reviewNames, taskNames } from './vocabulary.ts';

/** What one revision of a node says, in one line. */
export function revisionDescription(
  revision: Pick<NodeRevision, 'data' | 'review' | 'archived'>,
  snapshot: CaseGraphSnapshot | undefined,
  zh: boolean,
  t: Translate,
): string {
  const { body, notes, date, origin, status, completionCriteria = [] } = revision.data;
  const criteria = completionCriteria.map((criterion) => {
    // The node may not be in the snapshot, or there may be no snapshot; a general name then takes
    // its place.
    const title = titleIn(snapshot, criterion.nodeId, t) ?? name(['关联节点', 'Related node'], zh);
    return `${title}: ${conditionName(criterion, zh)}`;
  });
  // Missing parts are undefined, `false` or empty, as the criteria are when there are none, and
  // are filtered out before joining so that no dots stand side by side.
  return [
    nodeTitle(revision.data, snapshot, t),
    body?.replaceAll(citation, ''),
    notes,
    date,
    origin && name(originNames[origin], zh),
    status && name(taskNames[status], zh),
    criteria.join('; '),
    name(reviewNames[revision.review.status], zh),
    revision.archived && name(['已归档', 'Archived'], zh),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** What has to come true of the node that a criterion names. */
export function conditionName(criterion: CompletionCriterion, zh: boolean): string {
  // Every kind besides `taskDone` and `milestone` reads as a confirmed review, so a further kind
  // would need its own case.
  if (criterion.kind === 'taskDone') return name(taskNames.done, zh);
  return name(criterion.kind === 'milestone' ? milestoneNames[criterion.milestone] : reviewNames.confirmed, zh);
}
