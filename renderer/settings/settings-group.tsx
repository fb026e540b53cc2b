import { Children, type ReactNode } from 'react';

/**
 * What a search result can lead to: an element that carries its title as shown, and takes the focus from the program
 * without being a stop for the Tab key. The title of a search entry has to be the title of such an element.
 */
const searchTarget = (label: string | undefined) => ({ 'data-settings-label': label, tabIndex: -1 });

interface SettingsGroupProps {
  title?: string;
  description?: string;
  children: ReactNode;
}

export function SettingsGroup({ title, description, children }: SettingsGroupProps) {
  return (
    <section className="settings-group" {...searchTarget(title)}>
      {title && <h2>{title}</h2>}
      {description && <p>{description}</p>}
      <div className="card">{children}</div>
    </section>
  );
}

interface SettingsRowProps {
  title: string;
  description?: string | undefined;
  /** The one switch or option of the row: a click on the row's text then means it too. */
  controlId?: string;
  children?: ReactNode;
}

export function SettingsRow({ title, description, controlId, children }: SettingsRowProps) {
  const text = (
    <>
      <span>{title}</span>
      {description && <small>{description}</small>}
    </>
  );
  return (
    <div className="settings-row" {...searchTarget(title)}>
      {controlId ? (
        <label className="settings-row-text" htmlFor={controlId}>
          {text}
        </label>
      ) : (
        <div className="settings-row-text">{text}</div>
      )}
      {Children.toArray(children).length > 0 && <div className="settings-row-control">{children}</div>}
    </div>
  );
}

export function SettingsInfoRow({ label, value }: { label: string; value: string }) {
  return (
    <div className="settings-row" {...searchTarget(label)}>
      <div className="settings-row-text">{label}</div>
      <div className="settings-row-control">{value}</div>
    </div>
  );
}
