/*
 * Learns, for each workspace, which extension commands work in the application and which need a
 * terminal. A session's pending command links the two reports: a compatibility issue that arrives
 * while it runs marks it as blocked, and finishing it then leaves that finding alone. The findings
 * live in a nested map on the store, are pruned against a runtime snapshot, and are turned into
 * sorted lists and back for keeping.
 */
import type { CommandCompatibilityRecord } from '../../common/extension-ui.ts';
import type { RuntimeSnapshot, SessionCommand } from '../../common/runtime.ts';
import type { SessionRef } from '../../common/state.ts';
import type { ExtensionCompatibilityIssue } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from './store.ts';
import type { PendingRuntimeCommand } from './session-memory.ts';

/** What was learned about commands, by workspace and command. */
type LearnedCompatibility = Map<string, Map<string, CommandCompatibilityRecord>>;

/**
 * Undefined means that nothing was learned yet, not that the command is unsupported.
 */
export function getLearnedRuntimeCommandCompatibility(
  store: DesktopAppStore,
  workspaceId: string,
  command: SessionCommand,
): CommandCompatibilityRecord | undefined {
  return store.extensionCommandCompatibilityByWorkspace
    .get(workspaceId)
    ?.get(compatibilityKey(command.sourceInfo.path, command.name));
}

/**
 * Ends the command in flight. One that completed without asking for a terminal is learned as working; one that
 * failed says nothing about where it works.
 */
export function finishRuntimeCommandExecution(
  store: DesktopAppStore,
  session: SessionRef,
  outcome: 'completed' | 'failed',
  timestamp: string = new Date().toISOString(),
): PendingRuntimeCommand | undefined {
  const { live } = store.sessions.of(session);
  const pending = live.pendingCommand;
  // Cleared whatever the outcome, so a second finish finds no command and learns nothing.
  live.pendingCommand = undefined;
  // A blocked command may still complete. Without the check on `blockedMessage`, its terminal-only
  // record would be replaced by a supported one, since both have the same key.
  if (pending && !pending.blockedMessage && outcome === 'completed') {
    learn(store, session.workspaceId, {
      commandName: pending.command.name,
      extensionPath: pending.command.sourceInfo.path,
      status: 'supported',
      message: 'Observed working in corvelane.',
      capability: 'gui-safe',
      updatedAt: timestamp,
    });
  }
  return pending;
}

/** An extension asked for something that the application can't show. */
export function reportExtensionCompatibilityIssue(
  store: DesktopAppStore,
  session: SessionRef,
  issue: ExtensionCompatibilityIssue,
  timestamp: string,
): void {
  const memory = store.sessions.of(session);
  const { pendingCommand: pending, reportedIssues } = memory.live;
  // While a command is pending, the issue is put down to that command, and the session's error
  // names it instead of showing the issue's own message.
  if (pending) {
    const { name, sourceInfo } = pending.command;
    const label = formatCapabilityLabel(issue.capability);
    const message = `/${name} requires terminal-only ${label} and is not supported in Corvelane yet. Use the agent CLI in the terminal for this command.`;
    // The mark that finishRuntimeCommandExecution checks; it has to be set before the command
    // ends.
    memory.live.pendingCommand = { ...pending, blockedMessage: message };
    memory.error = { message };
    learn(store, session.workspaceId, {
      commandName: name,
      extensionPath: sourceInfo.path,
      status: 'terminal-only',
      message,
      capability: issue.capability,
      updatedAt: timestamp,
    });
    return;
  }
  // With no command to blame, nothing is learned; the issue only becomes the session's error.
  const { extensionPath = '<unknown>', eventName = '<unknown>', capability } = issue;
  const fingerprint = `${extensionPath}:${eventName}:${capability}`;
  // Each combination of extension, event and capability is shown once for as long as the set keeps
  // it, so a repeated event doesn't bring the error back.
  if (reportedIssues.has(fingerprint)) return;
  reportedIssues.add(fingerprint);
  memory.error = { message: issue.message };
}

function learn(store: DesktopAppStore, workspaceId: string, record: CommandCompatibilityRecord): void {
  const learned = store.extensionCommandCompatibilityByWorkspace;
  // The first record of a workspace creates its map. A later record for the same command replaces
  // the earlier one.
  const records = learned.get(workspaceId) ?? new Map();
  learned.set(workspaceId, records.set(compatibilityKey(record.extensionPath, record.commandName), record));
}

const capabilityLabels = new Map([
  ['custom', 'custom UI'],
  ['onTerminalInput', 'terminal input'],
  ['setEditorComponent', 'custom editor UI'],
  ['setFooter', 'footer UI'],
  ['setHeader', 'header UI'],
]);

/**
 * A capability without a label is split at its capitals: `openFilePicker` becomes "open file
 * picker".
 */
export function formatCapabilityLabel(capability: string): string {
  return capabilityLabels.get(capability) ?? capability.replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase();
}

/** Drops what was learned of commands that the workspace's extensions no longer offer. */
export function pruneCompatibilityForRuntimeSnapshot(learned: LearnedCompatibility, runtime: RuntimeSnapshot): void {
  const { workspaceId } = runtime.workspace;
  const records = learned.get(workspaceId);
  if (!records) return;
  const commandsByPath = new Map(runtime.extensions.map((extension) => [extension.path, extension.commands]));
  // A Map allows the current entry to be deleted during its iteration; the remaining ones are
  // still visited.
  for (const [key, { extensionPath, commandName }] of records) {
    // The part before the first colon is what extensions list, so `review:2` is looked up as
    // `review`. A name that begins with a colon is looked up whole.
    const baseName = commandName.split(':', 1)[0] || commandName;
    // An extension that is gone from the snapshot has no command list, so all its records go too.
    if (!commandsByPath.get(extensionPath)?.includes(baseName)) records.delete(key);
  }
  // Keeps a workspace without records from being written out as an empty list.
  if (records.size === 0) learned.delete(workspaceId);
}

/** The records in a fixed order, as the state and the UI state file hold them. */
export function serializeCompatibilityByWorkspace(
  learned: LearnedCompatibility,
): Record<string, CommandCompatibilityRecord[]> {
  const lists = [...learned].map(([workspaceId, records]) => [workspaceId, [...records.values()].toSorted(byCommand)]);
  return Object.fromEntries(lists);
}

/**
 * The path decides first; equal paths compare as 0, which lets the name decide.
 */
function byCommand(left: CommandCompatibilityRecord, right: CommandCompatibilityRecord): number {
  return left.extensionPath.localeCompare(right.extensionPath) || left.commandName.localeCompare(right.commandName);
}

export function restoreCompatibilityByWorkspace(
  persisted: Readonly<Record<string, readonly CommandCompatibilityRecord[]>>,
): LearnedCompatibility {
  const learned: LearnedCompatibility = new Map();
  for (const [workspaceId, records] of Object.entries(persisted)) {
    // The key is made of both fields, so a record that lacks one can't be filed and is dropped.
    const usable = records.filter((record) => record.commandName && record.extensionPath);
    // If two records share a key, the later one in the list wins.
    const entries = usable.map(
      (record) => [compatibilityKey(record.extensionPath, record.commandName), record] as const,
    );
    if (entries.length > 0) learned.set(workspaceId, new Map(entries));
  }
  return learned;
}

/**
 * Learning, looking up and restoring must all build the key here, or records would not be found
 * again.
 */
function compatibilityKey(extensionPath: string, commandName: string): string {
  return `${extensionPath}::${commandName}`;
}
