import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { Dropdown } from '../ui/dropdown-menu.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { ChevronDownIcon, DiffIcon, FileIcon, PromptRailIcon, TerminalIcon, WorkbenchIcon } from '../ui/icons.tsx';
import { useDismiss } from '../ui/use-dismiss.ts';
import { workbenchModules, type WorkbenchModule } from './workbench-modules.ts';

interface ModuleAvailability {
  graphAvailable: boolean;
  filesAvailable: boolean;
  /** A thread is shown; changes and terminal belong to one. */
  sessionAvailable: boolean;
  onSelect: (module: WorkbenchModule) => void;
}

export interface WorkbenchNavigationProps extends ModuleAvailability {
  /** The workbench stands beside the conversation. */
  active: boolean;
  available: boolean;
  onOpen: () => void;
  assistantVisible: boolean;
  onAssistant: () => void;
  terminalVisible: boolean;
  onToggleTerminal: () => void;
  terminalShortcut: string;
  diffShortcut: string;
  promptRailVisible: boolean;
  onTogglePromptRail: () => void;
}

export function WorkbenchNavigation(props: WorkbenchNavigationProps) {
  const { active, available, sessionAvailable, promptRailVisible } = props;
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const container = useRef<HTMLDivElement>(null);
  useDismiss([container], () => setOpen(false));

  const choose = (operation: () => void) => {
    // The focus is back on the button before anything else can ask for it.
    flushSync(() => setOpen(false));
    operation();
  };

  return (
    <div className="topbar-actions" ref={container}>
      {active && (
        <button
          type="button"
          id="workbench-assistant-toggle"
          className="button is-quiet"
          aria-pressed={props.assistantVisible}
          onClick={props.onAssistant}
        >
          {t('Agent assistant')}
        </button>
      )}
      <button
        type="button"
        className="button is-quiet"
        aria-pressed={active}
        disabled={!available}
        onClick={props.onOpen}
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
        {offered(props).map(({ id, label }) => (
          <button
            key={id}
            type="button"
            role="menuitem"
            className="menu-row"
            disabled={!available || (id === 'changes' && !sessionAvailable)}
            onClick={() => choose(() => props.onSelect(id))}
          >
            {moduleIcon(id)}
            {t(label)}
            {id === 'graph' && !props.graphAvailable && <SetUpTag />}
            {id === 'changes' && <KeyCap>{props.diffShortcut}</KeyCap>}
          </button>
        ))}
        <hr className="menu-separator" />
        <button
          type="button"
          role="menuitemcheckbox"
          className="menu-row"
          aria-label={t('Toggle terminal')}
          aria-checked={props.terminalVisible}
          disabled={!sessionAvailable}
          onClick={() => choose(props.onToggleTerminal)}
        >
          <TerminalIcon />
          {t('Terminal')}
          <KeyCap>{props.terminalShortcut}</KeyCap>
        </button>
        <button
          type="button"
          role="menuitemcheckbox"
          className="menu-row"
          aria-label={t(promptRailVisible ? 'Hide prompt navigation' : 'Show prompt navigation')}
          aria-checked={promptRailVisible}
          onClick={() => choose(props.onTogglePromptRail)}
        >
          <PromptRailIcon />
          {t('Prompt navigation')}
        </button>
      </Dropdown>
    </div>
  );
}

export function WorkbenchTabs({ module, ...props }: ModuleAvailability & { module: WorkbenchModule }) {
  const { t } = useI18n();

  const moveByKey = (event: KeyboardEvent<HTMLDivElement>) => {
    const tabs = [...event.currentTarget.querySelectorAll<HTMLButtonElement>('button:enabled')];
    const current = tabs.indexOf(document.activeElement as HTMLButtonElement);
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
  };

  return (
    <div className="tabs" role="tablist" aria-label={t('Workbench content')} onKeyDown={moveByKey}>
      {offered(props).map(({ id, label }) => (
        <button
          key={id}
          type="button"
          role="tab"
          className="tab"
          aria-selected={id === module}
          tabIndex={id === module ? 0 : -1}
          disabled={id === 'changes' && !props.sessionAvailable}
          onClick={() => props.onSelect(id)}
        >
          {t(label)}
          {id === 'graph' && !props.graphAvailable && <SetUpTag />}
        </button>
      ))}
    </div>
  );
}

function offered({ filesAvailable }: ModuleAvailability) {
  return workbenchModules.filter(({ id }) => id !== 'files' || filesAvailable);
}

function moduleIcon(module: WorkbenchModule): ReactNode {
  if (module === 'graph') return <WorkbenchIcon />;
  return module === 'changes' ? <DiffIcon /> : <FileIcon />;
}

function SetUpTag() {
  const { language } = useI18n();
  return (
    <span className="badge" aria-hidden="true">
      {language === 'zh-CN' ? '启用' : 'Set up'}
    </span>
  );
}

function KeyCap({ children }: { children: string }) {
  return (
    <kbd className="key menu-end" aria-hidden="true">
      {children}
    </kbd>
  );
}
