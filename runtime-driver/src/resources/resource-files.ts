import { join } from 'node:path';
import type { PromptResource } from '../internal.ts';
import { readText } from '../text-encoding.ts';
import type { BuiltinSkill, WorkspaceRef } from '../types.ts';
import { findExtensions } from './extensions.ts';
import type { FoundExtension } from './extensions.ts';
import { findPrompts } from './prompts.ts';
import { findSkills, fromPack } from './skills.ts';
import type { FoundSkill } from './skills.ts';

/** What a home or a project holds for agents, whatever of it is switched on. */
export interface FoundResources {
  skills: readonly FoundSkill[];
  extensions: readonly FoundExtension[];
  prompts: readonly PromptResource[];
  /** Standing instructions, the user's first. */
  contextFiles: readonly { path: string; text: string; scope: 'project' | 'user' }[];
}

/** `user` is what was found in the home before, which is the same for every project. */
export async function findResources(
  home: string,
  { path }: WorkspaceRef,
  pack: readonly BuiltinSkill[],
  user: Promise<FoundResources> = findUserResources(home, pack),
): Promise<FoundResources> {
  if (path === home) return user;
  const [own, project] = await Promise.all([user, findIn(join(path, '.corvelane'), path, 'project')]);
  return {
    skills: joined(own.skills, project.skills),
    extensions: joined(own.extensions, project.extensions),
    prompts: joined(own.prompts, project.prompts),
    contextFiles: joined(own.contextFiles, project.contextFiles),
  };
}

export async function findUserResources(home: string, pack: readonly BuiltinSkill[]): Promise<FoundResources> {
  const found = await findIn(home, home, 'user');
  return { ...found, skills: [...fromPack(pack), ...found.skills] };
}

async function findIn(folder: string, instructions: string, scope: 'project' | 'user'): Promise<FoundResources> {
  const file = join(instructions, 'AGENTS.md');
  const within = scope === 'project' ? instructions : undefined;
  const [skills, extensions, prompts, text] = await Promise.all([
    findSkills(join(folder, 'skills'), within),
    findExtensions(join(folder, 'extensions'), scope),
    findPrompts(join(folder, 'prompts'), within),
    readText(file, { within }).catch(() => ''),
  ]);
  return { skills, extensions, prompts, contextFiles: text.trim() ? [{ path: file, text, scope }] : [] };
}

/** Most projects add nothing: theirs is then the user's list itself, by which it is known as the same. */
function joined<Item>(own: readonly Item[], project: readonly Item[]): readonly Item[] {
  return project.length === 0 ? own : [...own, ...project];
}
