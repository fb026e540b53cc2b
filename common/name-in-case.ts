import type { CaseFile } from './case.ts';

const known = new WeakMap<readonly CaseFile[], ReadonlySet<string>>();

/**
 * What a file is called among those of its case. Every company of a group has its "Articles.pdf", and every year its accounts:
 * such files bear their folders.
 */
export function nameInCase(files: readonly CaseFile[], { name, relativePath = name }: CaseFile): string {
  let shared = known.get(files);
  if (!shared) {
    const names = files.filter(({ missing }) => !missing).map((file) => file.name);
    known.set(files, (shared = new Set(names.toSorted().filter((one, index, all) => one === all[index - 1]))));
  }
  return shared.has(name) ? relativePath : name;
}
