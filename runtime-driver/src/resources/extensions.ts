/*
 * Turns modules in a folder, and factories that the application hands over, into records of one
 * shape, whose `load` gives the factory. Finding them reads only names and file stats; a module's
 * code first runs when `load` is called. `inspectExtension` calls it for an enabled extension that
 * isn't held back as untrusted, has the factory described, and reports a failure as a diagnostic
 * instead of throwing.
 */
import { statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { messageOf } from '../caught-errors.ts';
import { describeExtension } from '../extensions/describe.ts';
import { withinTime } from '../extensions/within-time.ts';
import type { ExtensionFactory, ResourceSourceInfo, RuntimeExtension } from '../types.ts';

export interface FoundExtension {
  path: string;
  displayName: string;
  description?: string;
  sourceInfo: ResourceSourceInfo;
  /** Runs the module, so never before it is known that it may run. */
  load: () => Promise<ExtensionFactory>;
}

/** For an extension to start. */
export const PATIENCE_S = 5;

/** A module by itself, or a folder with an `index.js`. */
export async function findExtensions(folder: string, scope: 'project' | 'user'): Promise<FoundExtension[]> {
  // A folder that is missing or can't be read counts as one without extensions.
  const entries = await readdir(folder).catch(() => []);
  return entries
    .toSorted((one, other) => one.localeCompare(other))
    .flatMap((name): FoundExtension[] => {
      // "tidy.js" stands for itself, while "tidy" is looked up as "tidy/index.js" and then
      // "tidy/index.mjs". A folder that is itself named "tidy.js" is passed over, since its only
      // candidate isn't a file.
      const candidates = /\.m?js$/.test(name)
        ? [join(folder, name)]
        : ['index.js', 'index.mjs'].map((file) => join(folder, name, file));
      const path = candidates.find((file) => statSync(file, { throwIfNoEntry: false })?.isFile());
      if (!path || name.startsWith('.')) return [];
      const sourceInfo: ResourceSourceInfo = { path, source: scope, scope, origin: 'top-level', baseDir: folder };
      return [{ path, displayName: basename(name).replace(/\.m?js$/, ''), sourceInfo, load: () => loadModule(path) }];
    });
}

async function loadModule(path: string): Promise<ExtensionFactory> {
  // A changed file is a new module for the loader.
  const version = statSync(path).mtimeMs;
  // The loader keeps modules by their whole address, query included. An unchanged file therefore
  // gives the module already loaded, and its top-level code doesn't run again.
  const module = (await import(/* @vite-ignore */ `${pathToFileURL(path).href}?version=${version}`)) as {
    default?: unknown;
  };
  if (typeof module.default !== 'function') throw new Error('It has no default export that is a function.');
  return module.default as ExtensionFactory;
}

export function fromApplication(
  factories: readonly ExtensionFactory[],
  metadata: readonly { displayName: string; description: string }[],
): FoundExtension[] {
  return factories.map((factory, index) => {
    // Metadata belongs to a factory by position alone. Without an entry, the first one becomes
    // "Extension 1" with the path "builtin:extension-1", which names no file.
    const { displayName = `Extension ${index + 1}`, description } = metadata[index] ?? {};
    return {
      path: `builtin:${displayName.toLowerCase().replaceAll(/\s+/g, '-')}`,
      displayName,
      ...(description === undefined ? {} : { description }),
      sourceInfo: { source: 'builtin', scope: 'temporary', origin: 'top-level' },
      load: () => Promise.resolve(factory),
    };
  });
}

/** What an extension offers, and why it doesn't run if it doesn't. */
export async function inspectExtension(
  extension: FoundExtension,
  enabled: boolean,
  untrusted: boolean,
): Promise<RuntimeExtension> {
  const { path, displayName, description, sourceInfo } = extension;
  const offered = { commands: [] as string[], tools: [] as string[] };
  const diagnostics: RuntimeExtension['diagnostics'][number][] = [];
  // This comes before `enabled`, so an untrusted extension is never loaded, even when it is
  // switched on, and is reported as not enabled.
  if (untrusted) {
    diagnostics.push({
      type: 'warning',
      message: 'It runs only after you have trusted this project in the settings.',
      path,
    });
  } else if (enabled) {
    try {
      // The time limit spans loading and describing together. `error` is taken out first, so that
      // it becomes a diagnostic and not a field of the result, while whatever was found beside it
      // is kept.
      const { error, ...found } = await withinTime(extension.load().then(describeExtension), PATIENCE_S, 'start');
      Object.assign(offered, found);
      if (error) diagnostics.push({ type: 'error', message: error, path });
    } catch (error) {
      // An extension that fails stays in the list with its reason, and still counts as enabled.
      diagnostics.push({ type: 'error', message: messageOf(error), path });
    }
  }
  return {
    path,
    displayName,
    ...(description === undefined ? {} : { description }),
    enabled: enabled && !untrusted,
    ...offered,
    flags: [],
    shortcuts: [],
    diagnostics,
    sourceInfo,
  };
}
