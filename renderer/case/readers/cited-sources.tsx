import { useState } from 'react';
import type { Matter } from '../../../common/case.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { citationLabel } from './shown-version.ts';

interface CitedSourcesProps {
  matter: Matter;
  sources: readonly string[];
  isReadOnly: boolean;
  onSource: (anchorId: string) => void;
}

/** The passages that a version rests on. Made anew for each version, so that it begins closed. */
export function CitedSources({ matter, sources, isReadOnly, onSource }: CitedSourcesProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const [open, setOpen] = useState(false);
  return (
    <details className="disclosure" open={open} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        {l('引用', 'Sources')} {sources.length}
        <span className="hint">{open ? l('收起引用', 'Hide sources') : l('展开引用', 'Show sources')}</span>
      </summary>
      {open && (
        <div className="cited-sources">
          {sources.map((id, index) => {
            const label = citationLabel(matter, id, { index, isReadOnly }, { t, l });
            return (
              <button key={id} type="button" className="row one-line" title={label} onClick={() => onSource(id)}>
                {label}
              </button>
            );
          })}
        </div>
      )}
    </details>
  );
}
