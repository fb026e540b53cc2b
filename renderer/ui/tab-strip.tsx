import { Fragment, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react';

/** A tab's button, with all that a button can have; what can be pressed beside it stands in `after`. */
export interface Tab<Id extends string> extends Omit<ComponentProps<'button'>, 'id' | 'ref'> {
  id: Id;
  after?: ReactNode;
}

interface TabStripProps<Id extends string> {
  label: string;
  tabs: readonly Tab<Id>[];
  selected: Id | undefined;
  onSelect: (id: Id) => void;
}

/** One stop for the Tab key; the arrows, Home and End go from tab to tab and select at once. */
export function TabStrip<Id extends string>({ label, tabs, selected, onSelect }: TabStripProps<Id>) {
  return (
    <div className="tabs" role="tablist" aria-label={label} onKeyDown={moveByKey}>
      {tabs.map(({ id, after, ...button }) => (
        <Fragment key={id}>
          <button
            type="button"
            role="tab"
            className="tab"
            aria-selected={id === selected}
            tabIndex={id === selected ? 0 : -1}
            onClick={() => onSelect(id)}
            {...button}
          />
          {after}
        </Fragment>
      ))}
    </div>
  );
}

function moveByKey(event: KeyboardEvent<HTMLDivElement>): void {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLButtonElement>('[role="tab"]:enabled')];
  const current = tabs.indexOf(document.activeElement as HTMLButtonElement);
  if (current < 0) return;
  const next = {
    Home: tabs[0],
    End: tabs.at(-1),
    ArrowRight: tabs[(current + 1) % tabs.length],
    ArrowLeft: tabs.at(current - 1),
  }[event.key];
  if (!next) return;
  event.preventDefault();
  next.focus();
  next.click();
}
