/*
 * Carries out the application's own slash commands and the choices of model and thinking level
 * made in the window's menu. Both ways use the same functions to change the driver and the known
 * configuration, and both end in finishInTimeline, which adds a row, updates the session's record
 * and publishes the result. A typed command also clears its text from the composer. Compaction
 * differs: the call returns while the summary is still being made, and the rest follows through
 * the store's queue.
 */
import { publishSelectedTranscriptFor } from '../store/publishing.ts';
import { schedulePersistUiState } from '../store/persistence.ts';
import { reloadTranscriptFromDriver } from '../store/session-loading.ts';
import { refreshSessionCommands } from '../store/session-commands.ts';
import { clearExtensionUiForSession } from '../store/extension-ui.ts';
import type { SessionCommand, SessionConfig } from '../../common/runtime.ts';
import { resolveRuntimeSlashCommand } from '../../common/runtime-commands.ts';
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { changed } from '../../common/changed.ts';
import { isManagedMode, managedModelsError } from '../store/managed-mode.ts';
import { previewFromTranscript, replaceSessionRecord } from '../store/session-records.ts';
import { ensureRuntimeLoaded } from '../store/runtimes.ts';
import { refuseSilentFolder } from '../store/silent-folders.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { makeActivityItem } from '../store/timeline.ts';
import { composerContentsOf, EMPTY_COMPOSER, giveBack, replaceComposerContents } from './composer-drafts.ts';
import {
  type ComposerCommand,
  incompleteComposerCommandMessage,
  parseComposerCommand,
} from './parse-composer-command.ts';
import { withError, withErrorHandling } from '../store/errors.ts';

/** Runs a text that is a command of the application. Nothing when it is none: then it is a message for the agent. */
export async function runComposerCommand(
  store: DesktopAppStore,
  session: SessionRef,
  text: string,
): Promise<DesktopAppState | undefined> {
  // Refused before parsing, so incomplete forms are caught too. The name must end there: '/model'
  // and '/model x' match, '/models' does not.
  if (isManagedMode() && /^\/(model|thinking)(\s|$)/.test(text)) return withError(store, managedModelsError());
  const command = parseComposerCommand(text);
  if (!command) {
    const hint = incompleteComposerCommandMessage(text);
    // Without a hint the text is no command at all, and undefined tells the caller so. With one,
    // it is a command that lacks something, and the hint becomes the error.
    return hint === undefined ? undefined : withError(store, new Error(hint));
  }
  if (command.type === 'tree') return withError(store, new Error('Unsupported slash command: /tree'));
  // Not wrapped in withErrorHandling like the commands below: a failed summary turns up after this
  // call has returned, and startCompaction deals with it.
  if (command.type === 'compact') return startCompaction(store, session, text, command.customInstructions);
  if (command.type === 'reload') return withErrorHandling(store, () => reload(store, session));
  return withErrorHandling(store, async () => {
    const label = await runCommand(store, session, command);
    // Only a rename changes the title in the list; for other commands undefined leaves it as it
    // is.
    const title = command.type === 'name' ? command.title : undefined;
    return finishComposerCommand(store, session, label, { title });
  });
}

/** Answers what the timeline says about it. */
async function runCommand(
  store: DesktopAppStore,
  session: SessionRef,
  command: Exclude<ComposerCommand, { type: 'tree' | 'compact' | 'reload' }>,
): Promise<string> {
  switch (command.type) {
    case 'model':
      return changeModel(store, session, command.provider, command.modelId);
    case 'thinking':
      return changeThinkingLevel(store, session, command.thinkingLevel);
    case 'status':
      return formatSessionConfigStatus(store.sessions.of(session).config);
    case 'session':
      return describeSession(store, session);
    case 'name':
      // Comes before the rename, so that no automatic title is still pending when the chosen one
      // is set.
      store.clearPendingAutoTitle(session);
      await store.driver.renameSession(session, command.title);
      return `Renamed to ${command.title}`;
  }
}

