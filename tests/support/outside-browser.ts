import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { browserProgram } from '../../desktop-shell/src/browser.ts';

/**
 * Stands in for the user's own browser: whatever the program opens outside is loaded in a real one that nobody sees.
 * `env` goes to the program; `page` gives the text that the last address ended with.
 */
export async function outsideBrowser(folder: string): Promise<{ env: { PATH: string }; page(): Promise<string> }> {
  await mkdir(folder, { recursive: true });
  const page = join(folder, 'page.html');
  // A profile for each call: the browser of the last one may still be ending, and would refuse to share its own.
  const flags = `--headless --no-sandbox --disable-gpu --user-data-dir='${join(folder, 'profile')}'-$$`;
  const opener = join(folder, 'xdg-open');
  await writeFile(opener, `#!/bin/sh\nexec '${browserProgram()}' ${flags} --dump-dom "$1" > '${page}' 2>/dev/null\n`);
  await chmod(opener, 0o755);
  return {
    env: { PATH: `${folder}${delimiter}${process.env['PATH'] ?? ''}` },
    page: () => readFile(page, 'utf8'),
  };
}
