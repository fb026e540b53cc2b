/*
 * Builds a home, a project and a folder outside both on the real disk, and checks what
 * `findResources` takes from each through links.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readingWork } from '../reading-work.ts';
import { findResources } from './resource-files.ts';

test('the user’s own skills may lie anywhere, those of a project only in it, and none is waited for', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-resources-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [home, project, elsewhere] = ['home', 'project', 'elsewhere'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  const pipe = join(folder, 'pipe');
  // Nobody ever writes to this pipe, so a reader that opened it in the ordinary way would wait for
  // good and the test would never end.
  execFileSync('mkfifo', [pipe]);
  const write = (place: string, text: string) => {
    mkdirSync(place, { recursive: true });
    writeFileSync(join(place, 'SKILL.md'), text);
  };
  write(join(elsewhere, 'group', 'lease'), 'Reviews leases.');
  write(join(project, '.corvelane', 'skills', 'own'), 'Reviews this case.');
  mkdirSync(join(home, 'skills'), { recursive: true });
  // Home and project get the same links, so only the place they start from can make the
  // difference. "linked" leads to a folder that holds the skill one level further down, "lease" to
  // the skill itself.
  for (const skills of [join(home, 'skills'), join(project, '.corvelane', 'skills')]) {
    symlinkSync(join(elsewhere, 'group'), join(skills, 'linked'));
    symlinkSync(join(elsewhere, 'group', 'lease'), join(skills, 'lease'));
    mkdirSync(join(skills, 'endless'));
    symlinkSync(pipe, join(skills, 'endless', 'SKILL.md'));
  }
  symlinkSync(join(elsewhere, 'group', 'lease', 'SKILL.md'), join(project, 'AGENTS.md'));

  const { skills, contextFiles } = await findResources(home, { workspaceId: 'p', path: project }, [], readingWork);
  // The one outside skill appears twice for the user, once through each link, and not at all for
  // the project.
  expect(skills.map(({ kind, name }) => `${kind} ${name}`).toSorted()).toEqual([
    'project own',
    'user lease',
    'user lease',
  ]);
  expect(contextFiles).toEqual([]);
});
