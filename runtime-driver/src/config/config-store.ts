/*
 * Reads and changes settings kept in TOML files, one in the home folder and one in each project. A
 * read asks a remembered reader for each file's layer and combines the layers into a reading,
 * which is handed out again while the layers are still the same objects. A change works on the
 * file's text under a lock, not on the parsed values, so nothing that reading merges or leaves out
 * gets written back. Text with a mistake leaves the last sound values in force for readers, but
 * makes a change fail.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { messageOf } from '../caught-errors.ts';
import type { ConfigurationLayer, ConfigurationReading, ConfigurationStore, ConfigurationTable } from '../types.ts';
import { createFileReader } from './file-reader.ts';
import { resolveCorvelaneHome } from './home.ts';
import { withLockedFile } from './locked-file.ts';
import { StoreConflictError } from './store-conflict.ts';
import { changeToml, isTable, readToml, TomlMistake } from './toml-text.ts';

type Diagnostic = ConfigurationReading['diagnostics'][number];

/** One file's share of the configuration. */
interface Layer {
  values: ConfigurationTable;
  /**
   * The text last seen, even when it has a mistake and `values` still come from an earlier one;
   * the revision is made from it.
   */
  text: string;
  diagnostics: readonly Diagnostic[];
}

/** The user's `config.toml` and, over it, that of a trusted project. */
export class ConfigStore implements ConfigurationStore {
  readonly home: string;
  /**
   * One reader for each file path, kept as long as the store, because each holds the last sound
   * values of its file.
   */
  private readonly layers = new Map<string, () => Layer>();
  private readonly readings = new Map<
    string,
    { user: Layer; project: Layer | undefined; reading: ConfigurationReading }
  >();

  constructor(home = resolveCorvelaneHome()) {
    this.home = home;
  }

  /** Cheap, and the same object for as long as the files stay as they are. */
  read({ workspacePath, trusted = false }: ConfigurationLayer = {}): ConfigurationReading {
    const user = this.readLayer(this.userFile);
    const project = workspacePath === undefined ? undefined : this.readLayer(projectFile(workspacePath), workspacePath);
    const key = `${trusted}:${workspacePath ?? ''}`;
    const known = this.readings.get(key);
    // Layers are compared by identity, not content. That works only because a reader returns the
    // same layer until something about its file changes.
    if (known && known.user === user && known.project === project) return known.reading;
    const reading: ConfigurationReading = {
      values: project && trusted ? merge(user.values, project.values) : user.values,
      userValues: user.values,
      projectValues: project?.values ?? {},
      revision: revisionOf(user, project),
      diagnostics: [...user.diagnostics, ...(project?.diagnostics ?? [])],
    };
    this.readings.set(key, { user, project, reading });
    return reading;
  }

  patch(
    scope: 'user' | 'project',
    changes: ConfigurationTable,
    { workspacePath, trusted, expectedRevision }: ConfigurationLayer & { expectedRevision?: string } = {},
  ): void {
    if (scope === 'project' && workspacePath === undefined) throw new Error('Select a project to change its settings.');
    if (scope === 'project' && !trusted) throw new Error('Trust this project before changing its settings.');
    const file = scope === 'project' && workspacePath !== undefined ? projectFile(workspacePath) : this.userFile;
    withLockedFile(
      file,
      (text) => {
        // Checked while the lock is held, so no other holder of it can write between the check and
        // the change. `trusted` is left out because the revision doesn't depend on it, but the
        // caller must name the same workspace as in the read that gave the revision.
        if (expectedRevision !== undefined) {
          const { revision } = this.read(workspacePath === undefined ? {} : { workspacePath });
          if (revision !== expectedRevision) throw new StoreConflictError();
        }
        // A missing file counts as empty text here, but `next` is compared with the original
        // `undefined`, so even an empty change creates the file.
        const next = changeText(file, text ?? '', changes);
        return next === text ? {} : { next };
      },
      { shared: true },
    );
  }

  private get userFile(): string {
    return join(this.home, 'config.toml');
  }

