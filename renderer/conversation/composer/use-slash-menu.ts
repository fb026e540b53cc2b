/*
 * Finds the slash command at the end of the draft, offers what matches, and carries out or fills
 * in the choice. A command that needs an option either stands written out in the draft or is held
 * in activeSlashFlow while the draft is empty. At most one of the two menus shows, since the
 * command menu requires that no such command is active and the option menu that one is. A choice
 * ends in a write to the draft or in one of the actions, depending largely on whether other words
 * stand before the command.
 */
import { useMemo, useState, type KeyboardEvent } from 'react';
import type { CommandCompatibilityRecord } from '../../../common/extension-ui.ts';
import type { RuntimeSnapshot, SessionCommand } from '../../../common/runtime.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { useChange } from '../../ui/use-change.ts';
import { deriveModelOnboardingState, type ModelSelection } from '../models/model-onboarding.tsx';
import type { DraftText } from './draft-text.ts';
import { lastWordStart } from './last-word.ts';
import { nextMenuIndex } from './next-menu-index.ts';
import {
  buildSlashCommandSections,
  flattenSlashSections,
  isExactSlashCommand,
  slashOptionEmptyState,
  slashOptionsForCommand,
  type SlashCommandEntry,
  type SlashEmptyState,
  type SlashOption,
  type SlashSection,
} from './slash-commands.ts';
import { useClosedFor } from './use-closed-for.ts';

/** What choosing does outside the composer. */
interface SlashActions {
  /** Runs a command of the application, as if it had been typed and sent. Without it the command is only filled in. */
  submitCommand?: (command: string) => void;
  openSettings: (section?: string) => void;
  /**
   * Its presence also decides whether the tree command is allowed in the list.
   */
  openTree?: () => void;
  setModel: (providerId: string, modelId: string) => void;
  setThinkingLevel: (level: string) => void;
  loginProvider: (providerId: string) => void;
  logoutProvider: (providerId: string) => void;
}

interface SlashMenuOptions {
  draft: DraftText;
  runtime: RuntimeSnapshot | undefined;
  /** With the model settings that apply to the thread. */
  modelRuntime: RuntimeSnapshot | undefined;
  sessionCommands?: readonly SessionCommand[] | undefined;
  compatibility?: readonly CommandCompatibilityRecord[] | undefined;
  /** Another one means another composer, for which nothing is under way. */
  sessionKey: string;
  model: ModelSelection;
  /**
   * While true, neither menu shows and no skill can be inserted from the add menu.
   */
  running?: boolean;
  focusComposer: () => void;
  actions: SlashActions;
}

export type SlashMenu = ReturnType<typeof useSlashMenu>;

interface ActiveSlashQuery {
  /**
   * Includes the slash.
   */
  query: string;
  /**
   * Where the slash stands in the draft. Filling in a command replaces everything from here on.
   */
  start: number;
  /** Nothing but white space stands before it: the draft is this command. */
  isPrimary: boolean;
}

/** The command that is being written at the end of the draft. A slash inside a word is none: "80 km/h", "和/或". */
export function extractActiveSlashQuery(draft: string): ActiveSlashQuery | undefined {
  const start = lastWordStart(draft);
  if (draft[start] !== '/') return undefined;
  // If the last word starts at 4, as in "fix /mo", the query is "/mo" and isPrimary is false. For
  // "/mo" alone, start is 0 and isPrimary is true.
  return { query: draft.slice(start), start, isPrimary: draft.slice(0, start).trim() === '' };
}

/**
 * Taken out of the menu when the app has managedModels set.
 */
const managedKinds = new Set<SlashCommandEntry['kind']>(['model', 'thinking', 'login', 'logout', 'scoped-models']);
/**
 * Constants rather than new arrays, so that absent lists don't make the memos compute again at
 * every render.
 */
const noSections: readonly SlashSection[] = [];
const noCommands: readonly SessionCommand[] = [];
const noRecords: readonly CommandCompatibilityRecord[] = [];

