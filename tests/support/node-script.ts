import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';

/**
 * Makes a program of TypeScript text, for tests that need several processes. Its imports are absolute paths. In a folder
 * at the root of the repository it finds the other built programs. `remove` deletes it.
 */
export async function buildNodeScript(
  source: string,
  parent = tmpdir(),
): Promise<{ path: string; remove(): Promise<void> }> {
  const folder = await mkdtemp(join(parent, 'corvelane-script-'));
  const entry = join(folder, 'script.ts');
  await writeFile(entry, source);
  await build({
    configFile: false,
    logLevel: 'error',
    root: folder,
    build: {
      ssr: entry,
      target: 'node20',
      outDir: folder,
      emptyOutDir: false,
      // Machine code can't become part of a script; who draws pictures must lie where it is found.
      rolldownOptions: { external: ['@napi-rs/canvas'], output: { entryFileNames: 'script.mjs' } },
    },
  });
  return { path: join(folder, 'script.mjs'), remove: () => rm(folder, { recursive: true, force: true }) };
}