  private readLayer(file: string, within?: string): Layer {
    let layer = this.layers.get(file);
    if (!layer) this.layers.set(file, (layer = createLayerReader(file, within)));
    return layer();
  }
}

function projectFile(workspacePath: string): string {
  return join(workspacePath, '.corvelane', 'config.toml');
}

function createLayerReader(file: string, within?: string): () => Layer {
  let last: Layer = { values: {}, text: '', diagnostics: [] };
  const read = createFileReader(
    file,
    (text = '') => {
      try {
        const { values, diagnostics } = withoutKeys(file, readToml(text));
        last = { values, text, diagnostics };
      } catch (error) {
        // Someone is in the middle of editing it: nothing may fall back to its default for that time.
        const meanwhile =
          Object.keys(last.values).length > 0 ? 'the settings from before stay in force' : 'none of its settings count';
        const message = `${describeMistake(file, error)} Until then ${meanwhile}.`;
        // The new text is taken along with the old values, so the revision moves on although the
        // settings don't.
        last = { ...last, text, diagnostics: [{ severity: 'error', message }] };
      }
      return last;
    },
    { within },
  );
  return () => {
    try {
      return read();
    } catch (error) {
      const message = `${file} can't be read: ${messageOf(error)}`;
      // A new layer is made only when the message differs. Otherwise each read of an unreadable
      // file would give another object, and no reading could be reused.
      if (last.diagnostics[0]?.message !== message) last = { ...last, diagnostics: [{ severity: 'error', message }] };
      return last;
    }
  };
}

function changeText(file: string, text: string, changes: ConfigurationTable): string {
  try {
    return changeToml(text, changes);
  } catch (error) {
    throw new Error(describeMistake(file, error));
  }
}

function describeMistake(file: string, error: unknown): string {
  // Anything but a mistake in the TOML is thrown on as it is, since it has no line to point to.
  if (!(error instanceof TomlMistake)) throw error;
  return `${file} has a mistake in ${error.message}. Correct it in a text editor.`;
}

/**
 * These values are shown in windows, so a key that someone has written into this file is kept out of them. It is not
 * used either: keys have a file of their own, which only its owner can read.
 */
function withoutKeys(
  file: string,
  values: ConfigurationTable,
): { values: ConfigurationTable; diagnostics: Diagnostic[] } {
  const { providers } = values;
  if (!isTable(providers)) return { values, diagnostics: [] };
  const diagnostics: Diagnostic[] = [];
  const clean = Object.entries(providers).map(([id, provider]) => {
    if (!isTable(provider)) return [id, provider];
    const kept = Object.entries(provider).filter(([name, value]) => !isSecret(name, value));
    if (kept.length < Object.keys(provider).length) {
      const message = `${file} holds a key for "${id}". It is not used there: save it in the settings under Providers and delete it from this file.`;
      diagnostics.push({ severity: 'warning', message });
    }
    return [id, Object.fromEntries(kept)];
  });
  return { values: { ...values, providers: Object.fromEntries(clean) as ConfigurationTable }, diagnostics };
}

/** Also an address with a password in it, to which no request could be sent anyway. */
function isSecret(name: string, value: unknown): boolean {
  return /key|token|secret|password|headers/i.test(name) || (typeof value === 'string' && /:\/\/[^/]*@/.test(value));
}

/**
 * Goes into a key only when both sides hold a table; otherwise the upper value replaces the lower
 * one whole, lists included. Neither input is changed, which matters because both belong to
 * remembered layers.
 */
function merge(below: ConfigurationTable, above: ConfigurationTable): ConfigurationTable {
  const merged: Record<string, unknown> = { ...below };
  for (const [key, value] of Object.entries(above)) {
    const old = merged[key];
    merged[key] = isTable(old) && isTable(value) ? merge(old, value) : value;
  }
  return merged;
}

/**
 * Without a workspace the second entry becomes `null`, while a project whose file is missing gives
 * an empty string, so the two have different revisions even with the same user file.
 */
function revisionOf(user: Layer, project: Layer | undefined): string {
  return createHash('sha256')
    .update(JSON.stringify([user.text, project?.text]))
    .digest('hex')
    .slice(0, 16);
}
