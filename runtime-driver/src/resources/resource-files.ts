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

export async function findResources(
  home: string,
  { path }: WorkspaceRef,
  pack: readonly BuiltinSkill[],
): Promise<FoundResources> {
  const places = [
    { folder: home, instructions: home, scope: 'user' as const },
    ...(path === home ? [] : [{ folder: join(path, '.corvelane'), instructions: path, scope: 'project' as const }]),
  ];
  const found = await Promise.all(
    places.map(async ({ folder, instructions, scope }) => {
      const file = join(instructions, 'AGENTS.md');
      const [skills, extensions, prompts, text] = await Promise.all([
        findSkills(join(folder, 'skills'), scope),
        findExtensions(join(folder, 'extensions'), scope),
        findPrompts(join(folder, 'prompts'), scope),
        readText(file).catch(() => ''),
      ]);
      return { skills, extensions, prompts, contextFiles: text.trim() ? [{ path: file, text, scope }] : [] };
    }),
  );
  return {
    skills: [...fromPack(pack), ...found.flatMap((place) => place.skills)],
    extensions: found.flatMap((place) => place.extensions),
    prompts: found.flatMap((place) => place.prompts),
    contextFiles: found.flatMap((place) => place.contextFiles),
  };
}
