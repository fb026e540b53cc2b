/*
 * Turns the remembered UI state into the text of its file and back. Writing is a plain JSON dump
 * with a version number. Reading treats the file as untrusted: each member passes through its own
 * reader, which answers `undefined` for what it can't use, and `present` then drops those members.
 * Separately, `isSound` checks the drafts, pins and orders in the raw value, because losing one of
 * them is worth a copy of the file and a message to the user.
 */
import { copyFile } from 'node:fs/promises';
import { isRecord } from '../../common/read-json.ts';
import type { CommandCompatibilityRecord } from '../../common/extension-ui.ts';
import type { OrchestrationChild } from '../../common/orchestration.ts';
import type { ModelSettingsSnapshot } from '../../common/runtime.ts';
import {
  type AppLanguage,
  appLanguages,
  type ModelSettingsScopeMode,
  type NotificationPreferences,
  type ThemeMode,
  themeModes,
  type ThemePresetId,
  themePresetIds,
} from '../../common/preferences.ts';
import { type AppView, appViews } from '../../common/state.ts';
import { readPersistedChild } from './child-threads/persisted-children.ts';
import { readJsonWithBackup } from '../../base/atomic-json.ts';
import { listOf, oneOf, present, text, textRecord, texts } from './value-readers.ts';

/**
 * Only written: the reader below doesn't look at it, so a member whose shape changes needs a
 * reader that copes with the old shape too.
 */
const VERSION = 16;

/** What is remembered between runs; an absent member keeps the initial value. */
export interface UiStatePayload {
  selectedWorkspaceId?: string;
  selectedSessionId?: string;
  activeView?: AppView;
  /**
   * Reads back as an empty string when it is absent or no text, so any file that holds an object
   * yields this member.
   */
  composerDraft?: string;
  composerDraftsBySession?: Record<string, string>;
  extensionCommandCompatibilityByWorkspace?: Record<string, readonly CommandCompatibilityRecord[]>;
  lastViewedAtBySession?: Record<string, string>;
  pinnedAtBySession?: Record<string, string>;
  pinnedSessionOrder?: readonly string[];
  workspaceOrder?: readonly string[];
  sidebarCollapsed?: boolean;
  orchestrationChildren?: readonly OrchestrationChild[];
}

/** With what earlier versions kept here: preferences now live in the configuration, attachments in files of their own. */
export interface PersistedUiState extends UiStatePayload {
  notificationPreferences?: Partial<NotificationPreferences>;
  language?: AppLanguage;
  integratedTerminalShell?: string;
  modelSettingsScopeMode?: ModelSettingsScopeMode;
  appGlobalModelSettings?: ModelSettingsSnapshot;
  enableTransparency?: boolean;
  themeMode?: ThemeMode;
  themePresetId?: ThemePresetId;
  /**
   * The entries are only checked to be objects; whoever takes them over has to check their fields.
   */
  composerAttachmentsBySession?: Record<string, readonly unknown[]>;
}

export function serializeUiState(payload: UiStatePayload): string {
  // `version` comes after the spread, so a member of that name in the payload can't replace it.
  // Members that are `undefined` are left out by `JSON.stringify`.
  return `${JSON.stringify({ ...payload, version: VERSION }, undefined, 2)}\n`;
}

/**
 * Reads a file of any version member by member: one bad member never spoils the others. Never fails. `report` tells the user
 * when something is lost, and then the file is kept.
 */
export async function readPersistedUiState(
  path: string,
  report: (problem: string) => void = () => undefined,
): Promise<PersistedUiState> {
  const { value, corrupted, recovered } = await readJsonWithBackup(path);
  if (corrupted) {
    const outcome = recovered ? 'recovered from backup' : 'no usable backup, starting from empty state';
    console.error(`[app-store] corrupt ui-state at ${path} — ${outcome}`);
  }
  // Without a value, only corruption is reported, so a start with neither stays silent. With a
  // value, its soundness alone decides: a sound state recovered from the backup is logged above
  // but not reported.
  if (value === undefined ? corrupted : !isSound(value)) {
    const kept = `${path}.damaged`;
    // The copy is awaited, so it is done before the caller gets the state and could save over the
    // file. It replaces an earlier `.damaged` copy. The catch keeps a failing copy from rejecting
    // the whole read.
    await copyFile(path, kept).catch((error: unknown) => console.error(`[app-store] ${path} could not be kept`, error));
    report(
      `Some drafts, or the order of your projects and conversations, could not be read. The damaged file was kept: ${kept}`,
    );
  }
  if (!isRecord(value)) return {};
  // Members that can't be read must be missing rather than `undefined`, or spreading the result
  // over initial values would erase them. The former members share no name with those above, so
  // spreading them last overwrites nothing.
  return present({
    selectedWorkspaceId: text(value['selectedWorkspaceId']),
    selectedSessionId: text(value['selectedSessionId']),
    activeView: oneOf(appViews, value['activeView']),
    composerDraft: text(value['composerDraft']) ?? '',
    composerDraftsBySession: textRecord(value['composerDraftsBySession']),
    extensionCommandCompatibilityByWorkspace: recordOfLists(
      value['extensionCommandCompatibilityByWorkspace'],
      readCompatibilityRecord,
    ),
    lastViewedAtBySession: textRecord(value['lastViewedAtBySession']),
    pinnedAtBySession: textRecord(value['pinnedAtBySession']),
    pinnedSessionOrder: texts(value['pinnedSessionOrder']),
    workspaceOrder: texts(value['workspaceOrder']),
    sidebarCollapsed: flag(value['sidebarCollapsed']),
    orchestrationChildren: listOf(value['orchestrationChildren'], readPersistedChild),
    ...readFormerMembers(value),
  });
}

