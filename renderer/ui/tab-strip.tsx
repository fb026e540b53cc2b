import { useId, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react';

/** A tab's button, with all that a button can have. */
export interface Tab<Id extends string> extends Omit<ComponentProps<'button'>, 'id' | 'ref'> {
  id: Id;
}

interface NamedTab<Id extends string> extends Tab<Id> {
  /** What else it shows stands behind it. */
  name: string;
}

interface TabStripProps<Id extends string> {
  label: string;
  tabs: readonly NamedTab<Id>[];
  selected: Id | undefined;
  onSelect: (id: Id) => void;
}

/** One stop for the Tab key; the arrows, Home and End go from tab to tab and select at once. */
export function TabStrip<Id extends string>({ label, tabs, selected, onSelect }: TabStripProps<Id>) {
  return (
    <div className="tabs" role="tablist" aria-label={label} onKeyDown={moveByKey}>
      {tabs.map(({ id, name, children, ...tab }, index) => (
        <TabButton
          key={id}
          className="tab"
          isSelected={id === selected}
          onClick={() => onSelect(id)}
          {...(selected === undefined && index === 0 && { tabIndex: 0 })}
          {...tab}
        >
          <span data-name={name}>{name}</span>
          {children}
        </TabButton>
      ))}
    </div>
  );
}

interface PlacedTab<Id extends string> extends Tab<Id> {
  /** What stands around the tab and what can be pressed beside it. */
  place: ComponentProps<'div'>;
  beside: ReactNode;
}

/**
 * Tabs with buttons of their own. Those are no tabs, so the list is an element beside them that names its own.
 */
export function PlacedTabStrip<Id extends string>({
  label,
  tabs,
  selected,
  onSelect,
  ...strip
}: Omit<TabStripProps<Id>, 'tabs'> & { tabs: readonly PlacedTab<Id>[] } & Omit<ComponentProps<'div'>, 'onSelect'>) {
  const own = useId();
  return (
    <div {...strip} onKeyDown={moveByKey}>
      {tabs.length > 0 && (
        <span role="tablist" aria-label={label} aria-owns={tabs.map(({ id }) => `${own}${id}`).join(' ')} />
      )}
      {tabs.map(({ id, place, beside, ...tab }) => (
        <div key={id} {...place}>
          <TabButton id={`${own}${id}`} isSelected={id === selected} onClick={() => onSelect(id)} {...tab} />
          {beside}
        </div>
      ))}
    </div>
  );
}

function TabButton({ isSelected, ...button }: ComponentProps<'button'> & { isSelected: boolean }) {
  return <button type="button" role="tab" aria-selected={isSelected} tabIndex={isSelected ? 0 : -1} {...button} />;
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
