import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BuiltinSkill } from '../../runtime-driver/src/types.ts';

const LEGAL_SKILL_PACK_VERSION = '2027.01.01.2';

/** The skills that ship with the application. Without them it doesn't start: an agent would work without its rules. */
export function legalBuiltinSkills(resourcesRoot: string): BuiltinSkill[] {
  const pack = join(resourcesRoot, 'legal-skills', LEGAL_SKILL_PACK_VERSION);
  const manifest = JSON.parse(readFileSync(join(pack, 'manifest.json'), 'utf8')) as {
    skills: (Omit<BuiltinSkill, 'filePath'> & { path: string })[];
  };
  return manifest.skills.map(({ path, ...skill }) => ({ ...skill, filePath: join(pack, path) }));
}
