/*
 * Checks three readings of a slash: the sections of commands that a query finds, the command being
 * typed at the end of a draft, and `/tree` as a whole message. The first group works on a sample
 * runtime with two added commands and one learned support status. Results are flattened into short
 * strings, so a failure shows the section, the order and the names at once.
 */
import { expect, test } from 'vitest';
import type { SessionCommand } from '../../../common/runtime.ts';
import { sampleRuntime, workspace } from '../../testing/sample-cases.ts';
import { buildSlashCommandSections, parseTreeComposerCommand } from './slash-commands.ts';
import { extractActiveSlashQuery } from './use-slash-menu.ts';

const runtime = sampleRuntime(workspace('w', 'W', []));
const command = (name: string, source: string, path: string): SessionCommand => ({
  name,
  source,
  sourceInfo: { path, source: `extension:${source}`, scope: 'user', origin: 'top-level' },
});
const commands = [command('git-commit', 'prompt', '/p'), command('export_all', 'evidence', '/e')];
/**
 * Name and path match the second command above, which ties the status to it; the row
 * "/terminal-only" then finds `/export_all` by that status.
 */
const learned = {
  commandName: 'export_all',
  extensionPath: '/e',
  status: 'terminal-only',
  message: '',
  capability: '',
  updatedAt: '',
} as const;

// The search ignores case and looks beyond names: "/re" also finds `/thinking`, whose name does
// not contain it. A query without a slash finds nothing.
test.each([
  ['/mo', ['host: /model /scoped-models']],
  ['/git', ['runtime: /git-commit']],
  ['/review', ['runtime: /skill:contract-review']],
  ['/re', ['host: /thinking /tree /name /reload', 'runtime: /skill:contract-review']],
  ['/EX', ['runtime: /export_all /skill:evidence-index']],
  ['/terminal-only', ['runtime: /export_all']],
  ['//', []],
  ['mo', []],
])('%s finds %j', (query, found) => {
  const sections = buildSlashCommandSections(query, runtime, commands, [learned]);
  expect(sections.map(({ id, items }) => `${id}: ${items.map((entry) => entry.command).join(' ')}`)).toEqual(found);
});

test('a slash alone lists everything, each command once, under names that people read', () => {
  // The sample runtime already has this skill, so it arrives twice and must be listed once.
  const known = [...commands, command('skill:contract-review', 'skill', '/s')];
  // Here the section of commands and skills comes first, whereas "/re" above puts the host section
  // in front.
  const [first, second] = buildSlashCommandSections('/', runtime, known, [], { allowTreeCommand: false });
  expect(first?.items.map(({ title, sourceLabel }) => `${title} (${sourceLabel})`)).toEqual([
    'Git commit (Prompt)',
    'Export all (evidence)',
    'Contract review (Skill)',
    'Evidence index (Skill)',
  ]);
  expect(second?.items).toHaveLength(11);
});

test('a skill that came with the folder is told from one of the same title', () => {
  const foreign = command('skill:contract-check', 'skill', '/w/.corvelane/skills/contract-check/SKILL.md');
  // Only the scope is changed, which is what turns the label from "Skill" into "Project skill".
  const known = [{ ...foreign, sourceInfo: { ...foreign.sourceInfo, scope: 'project' as const } }];
  const [section] = buildSlashCommandSections('/contract', runtime, known);
  expect(section?.items.map(({ command, sourceLabel }) => [command, sourceLabel])).toEqual([
    ['/skill:contract-check', 'Project skill'],
    ['/skill:contract-review', 'Skill'],
  ]);
});

// `start` is the position of the slash in the whole draft, and `isPrimary` holds if only blanks
// come before it. A slash inside a word, as in "km/h", starts no command.
test.each([
  ['then /mod', { query: '/mod', start: 5, isPrimary: false }],
  ['We drove 80 km/h', undefined],
  ['甲方和/或', undefined],
  ['  /mod', { query: '/mod', start: 2, isPrimary: true }],
  ['/model ', undefined],
  ['依据合同', undefined],
  ['see @Letters/Re', undefined],
])('the command at the end of "%s"', (draft, found) => {
  expect(extractActiveSlashQuery(draft)).toEqual(found);
});

// Blanks around the command are allowed, but case counts, and any further word gives an error
// instead of being ignored.
test.each([
  ['/tree', { type: 'tree' }],
  [' /tree now ', { type: 'error', message: '/tree does not take arguments.' }],
  ['/TREE', undefined],
  ['hello /tree', undefined],
])('"%s" as a tree command', (draft, found) => {
  expect(parseTreeComposerCommand(draft)).toEqual(found);
});
