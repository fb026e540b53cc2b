import { createContext } from 'react';

/** What the rows inside a context menu may do with it. */
export interface MenuScope {
  /** Closes the menu, unless another one has taken its place meanwhile. */
  close(): void;
  /** Shows the error inside the menu. */
  fail(error: unknown): void;
  /** The menu's panels, to tell a press inside the menu from one outside. */
  layers: Set<HTMLElement>;
}

/** One panel of a menu knows which of its submenus is open. */
export interface MenuLevel {
  open: string | undefined;
  setOpen(id: string | undefined): void;
}

export const Scope = createContext<MenuScope | undefined>(undefined);
export const Level = createContext<MenuLevel | undefined>(undefined);

/** The workspace against which links to case files are resolved. */
export const CaseFileScope = createContext<string | undefined>(undefined);