/** Whether all that the user has written or arranged can be read. */
function isSound(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const isText = (entry: unknown) => typeof entry === 'string';
  // An absent member is fine, but `null` is not, since only `undefined` is let through.
  const are = (names: readonly string[], isRight: (member: unknown) => boolean) =>
    names.every((name) => value[name] === undefined || isRight(value[name]));
  // Other members, such as the selected session, are dropped without a word when they are bad. An
  // order of `["a", 3]` counts as damaged here, while the reader still restores `["a"]`.
  return (
    are(['composerDraft'], isText) &&
    are(['pinnedSessionOrder', 'workspaceOrder'], (list) => Array.isArray(list) && list.every(isText)) &&
    are(
      ['composerDraftsBySession', 'pinnedAtBySession'],
      (record) => isRecord(record) && Object.values(record).every(isText),
    )
  );
}

/**
 * `UiStatePayload` lists none of these, so a payload built from its members alone loses them at
 * the next write. They have to be taken over before that.
 */
function readFormerMembers(value: Record<string, unknown>): PersistedUiState {
  return present({
    notificationPreferences: readNotificationPreferences(value['notificationPreferences']),
    language: oneOf(appLanguages, value['language']),
    integratedTerminalShell: text(value['integratedTerminalShell']),
    modelSettingsScopeMode: oneOf(['per-repo', 'app-global'], value['modelSettingsScopeMode']),
    appGlobalModelSettings: readModelSettings(value['appGlobalModelSettings']),
    enableTransparency: flag(value['enableTransparency']),
    themeMode: oneOf(themeModes, value['themeMode']),
    themePresetId: oneOf(themePresetIds, value['themePresetId']),
    composerAttachmentsBySession: recordOfLists(value['composerAttachmentsBySession'], (entry) =>
      isRecord(entry) ? entry : undefined,
    ),
  });
}

function readNotificationPreferences(value: unknown): Partial<NotificationPreferences> | undefined {
  if (!isRecord(value)) return undefined;
  const preferences = present({
    backgroundCompletion: flag(value['backgroundCompletion']),
    backgroundFailure: flag(value['backgroundFailure']),
    attentionNeeded: flag(value['attentionNeeded']),
  });
  // An empty object would look like stored preferences, so it becomes nothing. `{
  // backgroundFailure: true, attentionNeeded: "yes" }` keeps just the first flag.
  return Object.keys(preferences).length > 0 ? preferences : undefined;
}

function readModelSettings(value: unknown): ModelSettingsSnapshot | undefined {
  if (!isRecord(value)) return undefined;
  // Unlike the notification preferences, an empty object still gives a snapshot, with
  // `enabledModelPatterns` as an empty list.
  return present({
    defaultProvider: text(value['defaultProvider']),
    defaultModelId: text(value['defaultModelId']),
    defaultThinkingLevel: text(value['defaultThinkingLevel']),
    enabledModelPatterns: texts(value['enabledModelPatterns']) ?? [],
  });
}

function readCompatibilityRecord(value: unknown): CommandCompatibilityRecord | undefined {
  if (!isRecord(value)) return undefined;
  const { commandName, extensionPath, status, message, capability, updatedAt } = value;
  const hasTexts =
    typeof commandName === 'string' &&
    typeof extensionPath === 'string' &&
    typeof message === 'string' &&
    typeof capability === 'string' &&
    typeof updatedAt === 'string';
  // All or nothing: one missing text or another status drops this record, while its neighbours in
  // the list stay.
  if (!hasTexts || (status !== 'supported' && status !== 'terminal-only')) return undefined;
  return { commandName, extensionPath, status, message, capability, updatedAt };
}

/** The lists of an object, without entries that can't be read and without lists that are then empty. */
function recordOfLists<Entry>(
  value: unknown,
  read: (entry: unknown) => Entry | undefined,
): Record<string, Entry[]> | undefined {
  if (!isRecord(value)) return undefined;
  // A member that is no list counts as empty. With the attachment reader, `{ a: [1, { n: 1 }], b:
  // "x" }` becomes `{ a: [{ n: 1 }] }`.
  const lists = Object.entries(value)
    .map(([key, entries]) => [key, listOf(entries, read) ?? []] as const)
    .filter(([key, entries]) => key !== '' && entries.length > 0);
  return lists.length > 0 ? Object.fromEntries(lists) : undefined;
}

function flag(value: unknown): boolean | undefined {
  // No conversion: `"true"` and `1` are dropped, while `false` is a real value and survives
  // `present`.
  return typeof value === 'boolean' ? value : undefined;
}
