/*
 * Turns a text that begins with a slash into a menu of commands, and a command that needs a choice
 * into a list of options. Fixed host entries and the session's runtime commands are brought into
 * one shape, tested by one shared matcher and grouped into sections whose order depends on which
 * side has a command that begins with the query. No state is kept between calls: the runtime
 * snapshot comes in as an argument. Entries keep their untranslated titles, and the translator
 * passed in serves only to match them.
 */
import type { CommandCompatibilityRecord } from '../../../common/extension-ui.ts';
import { normalizeRuntimeCommandName, resolveRuntimeCommands } from '../../../common/runtime-commands.ts';
import type { RuntimeSkill, RuntimeSnapshot, SessionCommand } from '../../../common/runtime.ts';
import { titleCase } from '../../ui/title-case.ts';
import {
  buildModelOptions,
  buildThinkingOptions,
  MODEL_OPTIONS_EMPTY_DESCRIPTION,
  MODEL_OPTIONS_EMPTY_TITLE,
} from '../../settings/models/model-options.ts';
import type { ModelSelection } from '../models/model-onboarding.tsx';
import { buildProviderOptions } from '../../settings/models/provider-options.ts';

type HostCommandKind =
  | 'model'
  | 'thinking'
  | 'tree'
  | 'status'
  | 'login'
  | 'logout'
  | 'settings'
  | 'scoped-models'
  | 'session'
  | 'name'
  | 'compact'
  | 'reload';

/** pick-option asks for a choice, immediate acts at once, prefill lets the user go on writing. */
type SubmitMode = 'pick-option' | 'immediate' | 'prefill';

export interface SlashCommandEntry {
  id: string;
  kind: HostCommandKind | 'runtime';
  /** With its slash. */
  command: string;
  /** What a prefill puts into the composer. */
  template: string;
  title: string;
  description: string;
  submitMode: SubmitMode;
  section: 'host' | 'runtime';
  /**
   * Set on runtime entries only, as is the source label. The compatibility record is there only
   * when one was found for the command.
   */
  runtimeCommand?: SessionCommand;
  sourceLabel?: string;
  compatibility?: CommandCompatibilityRecord;
}

export interface SlashSection {
  id: SlashCommandEntry['section'];
  title: string;
  items: readonly SlashCommandEntry[];
}

export interface SlashOption {
  value: string;
  label: string;
  description: string;
  providerId?: string;
  modelId?: string;
}

export interface SlashEmptyState {
  title: string;
  description: string;
}

/**
 * Derives id, kind and command from one word: `model` gives `host:model` and `/model`. The prefix
 * keeps host ids apart from those that begin with `runtime:`. The template is the bare command
 * unless one is given, as for `name`.
 */
const hostAction = (
  kind: HostCommandKind,
  title: string,
  description: string,
  submitMode: SubmitMode,
  template = `/${kind}`,
): SlashCommandEntry => ({
  id: `host:${kind}`,
  kind,
  command: `/${kind}`,
  template,
  title,
  description,
  submitMode,
  section: 'host',
});

/**
 * The order here is the order in the menu, since filtering keeps it.
 */
const HOST_ACTION_SLASH_COMMANDS: readonly SlashCommandEntry[] = [
  hostAction('model', 'Model', 'Choose the model for this conversation', 'pick-option'),
  hostAction('thinking', 'Reasoning', 'How much the model thinks in this conversation', 'pick-option'),
  hostAction('tree', 'Tree', 'Go back to an earlier point in this conversation', 'immediate'),
  hostAction('status', 'Status', 'Show the settings of this conversation', 'immediate'),
  hostAction('login', 'Sign in', 'Sign in to a provider', 'pick-option'),
  hostAction('logout', 'Sign out', 'Sign out of a provider', 'pick-option'),
  hostAction('settings', 'Settings', 'Open model, skill, and notification settings', 'immediate'),
  hostAction('scoped-models', 'Enabled models', 'Choose which models are offered', 'immediate'),
  hostAction('session', 'Conversation', 'Show the details of this conversation', 'immediate'),
  hostAction('name', 'Rename', 'Rename this conversation', 'prefill', '/name New thread title'),
  hostAction('compact', 'Compact', 'Summarize the earlier part to make room', 'immediate'),
  hostAction('reload', 'Reload', 'Reload skills and prompts', 'immediate'),
];

