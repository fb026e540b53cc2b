import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createFileReader } from './file-reader.ts';
import { withLockedFile } from './locked-file.ts';

/** What of a project changes how agents work: settings, and instructions or programs for them. */
const NEEDS_TRUST = [
  '.corvelane/config.toml',
  '.corvelane/extensions',
  '.corvelane/skills',
  '.corvelane/prompts',
  'AGENTS.md',
];

/** Of the form of the list. No folder has this name: folders stand there with their whole path. */
const VERSION = 1;

/**
 * Which projects the user trusts, by folder. A case folder may come from the other side, so nothing in it may steer
 * an agent before the user has said so.
 */
export class ProjectTrust {
  private readonly home: string;
  private readonly file: string;
  private readonly decisions: () => Readonly<Record<string, unknown>>;

  constructor(home: string) {
    this.home = home;
    this.file = join(home, 'trust.json');
    this.decisions = createFileReader(this.file, (text) => parseDecisions(text) ?? {});
  }

  isTrusted(projectPath: string): boolean {
    return projectPath === this.home || this.decisions()[projectPath] === true;
  }

  requiresDecision(projectPath: string): boolean {
    if (projectPath === this.home || typeof this.decisions()[projectPath] === 'boolean') return false;
    return NEEDS_TRUST.some((name) => existsSync(join(projectPath, name)));
  }

  decide(projectPath: string, trusted: boolean): void {
    withLockedFile(this.file, (text) => {
      const decisions = parseDecisions(text);
      if (!decisions)
        throw new Error(`The list of trusted projects is damaged: ${this.file}. Move it away and decide again.`);
      const { version } = decisions;
      if (typeof version === 'number' && version > VERSION)
        throw new Error(`The list of trusted projects was saved by a newer version of Corvelane: ${this.file}`);
      return { next: `${JSON.stringify({ version: VERSION, ...decisions, [projectPath]: trusted }, undefined, 2)}\n` };
    });
  }
}

function parseDecisions(text: string | undefined): Record<string, unknown> | undefined {
  try {
    const decisions: unknown = JSON.parse(text?.trim() || '{}');
    return typeof decisions === 'object' && decisions !== null ? (decisions as Record<string, unknown>) : undefined;
  } catch {
    return undefined;
  }
}