async function reload(store: DesktopAppStore, session: SessionRef): Promise<DesktopAppState> {
  refuseSilentFolder(store, session);
  // Comes before the reload; afterwards it could also remove what the newly loaded extensions have
  // put up.
  clearExtensionUiForSession(store, session);
  await store.driver.reloadSession(session);
  await refreshSessionCommands(store, session);
  return finishComposerCommand(store, session, 'Reloaded skills and extensions');
}

/** The model's summary takes its time: it is awaited outside the request queue, and its result applied inside. */
async function startCompaction(
  store: DesktopAppStore,
  session: SessionRef,
  text: string,
  customInstructions: string | undefined,
): Promise<DesktopAppState> {
  // Deliberately not awaited. If the summary or the queued step after it fails, the catch at the
  // end gives the typed text back to the composer together with the error.
  void store.driver
    .compactSession(session, customInstructions)
    .then(() =>
      store.runQueued(async () => {
        // Reading the transcript replaces it, so the row has to be added afterwards or it would be
        // lost at once.
        await reloadTranscriptFromDriver(store, session);
        return finishInTimeline(store, session, 'Summarized the earlier part');
      }),
    )
    .catch((error: unknown) => giveBack(store, session, { ...EMPTY_COMPOSER, draft: text }, error));
  // The text leaves the composer while the summary is still being made, so the user can go on
  // writing.
  await clearCommand(store, session);
  return store.emit();
}

/** Only the command's own text goes: files that were attached meanwhile belong to the next message. */
function clearCommand(store: DesktopAppStore, session: SessionRef): Promise<void> {
  return replaceComposerContents(store, session, { ...composerContentsOf(store, session), draft: '' }, 'command');
}

/** Ends a command that was typed: its text leaves the composer, and the timeline tells what happened. */
async function finishComposerCommand(
  store: DesktopAppStore,
  session: SessionRef,
  label: string,
  options: { title?: string | undefined } = {},
): Promise<DesktopAppState> {
  // Reached only when the command has succeeded. If it throws, its text stays in the composer and
  // can be corrected.
  await clearCommand(store, session);
  return finishInTimeline(store, session, label, options);
}

function finishInTimeline(
  store: DesktopAppStore,
  session: SessionRef,
  label: string,
  options: { title?: string | undefined } = {},
): DesktopAppState {
  const key = sessionKey(session);
  appendLocalActivity(store, session, label);
  store.clearSessionError(session);
  // Taken after the row was added, so the preview comes from the transcript as it now stands. If
  // it yields none, the record keeps its old one.
  const preview = previewFromTranscript(store.sessions.at(key).transcript);
  const workspaces = replaceSessionRecord(store.state.workspaces, session, (record) =>
    changed(record, {
      title: options.title ?? record.title,
      preview: preview ?? record.preview,
      config: store.sessions.at(key).config,
    }),
  );
  // lastError belongs to what the window shows, so a command that ends in another session must not
  // clear it.
  store.changeState({ workspaces, ...(store.isSelectedSession(session) && { lastError: undefined }) });
  schedulePersistUiState(store);
  const state = store.emit();
  publishSelectedTranscriptFor(store, session);
  return state;
}

/** A row of the application's own: it is gone when the timeline is read from the driver again. */
function appendLocalActivity(store: DesktopAppStore, session: SessionRef, label: string): void {
  const memory = store.sessions.of(session);
  // A new array instead of a push, so whoever holds the earlier transcript doesn't see it change.
  memory.transcript = [...memory.transcript, makeActivityItem(label)];
}

/** Chosen in the window's menu. A message that is being written stays; a half-typed command has done its work. */
export async function setSessionModel(
  store: DesktopAppStore,
  session: SessionRef,
  provider: string,
  modelId: string,
): Promise<DesktopAppState> {
  if (isManagedMode()) return withError(store, managedModelsError());
  await store.initialize();
  // The change is awaited before finishMenuChoice is called, so a refused model leaves both the
  // draft and the timeline alone.
  return withErrorHandling(store, async () =>
    finishMenuChoice(store, session, await changeModel(store, session, provider, modelId)),
  );
}

