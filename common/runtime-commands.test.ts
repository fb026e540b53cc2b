/*
 * Checks how a session's own commands and the workspace's skills merge into one list, and how a
 * typed text is matched against it. Both tests share the fixtures below, whose duplicate and
 * disabled skills each exercise one rule of the merge.
 */
import { expect, test } from 'vitest';
import type { RuntimeSkill, RuntimeSnapshot, SessionCommand } from './runtime.ts';
import { resolveRuntimeCommands, resolveRuntimeSlashCommand } from './runtime-commands.ts';

const skill = (name: string, changes: Partial<RuntimeSkill> = {}): RuntimeSkill => ({
  name,
  description: name,
  source: 'user',
  sourceKind: 'user',
  slashCommand: `/skill:${name}`,
  filePath: `/home/skills/${name}/SKILL.md`,
  baseDir: `/home/skills/${name}`,
  enabled: true,
  disableModelInvocation: false,
  ...changes,
});

/**
 * The two `review` skills differ in path: only the first lies under `/cases/a`, so the scope of
 * the merged command tells which one won. `compare` clashes with a command in `own`.
 */
const runtime = (enableSkillCommands: boolean): RuntimeSnapshot => ({
  workspace: { workspaceId: 'w', path: '/cases/a' },
  settings: { enableSkillCommands, enabledModelPatterns: [] },
  providers: [],
  models: [],
  extensions: [],
  skills: [
    skill('review', { filePath: '/cases/a/.corvelane/skills/review/SKILL.md' }),
    skill('review'),
    skill('off', { enabled: false }),
    skill('compare'),
  ],
});

const command = (name: string, source: string): SessionCommand => ({
  name,
  source,
  sourceInfo: { path: '/x', source, scope: 'user', origin: 'top-level' },
});
const own = [command('deploy', 'extension'), command('skill:compare', 'skill')];
const names = (commands: readonly SessionCommand[]) => commands.map(({ name }) => name);

test('skills join the commands of the session while skill commands are on', () => {
  // `toBe` demands the same array, not an equal copy.
  expect(resolveRuntimeCommands(undefined, own)).toBe(own);
  // Switching skill commands off also drops `skill:compare`, which the session itself lists,
  // because its source is `skill`.
  expect(names(resolveRuntimeCommands(runtime(false), own))).toEqual(['deploy']);
  const all = resolveRuntimeCommands(runtime(true), own);
  expect(names(all)).toEqual(['deploy', 'skill:compare', 'skill:review']);
  expect(all[2]?.sourceInfo).toMatchObject({ scope: 'project', origin: 'top-level' });
});

test('a text calls a command by its first word', () => {
  const find = (text: string) => resolveRuntimeSlashCommand(text, runtime(true), own)?.name;
  // The leading space in the text checks the trimming as well.
  for (const blank of [' ', '\n', '\u3000'])
    expect(find(` /skill:review${blank}the lease`), JSON.stringify(blank)).toBe('skill:review');
  // In turn: no slash, a disabled skill, a longer word that merely begins with `deploy`, and a
  // slash that leaves an empty name.
  for (const text of ['skill:review', '/skill:off', '/deployed', '/']) expect(find(text), text).toBeUndefined();
});
