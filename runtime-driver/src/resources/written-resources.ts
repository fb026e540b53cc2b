import { join } from 'node:path';
import type { PromptResource } from '../internal.ts';
import { findPrompts } from './prompts.ts';
import { type FoundSkill, findSkills } from './skills.ts';

export interface ResourceFolder {
  folder: string;
  /** The project whose folder it is; nothing for the user's own. */
  within?: string | undefined;
}

/** What is written for agents, and read to know what there is. */
export interface WrittenResources {
  skills: readonly FoundSkill[];
  prompts: readonly PromptResource[];
}

/** Some hundred times what anybody writes by hand. */
const MOST_CHARACTERS = 10_000_000;

export async function readWrittenResources({ folder, within }: ResourceFolder): Promise<WrittenResources> {
  const [skills, prompts] = await Promise.all([
    findSkills(join(folder, 'skills'), within),
    findPrompts(join(folder, 'prompts'), within),
  ]);
  const texts = [...skills.map(({ description }) => description), ...prompts.map(({ text }) => text)];
  const characters = texts.reduce((sum, text) => sum + text.length, 0);
  if (characters > MOST_CHARACTERS) throw new Error(`The skills and prompts in ${folder} are too long to be used.`);
  return { skills, prompts };
}