/** The menu behind a "/" at the end of the draft, and the choices that some of its commands ask for. */
export function useSlashMenu(options: SlashMenuOptions) {
  const { draft, runtime, modelRuntime, sessionKey, model, running = false, focusComposer, actions } = options;
  const sessionCommands = options.sessionCommands ?? noCommands;
  const compatibility = options.compatibility ?? noRecords;
  const allowTreeCommand = actions.openTree !== undefined;
  const { managedModels } = useRequests().app;
  const { t } = useI18n();
  const [selectedIndex, setSelectedIndex] = useState(0);
  const [selectedOptionIndex, setSelectedOptionIndex] = useState(0);
  /** A command that was chosen and now waits for its option. The draft is empty meanwhile. */
  const [activeSlashFlow, setActiveSlashFlow] = useState<{ command: SlashCommandEntry }>();
  const [isClosed, closeFor] = useClosedFor(draft.text);

  const { text } = draft;
  const active = extractActiveSlashQuery(text);
  const query = active?.query;
  const slashSections = useMemo(() => {
    // Derived again from the text, because the object in active is a new one at every render and
    // would defeat the memo.
    const sought = extractActiveSlashQuery(text)?.query;
    if (sought === undefined) return noSections;
    const sections = buildSlashCommandSections(sought, runtime, sessionCommands, compatibility, {
      allowTreeCommand,
      t,
    });
    return managedModels ? withoutManaged(sections) : sections;
  }, [text, runtime, sessionCommands, compatibility, allowTreeCommand, managedModels, t]);
  const slashSuggestions = useMemo(() => flattenSlashSections(slashSections), [slashSections]);
  // Asks with a bare "/" instead of the draft, so the skills on offer don't depend on what is
  // being typed.
  const availableSkills = useMemo(
    () =>
      flattenSlashSections(buildSlashCommandSections('/', runtime, sessionCommands, compatibility)).filter(
        ({ runtimeCommand }) => runtimeCommand?.source === 'skill',
      ),
    [runtime, sessionCommands, compatibility],
  );

  const exact = query === undefined ? undefined : slashSuggestions.find((entry) => isExactSlashCommand(query, entry));
  // A chosen command goes before the written one. A command typed out in full opens its options by
  // itself, without having been chosen from the menu.
  const activeSlashOptionCommand =
    activeSlashFlow?.command ?? (exact?.submitMode === 'pick-option' ? exact : undefined);
  const isModelCommand = activeSlashOptionCommand?.kind === 'model';
  // Models come from the runtime with the thread's model settings, the other options from the
  // workspace's own.
  const slashOptions = slashOptionsForCommand(activeSlashOptionCommand, isModelCommand ? modelRuntime : runtime, model);
  const isOpen = !running && !isClosed;
  const showSlashMenu = isOpen && query !== undefined && !activeSlashOptionCommand && slashSuggestions.length > 0;
  // The model command opens its menu even without options, so that there is a place for the empty
  // state.
  const showSlashOptionMenu =
    isOpen && activeSlashOptionCommand !== undefined && (slashOptions.length > 0 || isModelCommand);
  // The remainder keeps the index inside a list that has become shorter: 5 with 3 suggestions
  // selects 5 % 3 = 2.
  const selectedSlashCommand = showSlashMenu ? slashSuggestions[selectedIndex % slashSuggestions.length] : undefined;
  // With no options the remainder is NaN, which finds nothing, so the selection is undefined.
  const selectedSlashOption = showSlashOptionMenu ? slashOptions[selectedOptionIndex % slashOptions.length] : undefined;

  const closeFlow = () => {
    setActiveSlashFlow(undefined);
    setSelectedOptionIndex(0);
  };
  // Unlike closeFlow, this also lets a menu open again that was closed for the present text.
  const resetSlashUi = () => {
    closeFlow();
    closeFor(undefined);
  };

  useChange(query, () => setSelectedIndex(0));
  // A flow or a closed menu must not carry over to another thread's composer.
  useChange(sessionKey, resetSlashUi);
  // The flow lives as long as the draft is still empty, or holds the beginning of its command.
  if (activeSlashFlow && !belongsToFlow(text, active, activeSlashFlow.command)) closeFlow();

  /** Puts the text in the place of the command that is being written, else of the whole draft. */
  const fillComposerFromSlash = (command: string, { suppressMenu = false } = {}) => {
    const now = draft.read();
    // "fix /mo" keeps "fix " and gets the command behind it. Without a command being written the
    // start is 0, and the whole draft is replaced.
    const filled = now.slice(0, extractActiveSlashQuery(now)?.start ?? 0) + command;
    draft.write(filled);
    // Closing is tied to the exact text just written, so the menu doesn't open for it but returns
    // with further typing.
    closeFor(suppressMenu ? filled : undefined);
    focusComposer();
  };
  const fillAndClose = (command: string) => {
    closeFlow();
    fillComposerFromSlash(command, { suppressMenu: true });
  };
  /** Behind other words it would call nothing. It takes the place of a skill that stands at the head already. */
  const leadWith = ({ command }: SlashCommandEntry, written: string) => {
    // With "/skill:b" chosen, "/skill:a fix it" becomes "/skill:b fix it". Only blanks and tabs
    // behind the old skill go; line breaks stay.
    const next = `${command} ${written.replace(/^\s*\/skill:\S+[ \t]*/, '')}`;
    draft.write(next);
    closeFlow();
    closeFor(next);
    focusComposer();
  };
  const clearAnd = (act: () => void) => {
    resetSlashUi();
    // Emptied before the action runs: the model and login actions may flush the draft ahead of
    // their request, and the command's text must not be what gets stored.
    draft.write('');
    act();
  };

  const openOptionFlow = (command: SlashCommandEntry) => {
    // Emptying the draft would lose the words before the command, so here it is only filled in.
    // The menu isn't suppressed, and the completed command can offer its options from the draft.
    if (active && !active.isPrimary) {
      closeFlow();
      fillComposerFromSlash(command.command);
      return;
    }
    // Has to come before the flow is set, because it clears the flow.
    resetSlashUi();
    setActiveSlashFlow({ command });
    draft.write('');
    focusComposer();
  };

  // The mode matters only in the last cases: Enter runs the command if it can be submitted, Tab
  // and a click just fill it in.
  const applySlashCommandSelection = (entry: SlashCommandEntry, mode: 'tab' | 'enter' | 'click') => {
    const { submitCommand, openSettings, openTree } = actions;
    const { kind, submitMode, command } = entry;
    const template = t(entry.template);
    // The order counts. The cases that clear the draft come after those for a command behind other
    // words, so these words are never thrown away. A runtime command moves to the head instead,
    // with the words behind it.
    if (submitMode === 'pick-option') openOptionFlow(entry);
    else if (kind === 'runtime' && active && !active.isPrimary) leadWith(entry, draft.read().slice(0, active.start));
    else if (active && !active.isPrimary) fillAndClose(submitMode === 'prefill' ? template : command);
    else if (kind === 'settings') clearAnd(() => openSettings());
    else if (kind === 'scoped-models') clearAnd(() => openSettings('models'));
    else if (kind === 'tree' && openTree) clearAnd(openTree);
    else if (submitMode === 'prefill') fillAndClose(template);
    else if (mode === 'enter' && submitCommand) clearAnd(() => submitCommand(command));
    else fillAndClose(command);
  };

  const applySlashOptionSelection = ({ value, providerId }: SlashOption) => {
    if (!activeSlashOptionCommand) return;
    const { kind, command } = activeSlashOptionCommand;
    // Behind other words the choice is written out as command and value. In a flow the draft is
    // empty and active undefined, so the action runs.
    if (active && !active.isPrimary) fillAndClose(`${command} ${value}`);
    else if (kind === 'model' && providerId) clearAnd(() => actions.setModel(providerId, value));
    else if (kind === 'thinking') clearAnd(() => actions.setThinkingLevel(value));
    else if (kind === 'login') clearAnd(() => actions.loginProvider(value));
    else if (kind === 'logout') clearAnd(() => actions.logoutProvider(value));
  };

  // Answers true when the key is used up. While no menu shows, every key is left to the caller.
  const handleSlashKeyDown = (event: KeyboardEvent): boolean => {
    if (!showSlashMenu && !showSlashOptionMenu) return false;
    const { key } = event;
    if (key === 'Escape') {
      // What was typed stays, and its menu closed.
      resetSlashUi();
      // After resetSlashUi, which lifts the closing; the other way round the menu would open again
      // at once.
      if (active) closeFor(text);
    } else if (key === 'ArrowDown' || key === 'ArrowUp') {
      const step = key === 'ArrowDown' ? 1 : -1;
      if (showSlashOptionMenu) setSelectedOptionIndex(nextMenuIndex(selectedOptionIndex, step, slashOptions.length));
      else setSelectedIndex(nextMenuIndex(selectedIndex, step, slashSuggestions.length));
    } else if ((key === 'Tab' || key === 'Enter') && selectedSlashOption) {
      applySlashOptionSelection(selectedSlashOption);
    } else if ((key === 'Tab' || key === 'Enter') && selectedSlashCommand) {
      applySlashCommandSelection(selectedSlashCommand, key === 'Tab' ? 'tab' : 'enter');
    } else {
      // Enter and Tab also end here when the model menu has no options, and the caller goes on
      // with them.
      return false;
    }
    event.preventDefault();
    return true;
  };

  const insertSkillFromMenu = (entry: SlashCommandEntry) => {
    // Looked up by id in the present skills, as the entry may come from an older list. The whole
    // draft stays behind the skill.
    if (!running && availableSkills.some(({ id }) => id === entry.id)) leadWith(entry, draft.read());
  };

  return {
    slashSections,
    slashSuggestions,
    showSlashMenu,
    showSlashOptionMenu,
    selectedSlashCommand,
    selectedSlashOption,
    slashOptions,
    slashOptionEmptyState: emptyStateOf(activeSlashOptionCommand, slashOptions, runtime, modelRuntime),
    activeSlashFlow,
    activeSlashOptionCommand,
    availableSkills,
    applySlashCommandSelection,
    applySlashOptionSelection,
    handleSlashKeyDown,
    insertSkillFromMenu,
    fillComposerFromSlash,
    resetSlashUi,
  };
}

