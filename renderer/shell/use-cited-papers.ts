import { useCallback } from 'react';
import type { Matter } from '../../common/case.ts';
import { findPassage } from '../../common/find-passage.ts';
import { useI18n } from '../ui/i18n.tsx';
import { sourceLabel } from '../ui/source-label.ts';

/** How the passages of a case are called where a number stands for them. */
export function useCitedPapers(matter: Matter | undefined): (passageId: string) => string | undefined {
  const { t } = useI18n();
  const { documents, files } = matter ?? {};
  return useCallback(
    (id) => {
      const found = documents && findPassage({ documents, ...(files && { files }) }, id);
      return found && `${found.name} · ${sourceLabel(found.anchor, t)}`;
    },
    [documents, files, t],
  );
}
