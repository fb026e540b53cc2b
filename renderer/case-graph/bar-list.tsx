import { useRef, type ReactNode } from 'react';
import { useDismiss } from '../ui/use-dismiss.ts';

interface BarListProps {
  title: ReactNode;
  /** Of the lists with one name only one is open. */
  name?: string;
  /** What the list is called, where it is more than its title. */
  label?: string;
  children: ReactNode;
}

/** A list that opens from a bar of the graph, over the canvas. Escape, Tab and a press beside it close it. */
export function BarList({ title, name, label, children }: BarListProps) {
  const details = useRef<HTMLDetailsElement>(null);
  useDismiss([details], () => {
    const { current: list } = details;
    if (!list?.open) return;
    // The focus would be lost with what it stands on.
    if (list.contains(document.activeElement)) list.querySelector('summary')?.focus();
    list.open = false;
  });
  return (
    <details ref={details} className="disclosure filter" name={name} onToggle={bringIntoSight}>
      <summary>{title}</summary>
      <div className="filter-choices menu" role={label && 'group'} aria-label={label}>
        {children}
      </div>
    </details>
  );
}

/** In a narrow panel the bar can be pushed along, and what a list opens stands below it. */
const bringIntoSight = ({ currentTarget }: { currentTarget: Element }) =>
  currentTarget.scrollIntoView({ block: 'nearest', inline: 'nearest' });