/** What a composer offers for a text that begins with a slash, in the order in which it is shown. */
export function buildSlashCommandSections(
  query: string,
  runtime: RuntimeSnapshot | undefined,
  sessionCommands: readonly SessionCommand[],
  compatibility: readonly CommandCompatibilityRecord[] = [],
  { allowTreeCommand = true, t = (text) => text }: { allowTreeCommand?: boolean; t?: (text: string) => string } = {},
): readonly SlashSection[] {
  // Everything below relies on this form: ` /Model ` is sought as `/model`.
  const sought = query.trim().toLowerCase();
  const isSought = (entry: SlashCommandEntry) => matchesCommand(entry, sought, t);
  const runtimeEntries = resolveRuntimeCommands(runtime, sessionCommands)
    .map((command) => runtimeEntry(command, compatibility, runtime?.skills ?? []))
    .filter(isSought);
  const hostEntries = HOST_ACTION_SLASH_COMMANDS.filter(
    (entry) => (allowTreeCommand || entry.kind !== 'tree') && isSought(entry),
  );

  // Host entries move ahead only if one of them begins with the query and no runtime entry does.
  // For `/mod`, `/model` begins so, while a runtime `/skill:model-check` is merely found by its
  // words, so the host section comes first. A lone `/` begins every command, which leaves runtime
  // entries on top.
  const begins = ({ command }: SlashCommandEntry) => command.toLowerCase().startsWith(sought);
  const isHostFirst = hostEntries.some(begins) && !runtimeEntries.some(begins);
  const sections: readonly SlashSection[] = [
    { id: 'runtime', title: 'Skills and commands', items: runtimeEntries },
    { id: 'host', title: 'Host Actions', items: hostEntries },
  ];
  // An empty section is dropped with its heading, so a query that finds nothing gives an empty
  // array.
  return (isHostFirst ? sections.toReversed() : sections).filter(({ items }) => items.length > 0);
}

function runtimeEntry(
  runtimeCommand: SessionCommand,
  records: readonly CommandCompatibilityRecord[],
  skills: readonly RuntimeSkill[],
): SlashCommandEntry {
  const { name, source, sourceInfo } = runtimeCommand;
  // Path and name must both agree, as two extensions may each have a command of the same name. The
  // first matching record counts.
  const compatibility = records.find(
    ({ extensionPath, commandName }) => extensionPath === sourceInfo.path && commandName === name,
  );
  // The id holds the source too, so a prompt and an extension command of one name stay distinct.
  // The template ends in a space, so that arguments can be typed right after it.
  return {
    id: `runtime:${source}:${name}`,
    kind: 'runtime',
    command: `/${name}`,
    template: `/${name} `,
    // A skill has a name for people, in its own language.
    title:
      skills.find((skill) => name === `skill:${skill.name}`)?.displayName ?? formatRuntimeCommandTitle(runtimeCommand),
    description: formatRuntimeCommandDescription(runtimeCommand),
    submitMode: 'prefill',
    section: 'runtime',
    runtimeCommand,
    sourceLabel: formatRuntimeSourceLabel(runtimeCommand),
    ...(compatibility && { compatibility }),
  };
}

/**
 * A skill loses its prefix before title casing. In other names each run of separators becomes one
 * space and only the first letter is raised: `fix_all--tests` gives `Fix all tests`.
 */
