import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { SkillResource } from '../internal.ts';
import { commandName } from '../plain-name.ts';
import { liesIn } from '../regular-file.ts';
import { readText } from '../text-encoding.ts';
import type { BuiltinSkill, ConfigurationTable, RuntimeSkill } from '../types.ts';
import { type FrontMatter, readInTime } from './front-matter.ts';

/** A skill as it lies on the disk, before any setting. */
export interface FoundSkill extends Omit<SkillResource, 'sourceInfo'> {
  kind: 'builtin' | 'project' | 'user';
  /** The built-in one's name in the settings. */
  id?: string;
  version?: string;
  jurisdiction?: string;
  dependencies?: readonly string[];
  dependencyStatus?: 'ready' | 'missing';
}

/** Folders may be grouped in folders, but not without end. */
const DEPTH = 3;

/** `within` is the project whose skills they are. Those of the user may be links to anywhere. */
export async function findSkills(folder: string, within?: string, depth = DEPTH): Promise<FoundSkill[]> {
  if (within !== undefined && !(await liesIn(within, folder))) return [];
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const inner = entries.filter(
    (entry) => (entry.isDirectory() || entry.isSymbolicLink()) && !entry.name.startsWith('.'),
  );
  const found = await Promise.all(
    inner.map(async ({ name }) => {
      const baseDir = join(folder, name);
      const text = await readText(join(baseDir, 'SKILL.md'), { within }).catch(() => undefined);
      if (text !== undefined) return [describe(baseDir, text, within === undefined ? 'user' : 'project')];
      return depth > 1 ? findSkills(baseDir, within, depth - 1) : [];
    }),
  );
  return found.flat();
}

const unread: FrontMatter = {
  fields: { description: 'This skill takes too long to be read.', 'disable-model-invocation': 'true' },
  body: '',
};

function describe(baseDir: string, text: string, kind: 'project' | 'user'): FoundSkill {
  const { fields, body } = readInTime(text) ?? unread;
  const { name = '', description, version, jurisdiction } = fields;
  return {
    name: /^[^\s/]+$/.test(name) ? name : commandName(basename(baseDir)),
    ...(fields['display-name'] ? { displayName: fields['display-name'] } : {}),
    description:
      description || (body.split('\n').find((line) => line.trim() !== '') ?? '').replace(/^#+\s*/, '').trim(),
    filePath: join(baseDir, 'SKILL.md'),
    baseDir,
    disableModelInvocation: fields['disable-model-invocation'] === 'true',
    kind,
    ...(version ? { version } : {}),
    ...(jurisdiction ? { jurisdiction } : {}),
  };
}

export function fromPack(skills: readonly BuiltinSkill[]): FoundSkill[] {
  return skills.map(({ filePath, dependencies, ...skill }) => {
    const baseDir = dirname(filePath);
    const missing = dependencies?.some((file) => !existsSync(join(baseDir, file)));
    return {
      ...skill,
      filePath,
      baseDir,
      disableModelInvocation: false,
      kind: 'builtin',
      ...(dependencies?.length ? { dependencies, dependencyStatus: missing ? 'missing' : 'ready' } : {}),
    };
  });
}

/** What the user and a project have decided about skills and extensions. */
export interface ResourceSettings {
  trusted: boolean;
  enableSkillCommands: boolean;
  /** Skills and extensions that the user switched off, by path. */
  disabled: readonly string[];
  /** Built-in skills by id: false switches one off. */
  builtinSkills: ConfigurationTable;
  /** The same, as a trusted project decided it for itself. */
  projectBuiltinSkills: ConfigurationTable;
}

/**
 * What each skill is worth under these settings. Of several with one name the project's counts, then the user's, then
 * the built-in one. A project that isn't trusted comes last, and its skills run only when the user starts them: a
 * folder from the other side may hold some.
 */
export function arrangeSkills(found: readonly FoundSkill[], settings: ResourceSettings): RuntimeSkill[] {
  const { trusted, disabled, builtinSkills, projectBuiltinSkills } = settings;
  const ranks = { project: trusted ? 0 : 3, user: 1, builtin: 2 };
  const winners = new Map<string, string>();
  const byProject = ({ id }: FoundSkill) => (id === undefined ? undefined : projectBuiltinSkills[id]);
  const isOn = (skill: FoundSkill) =>
    skill.id === undefined
      ? !disabled.includes(skill.filePath)
      : (byProject(skill) ?? builtinSkills[skill.id]) !== false;
  const ranked = found.toSorted(
    (one, other) => ranks[one.kind] - ranks[other.kind] || one.name.localeCompare(other.name),
  );
  return ranked.map((foundSkill) => {
    const { kind, id: _id, ...skill } = foundSkill;
    const on = isOn(foundSkill);
    const winner = winners.get(skill.name);
    if (on && !winner) winners.set(skill.name, skill.filePath);
    return {
      ...skill,
      source: kind,
      sourceKind: kind,
      slashCommand: `/skill:${skill.name}`,
      enabled: on && !winner,
      ...(on && winner ? { shadowedBy: winner } : {}),
      ...(byProject(foundSkill) === false ? { disabledReason: "This project's configuration switches it off." } : {}),
      disableModelInvocation: skill.disableModelInvocation || (kind === 'project' && !trusted),
    };
  });
}
