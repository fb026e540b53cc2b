/*
 * Draws the controls that open, close and switch panes: a button group with a dropdown, and a tab
 * strip. Both work on the same Panes object and call its methods, so the only state kept here is
 * whether the dropdown is open. Both list workbenchModules in the same order, disable 'changes'
 * while no session is available and tag the graph when it is known to be unavailable. A choice in
 * the dropdown passes through `choose`, which closes the menu first; a choice in the strip goes
 * straight to selectModule.
 */
import { useRef, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { useRequests } from '../ui/app-state.tsx';
import { Dropdown } from '../ui/dropdown-menu.tsx';
import { useI18n } from '../ui/i18n.tsx';
import {
  ChevronDownIcon,
  DiffIcon,
  FileIcon,
  FolderIcon,
  PromptRailIcon,
  ResultIcon,
  TerminalIcon,
  WorkbenchIcon,
} from '../ui/icons.tsx';
import { getDesktopShortcutLabel } from '../ui/shortcut-label.ts';
import { TabStrip } from '../ui/tab-strip.tsx';
import { useDismiss } from '../ui/use-dismiss.ts';
import type { Panes } from './use-panes.ts';
import { isCaseTab, workbenchModules, type WorkbenchModule } from '../case/workbench-modules.ts';

interface WorkbenchNavigationProps {
  panes: Panes;
  /** There is a project whose case and files can be shown. */
  available: boolean;
  /** A thread is shown; changes and terminal belong to one. */
  sessionAvailable: boolean;
  /**
   * Called by the assistant button, which is drawn only while the workbench is open.
   */
  onToggleAssistant: () => void;
}

/** The buttons and the menu by which panes are opened and closed. */
export function WorkbenchNavigation(props: WorkbenchNavigationProps) {
  const { panes, available, sessionAvailable } = props;
  const { platform } = useRequests().app;
  const { workbench, workbenchOpen, promptRailVisible } = panes;
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const container = useRef<HTMLDivElement>(null);
  useDismiss([container], () => setOpen(false));

  // The way for all rows of the menu: a row that called its operation directly would leave the
  // menu open.
  const choose = (operation: () => void) => {
    // The focus is back on the button before anything else can ask for it.
    flushSync(() => setOpen(false));
    // flushSync has already committed the closed menu to the page here. With a plain setOpen,
    // React would batch the closing with the state changes of the operation.
    operation();
  };

  // The gates differ: a module needs `available`, 'changes' needs `sessionAvailable` as well, the
  // terminal needs only `sessionAvailable`, and prompt navigation is not disabled at all. With a
  // project but no thread, for example, graph and files can be chosen while changes and terminal
  // can't.
  return (
    <div className="topbar-actions" ref={container}>
      {workbenchOpen && (
        <button
          type="button"
          id="workbench-assistant-toggle"
          className="button is-quiet"
          aria-pressed={panes.layout.assistantShown}
          onClick={props.onToggleAssistant}
        >
          {t('Agent assistant')}
        </button>
      )}
      <button
        type="button"
        className="button is-quiet"
        aria-pressed={workbenchOpen}
        disabled={!available}
        onClick={panes.toggleWorkbench}
      >
        <WorkbenchIcon />
        {t('Workbench')}
      </button>
      <Dropdown
        open={open}
        label={t('Workbench modules')}
        onClose={() => setOpen(false)}
        button={{
          className: 'button is-quiet is-icon',
          'aria-label': t('Workbench modules'),
          children: <ChevronDownIcon />,
          onClick: () => setOpen(!open),
        }}
      >
        <div className="menu-heading" role="presentation">
          {t('Workbench')}
        </div>
        {workbenchModules.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            role="menuitem"
            className="menu-row"
            disabled={!available || (id === 'changes' && !sessionAvailable)}
            onClick={() => choose(() => panes.selectModule(id))}
          >
            {moduleIcons[id]}
            {t(label)}
            {id === 'graph' && workbench.graphAvailable === false && <SetUpTag />}
            {id === 'changes' && <KeyCap>{getDesktopShortcutLabel(platform, 'D')}</KeyCap>}
          </button>
        ))}
        <hr className="menu-separator" />
        <button
          type="button"
          role="menuitemcheckbox"
          className="menu-row"
          aria-label={t('Show or hide the terminal')}
          aria-checked={panes.terminalShown}
          disabled={!sessionAvailable}
          onClick={() => choose(panes.toggleTerminal)}
        >
          <TerminalIcon />
          {t('Terminal')}
          <KeyCap>{getDesktopShortcutLabel(platform, 'J')}</KeyCap>
        </button>
        <button
          type="button"
          role="menuitemcheckbox"
          className="menu-row"
          aria-label={t(promptRailVisible ? 'Hide prompt navigation' : 'Show prompt navigation')}
          aria-checked={promptRailVisible}
          onClick={() => choose(panes.togglePromptRail)}
        >
          <PromptRailIcon />
          {t('Prompt navigation')}
        </button>
      </Dropdown>
    </div>
  );
}

interface WorkbenchTabsProps {
  panes: Panes;
  sessionAvailable: boolean;
}

/**
 * Passes `undefined` as the selection while the mark isn't settled. The graph's tag asks for an
 * explicit `false`, so an availability that is still undefined shows no tag.
 */
export function WorkbenchTabs({ panes, sessionAvailable }: WorkbenchTabsProps) {
  const { module, graphAvailable, isReady, chosen } = panes.workbench;
  // Where the case was left is known when it has been read: until then none is marked, or the mark would hop.
  const isKnown = isReady || chosen || !isCaseTab(module);
  const { t } = useI18n();

  return (
    <TabStrip
      label={t('Workbench content')}
      tabs={workbenchModules.map(({ id, label }) => ({
        id,
        disabled: id === 'changes' && !sessionAvailable,
        name: t(label),
        children: id === 'graph' && graphAvailable === false && <SetUpTag />,
      }))}
      selected={isKnown ? module : undefined}
      onSelect={panes.selectModule}
    />
  );
}

/**
 * The Record type demands an icon for each module, so a new module without one fails the type
 * check. The constant may stand below the component that reads it, because the lookup happens at
 * render, when the whole module has run.
 */
const moduleIcons: Readonly<Record<WorkbenchModule, ReactNode>> = {
  graph: <WorkbenchIcon />,
  materials: <FolderIcon />,
  results: <ResultIcon />,
  files: <FileIcon />,
  changes: <DiffIcon />,
};

function SetUpTag() {
  const { t } = useI18n();
  return (
    <span className="badge" aria-hidden="true">
      {t('Set up')}
    </span>
  );
}

/**
 * Hidden from assistive technology, or the shortcut would become part of the name of the 'changes'
 * row, which has no aria-label of its own.
 */
function KeyCap({ children }: { children: string }) {
  return (
    <kbd className="key menu-end" aria-hidden="true">
      {children}
    </kbd>
  );
}
