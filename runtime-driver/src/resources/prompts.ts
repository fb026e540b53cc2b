/*
 * Makes prompt commands from the Markdown files directly in one folder. Each is read and parsed by
 * itself, so one that can't be read, or takes too long to parse, drops out without costing the
 * others.
 */
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { PromptResource } from '../internal.ts';
import { commandName } from '../plain-name.ts';
import { readText } from '../text-encoding.ts';
import { readInTime } from './front-matter.ts';

/** Every Markdown file of the folder is a command with the file's name. `within` is the project whose they are. */
export async function findPrompts(folder: string, within?: string): Promise<PromptResource[]> {
  const scope = within === undefined ? 'user' : 'project';
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.md')).toSorted();
  // The files are read at the same time, but the results keep the sorted order of the names.
  const prompts = await Promise.all(
    names.map(async (name): Promise<PromptResource | undefined> => {
      const filePath = join(folder, name);
      const text = await readText(filePath, { within }).catch(() => undefined);
      const read = text === undefined ? undefined : readInTime(text);
      if (!read) return undefined;
      const { fields, body } = read;
      // "Check lease.md" becomes "Check-lease", since a command ends at its first blank. An empty
      // description is left out.
      return {
        name: commandName(basename(name, '.md')),
        ...(fields['description'] ? { description: fields['description'] } : {}),
        filePath,
        text: body.trim(),
        sourceInfo: { path: filePath, source: scope, scope, origin: 'top-level', baseDir: folder },
      };
    }),
  );
  return prompts.filter((prompt) => prompt !== undefined);
}