function formatRuntimeCommandTitle({ name, source }: SessionCommand): string {
  if (source === 'skill' && name.startsWith('skill:')) return titleCase(name.slice('skill:'.length));
  const words = name.replace(/[:_-]+/g, ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

function formatRuntimeCommandDescription({ description, source }: SessionCommand): string {
  const own = description?.trim();
  // A description of nothing but spaces is empty after trimming and falls through to the text for
  // its source.
  if (own) return own;
  if (source === 'prompt') return 'Prompt template';
  return source === 'skill' ? 'Skill command' : 'Extension command';
}

function formatRuntimeSourceLabel({ source, sourceInfo }: SessionCommand): string {
  // A folder from the other side may hold one that bears the name of a skill that the lawyer knows.
  if (source === 'skill') return sourceInfo.scope === 'project' ? 'Project skill' : 'Skill';
  // Only a leading prefix is cut: `extension:notes` is shown as `notes`.
  return source === 'prompt' ? 'Prompt' : sourceInfo.source.replace(/^extension:/, '');
}

/** `sought` is trimmed and in lower case. */
function matchesCommand(entry: SlashCommandEntry, sought: string, t: (text: string) => string): boolean {
  // Text without a leading slash, an empty one included, finds nothing.
  if (!sought.startsWith('/')) return false;
  // The query still has its slash here, so `/mod` finds `/model` but `/del` does not. The aliases
  // below are searched without the slash and find `Model` for `/del`.
  if (sought === '/' || entry.command.toLowerCase().includes(sought)) return true;
  // `//` leaves no words. Any alias contains the empty string, so without the check below such a
  // query would find every entry.
  const words = sought.replace(/^\/+/, '').trim();
  return (
    words !== '' &&
    [t(entry.title).toLowerCase(), ...buildSlashSearchAliases(entry)].some((alias) => alias.includes(words))
  );
}

/**
 * Further words that find an entry, in lower case. The untranslated title is among them, so it is
 * found in any display language. The source label lets `/prompt` find every prompt.
 */
function buildSlashSearchAliases(entry: SlashCommandEntry): readonly string[] {
  const name = entry.runtimeCommand?.name;
  // An alias that is missing or empty becomes an empty array, which `flatMap` drops.
  return [
    normalizeRuntimeCommandName(entry.command),
    entry.title,
    entry.sourceLabel,
    entry.compatibility?.status === 'terminal-only' ? 'terminal-only' : undefined,
    name,
    name?.replace(/^skill:/, ''),
  ].flatMap((alias) => alias?.toLowerCase() || []);
}

export function flattenSlashSections(sections: readonly SlashSection[]): readonly SlashCommandEntry[] {
  return sections.flatMap(({ items }) => items);
}

/**
 * Compares the whole query: `/Model ` is exact for `/model`, but `/model x` is not.
 */
export function isExactSlashCommand(query: string, entry: SlashCommandEntry): boolean {
  return query.trim().toLowerCase() === entry.command.toLowerCase();
}

/** What can be chosen for a command that needs a choice. */
export function slashOptionsForCommand(
  entry: SlashCommandEntry | undefined,
  runtime: RuntimeSnapshot | undefined,
  model: ModelSelection = {},
): readonly SlashOption[] {
  const providers = runtime?.providers ?? [];
  switch (entry?.kind) {
    case 'model':
      return buildModelOptions(runtime);
    case 'thinking':
      return buildThinkingOptions(runtime, model.provider, model.modelId);
    case 'login':
      return buildProviderOptions(providers, ({ oauthSupported }) => oauthSupported);
    // Only providers whose sign-in comes from one of these two sources are listed.
    case 'logout':
      return buildProviderOptions(providers, ({ authSource }) => authSource === 'oauth' || authSource === 'auth_file');
    // Also reached without an entry. The cases above are the host commands with `pick-option`;
    // another one needs its own case, or its list stays empty.
    default:
      return [];
  }
}

/**
 * Only the model list has such a text. For any other command, an empty list gives undefined.
 */
export function slashOptionEmptyState(
  entry: SlashCommandEntry | undefined,
  runtime: RuntimeSnapshot | undefined,
): SlashEmptyState | undefined {
  if (entry?.kind !== 'model' || buildModelOptions(runtime).length > 0) return undefined;
  return { title: MODEL_OPTIONS_EMPTY_TITLE, description: MODEL_OPTIONS_EMPTY_DESCRIPTION };
}

type TreeComposerCommand = { type: 'tree' } | { type: 'error'; message: string };

/** The page shows the session tree itself: this command never reaches the main process. */
export function parseTreeComposerCommand(draft: string): TreeComposerCommand | undefined {
  // Splitting at whitespace makes `/trees` a different word, which is not handled here, while
  // `/tree now` leaves `now` in `rest` and gives the error.
  const [command, ...rest] = draft.trim().split(/\s+/);
  if (command !== '/tree') return undefined;
  return rest.length > 0 ? { type: 'error', message: '/tree does not take arguments.' } : { type: 'tree' };
}
