import type { RuntimeSkill, RuntimeSnapshot, SessionCommand } from './runtime.ts';

/**
 * The slash commands that a session's agent understands: those the session lists and, while skill commands are switched
 * on, the workspace's skills. Of two with the same name the first counts.
 */
export function resolveRuntimeCommands(
  runtime: RuntimeSnapshot | undefined,
  sessionCommands: readonly SessionCommand[],
): readonly SessionCommand[] {
  if (!runtime) return sessionCommands;
  if (!runtime.settings.enableSkillCommands) return sessionCommands.filter((command) => command.source !== 'skill');
  const commands = [...sessionCommands];
  const taken = new Set(sessionCommands.map((command) => command.name));
  for (const skill of runtime.skills) {
    const name = normalizeRuntimeCommandName(skill.slashCommand);
    if (!skill.enabled || taken.has(name)) continue;
    taken.add(name);
    commands.push(commandOfSkill(name, skill, runtime.workspace.path));
  }
  return commands;
}

/** The command that a text such as "/review this contract" calls. */
export function resolveRuntimeSlashCommand(
  text: string,
  runtime: RuntimeSnapshot | undefined,
  sessionCommands: readonly SessionCommand[],
): SessionCommand | undefined {
  const line = text.trim();
  if (!line.startsWith('/')) return undefined;
  // Shift+Enter ends a command too, and so does the wide blank of Chinese keyboards.
  const name = normalizeRuntimeCommandName(line.split(/\s/, 1)[0] ?? '');
  return resolveRuntimeCommands(runtime, sessionCommands).find((command) => command.name === name);
}

export function normalizeRuntimeCommandName(name: string): string {
  return name.trim().replace(/^\/+/, '');
}

function commandOfSkill(name: string, skill: RuntimeSkill, workspacePath: string): SessionCommand {
  return {
    name,
    description: skill.description,
    source: 'skill',
    sourceInfo: {
      path: skill.filePath,
      source: skill.source,
      scope: skill.filePath.startsWith(workspacePath) ? 'project' : 'user',
      origin: 'top-level',
      baseDir: skill.baseDir,
    },
  };
}
