import type { SessionResources } from '../internal.ts';
import { readText } from '../text-encoding.ts';
import type { SessionCommand } from '../types.ts';
import type { ExtensionCommand } from './session-extensions.ts';

/** Everything that can stand behind a "/" in this session. Of two with the same name the first counts. */
export function listCommands(
  resources: SessionResources,
  extensionCommands: Iterable<ExtensionCommand>,
): SessionCommand[] {
  const commands: SessionCommand[] = [
    ...[...extensionCommands].map(({ name, description, resource }) => ({
      name,
      ...(description === undefined ? {} : { description }),
      source: resource.sourceInfo.source,
      sourceInfo: { ...resource.sourceInfo, path: resource.path },
    })),
    ...resources.prompts.map(({ name, description, filePath, sourceInfo }) => ({
      name,
      ...(description === undefined ? {} : { description }),
      source: 'prompt',
      sourceInfo: { ...sourceInfo, path: filePath },
    })),
    ...(resources.enableSkillCommands ? resources.skills : []).map(({ name, description, filePath, sourceInfo }) => ({
      name: `skill:${name}`,
      description,
      source: 'skill',
      sourceInfo: { ...sourceInfo, path: filePath },
    })),
  ];
  const names = new Set<string>();
  return commands.filter(({ name }) => !names.has(name) && names.add(name));
}

export function readCommand(text: string): { name: string; args: string } | undefined {
  const match = /^\/(\S+)\s*([\s\S]*)$/.exec(text.trim());
  return match ? { name: match[1] ?? '', args: match[2] ?? '' } : undefined;
}

/**
 * What the model reads in place of a skill or prompt command; nothing when the text is an ordinary message. A skill may
 * have been written since the resources were read, often by the agent itself: `readAnew` finds it.
 */
export async function expandCommand(
  text: string,
  resources: SessionResources,
  readAnew: () => Promise<SessionResources>,
): Promise<string | undefined> {
  const command = readCommand(text);
  if (!command) return undefined;
  const prompt = resources.prompts.find((resource) => resource.name === command.name);
  if (prompt) return fillTemplate(prompt.text, command.args);
  const skillName = resources.enableSkillCommands ? /^skill:(.+)$/.exec(command.name)?.[1] : undefined;
  if (skillName === undefined) return undefined;
  const findIn = ({ skills }: SessionResources) => skills.find(({ name }) => name === skillName);
  const skill = findIn(resources) ?? findIn(await readAnew());
  // As an ordinary message it would be answered without the rules that the lawyer counts on.
  if (!skill) throw new Error(`The skill "${skillName}" is switched off or no longer there. See Skills.`);
  const instructions = await readText(skill.filePath).catch((error: unknown) => {
    throw new Error(`The skill "${skill.name}" can't be read: ${String(error)}`);
  });
  const request = command.args ? `\n\nThe lawyer adds: ${command.args}` : '';
  return `Work by the skill "${skill.name}". Paths in it count from ${skill.baseDir}.\n\n${instructions.trim()}${request}`;
}

function fillTemplate(template: string, args: string): string {
  const words = [...args.matchAll(/"([^"]*)"|(\S+)/g)].map((match) => match[1] ?? match[2] ?? '');
  return template.replace(/\$(@|\d+)/g, (_, place: string) =>
    place === '@' ? args : (words[Number(place) - 1] ?? ''),
  );
}
