import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../caught-errors.ts';
import type { PromptResource } from '../internal.ts';
import type { ReadingWork } from '../reading-work.ts';
import { readText } from '../text-encoding.ts';
import type { BuiltinSkill, WorkspaceRef } from '../types.ts';
import { findExtensions } from './extensions.ts';
import type { FoundExtension } from './extensions.ts';
import { fromPack } from './skills.ts';
import type { FoundSkill } from './skills.ts';
import { readWrittenResources, type WrittenResources } from './written-resources.ts';

/** What a home or a project holds for agents, whatever of it is switched on. */
export interface FoundResources {
  skills: readonly FoundSkill[];
  extensions: readonly FoundExtension[];
  prompts: readonly PromptResource[];
  /** Standing instructions, the user's first. */
  contextFiles: readonly { path: string; text: string; scope: 'project' | 'user' }[];
  /** Why the skills and prompts of a project are missing. */
  problem?: { path: string; message: string };
}

type Reading = Pick<ReadingWork, 'readResources'>;

/** `user` is what was found in the home before, which is the same for every project. */
export async function findResources(
  home: string,
  { path }: WorkspaceRef,
  pack: readonly BuiltinSkill[],
  reading: Reading,
  user: Promise<FoundResources> = findUserResources(home, pack),
): Promise<FoundResources> {
  if (path === home) return user;
  const [own, project] = await Promise.all([user, findInProject(path, reading)]);
  return {
    skills: joined(own.skills, project.skills),
    extensions: joined(own.extensions, project.extensions),
    prompts: joined(own.prompts, project.prompts),
    contextFiles: joined(own.contextFiles, project.contextFiles),
    ...(project.problem && { problem: project.problem }),
  };
}

export async function findUserResources(home: string, pack: readonly BuiltinSkill[]): Promise<FoundResources> {
  const found = await findIn(home, home, 'user', () => readWrittenResources({ folder: home }));
  return { ...found, skills: [...fromPack(pack), ...found.skills] };
}

async function findInProject(path: string, reading: Reading): Promise<FoundResources> {
  const folder = join(path, '.corvelane');
  let problem: FoundResources['problem'];
  const found = await findIn(folder, path, 'project', async () => {
    // Most projects have none, and no start should wait for a process that has nothing to read.
    if (!['skills', 'prompts'].some((name) => existsSync(join(folder, name)))) return nothing;
    return reading.readResources({ folder, within: path }).catch((error: unknown) => {
      problem = { path: folder, message: messageOf(error) };
      return nothing;
    });
  });
  return { ...found, ...(problem && { problem }) };
}

const nothing: WrittenResources = { skills: [], prompts: [] };

async function findIn(
  folder: string,
  instructions: string,
  scope: 'project' | 'user',
  readWritten: () => Promise<WrittenResources>,
): Promise<FoundResources> {
  const file = join(instructions, 'AGENTS.md');
  const within = scope === 'project' ? instructions : undefined;
  const [written, extensions, text] = await Promise.all([
    readWritten(),
    findExtensions(join(folder, 'extensions'), scope),
    readText(file, { within }).catch(() => ''),
  ]);
  return { ...written, extensions, contextFiles: text.trim() ? [{ path: file, text, scope }] : [] };
}

/** Most projects add nothing: theirs is then the user's list itself, by which it is known as the same. */
function joined<Item>(own: readonly Item[], project: readonly Item[]): readonly Item[] {
  return project.length === 0 ? own : [...own, ...project];
}