function withoutManaged(sections: readonly SlashSection[]): readonly SlashSection[] {
  // Sections left without items go too, so no empty group remains.
  return sections
    .map((section) => ({ ...section, items: section.items.filter(({ kind }) => !managedKinds.has(kind)) }))
    .filter(({ items }) => items.length > 0);
}

function belongsToFlow(text: string, active: ActiveSlashQuery | undefined, command: SlashCommandEntry): boolean {
  // Only lengths are compared: for a command of 6 characters, a query of 3 keeps the flow and one
  // of 7 ends it. Without a slash word, anything but white space ends it.
  return active ? active.query.trim().length <= command.command.length : text.trim() === '';
}

function emptyStateOf(
  command: SlashCommandEntry | undefined,
  slashOptions: readonly SlashOption[],
  runtime: RuntimeSnapshot | undefined,
  modelRuntime: RuntimeSnapshot | undefined,
): SlashEmptyState | undefined {
  // Only a model command without options takes its words from the onboarding state, which is
  // derived here without a chosen model.
  if (command?.kind !== 'model' || slashOptions.length > 0) return slashOptionEmptyState(command, runtime);
  const { emptyModelTitle, emptyModelDescription } = deriveModelOnboardingState(modelRuntime, {});
  return { title: emptyModelTitle, description: emptyModelDescription };
}
