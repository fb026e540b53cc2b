/*
 * Lists the prompts of a conversation as numbered buttons, each of which reports its id through
 * onSelect. The outer component draws the frame and the resize handle and leaves the list to a
 * memoised inner one.
 */
import { memo, type ReactNode } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import type { PromptRailEntry } from './timeline-model.ts';

interface TimelineContextRailProps {
  resizeHandle?: ReactNode;
  prompts: readonly PromptRailEntry[];
  onSelect: (id: string) => void;
}

/** What the lawyer asked so far: the landmarks of a long thread. */
export function TimelineContextRail({ resizeHandle, prompts, onSelect }: TimelineContextRailProps) {
  const { t } = useI18n();
  return (
    <nav className="prompt-rail" aria-label={t('Prompts in this conversation')}>
      {resizeHandle}
      <h3>{t('Prompts')}</h3>
      <PromptList prompts={prompts} onSelect={onSelect} />
    </nav>
  );
}

/**
 * Skipped while prompts and onSelect are the same references, which is why readTimeline hands back
 * its previous array for equal prompts. The resize handle stays outside, as a new node on each
 * render would defeat the memo.
 */
const PromptList = memo(function PromptList({ prompts, onSelect }: Omit<TimelineContextRailProps, 'resizeHandle'>) {
  return (
    <ol>
      {prompts.map(({ id, turnNumber, preview }) => (
        <li key={id}>
          <button type="button" title={preview} onClick={() => onSelect(id)}>
            <span>{turnNumber}</span>
            <span className="one-line">{preview}</span>
          </button>
        </li>
      ))}
    </ol>
  );
});
