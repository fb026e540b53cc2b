import type { WorkpaperRecord } from '../../common/case.ts';

/** What each kind of workpaper is called; the view translates it. */
export const labels: Readonly<Record<WorkpaperRecord['kind'], string>> = {
  timeline: 'Timeline',
  evidence: 'Evidence issues',
  clause: 'Contract issues',
  diligence: 'Diligence checklist',
  question: 'Questions',
};