export async function setSessionThinkingLevel(
  store: DesktopAppStore,
  session: SessionRef,
  level: string,
): Promise<DesktopAppState> {
  if (isManagedMode()) return withError(store, managedModelsError());
  await store.initialize();
  return withErrorHandling(store, async () =>
    finishMenuChoice(store, session, await changeThinkingLevel(store, session, level)),
  );
}

async function finishMenuChoice(store: DesktopAppStore, session: SessionRef, label: string): Promise<DesktopAppState> {
  const { draft } = composerContentsOf(store, session);
  // Half-typed means a lone slash word such as '/mod', or '/model' or '/thinking' with anything
  // after it, such as '/model qw'. '/fix the date' is a message and stays. A lone word may also be
  // a skill or extension command, so it is looked up, and if it is one the draft is kept.
  const isHalfTyped =
    /^\s*\/(\S*\s*$|(model|thinking)\s)/.test(draft) && !(await findRuntimeSlashCommand(store, session, draft));
  return isHalfTyped ? finishComposerCommand(store, session, label) : finishInTimeline(store, session, label);
}

/** The skill or extension command that a text calls. */
export async function findRuntimeSlashCommand(
  store: DesktopAppStore,
  session: SessionRef,
  text: string,
): Promise<SessionCommand | undefined> {
  // Without it the commands that the session lists still count.
  await ensureRuntimeLoaded(store, session.workspaceId).catch((error: unknown) =>
    console.error('[app-store] the commands of a project could not be read', error),
  );
  const commands = store.sessions.of(session).live.commands ?? [];
  // If loading failed there may be no runtime for the workspace; the session's own commands are
  // then what is left to search.
  return resolveRuntimeSlashCommand(text, store.runtimeByWorkspace.get(session.workspaceId), commands);
}

async function changeModel(
  store: DesktopAppStore,
  session: SessionRef,
  provider: string,
  modelId: string,
): Promise<string> {
  // The driver goes first: if it refuses, the known configuration still shows the model in use,
  // and no row claims a change.
  await store.driver.setSessionModel(session, { provider, modelId });
  mergeSessionConfig(store, session, { provider, modelId });
  return `Model set to ${provider}:${modelId}`;
}

async function changeThinkingLevel(
  store: DesktopAppStore,
  session: SessionRef,
  thinkingLevel: string,
): Promise<string> {
  await store.driver.setSessionThinkingLevel(session, thinkingLevel);
  mergeSessionConfig(store, session, { thinkingLevel });
  return `Thinking set to ${thinkingLevel}`;
}

function mergeSessionConfig(store: DesktopAppStore, session: SessionRef, config: SessionConfig): void {
  const known = store.sessions.of(session).config;
  // The new values lie over the known ones, so choosing a thinking level keeps provider and model,
  // and choosing a model keeps the thinking level.
  store.updateSessionConfig(session, { ...known, ...config });
}

function formatSessionConfigStatus(config: SessionConfig | undefined): string {
  // Its provider and model have names that only the program knows.
  if (isManagedMode()) return 'Your administrator chooses the model';
  // Provider and model are shown together or not at all. With both parts the answer reads 'Model
  // on-this-computer:qwen3 · Thinking high'; a missing part goes together with its separator, and
  // with neither the sentence about the default model is used.
  const parts = [
    config?.provider && config.modelId && `Model ${config.provider}:${config.modelId}`,
    config?.thinkingLevel && `Thinking ${config.thinkingLevel}`,
  ];
  return parts.filter(Boolean).join(' · ') || 'This conversation uses the default model';
}

function describeSession(store: DesktopAppStore, session: SessionRef): string {
  const record = store.findSessionRecord(session);
  const workspace = store.state.workspaces.find((candidate) => candidate.id === session.workspaceId);
  const about = `Conversation ${record?.title} · ID ${session.sessionId} · Project ${workspace?.name}`;
  // Only a running or a failed conversation gets a word about its state; for others the
  // description ends with the project.
  if (record?.status === 'running') return `${about} · Working`;
  return record?.status === 'failed' ? `${about} · Failed` : about;
}
