/*
 * Keeps configuration tables in memory for `FakeDriver`. Reading lays a trusted project's sections
 * over the user's; patching replaces the changed layer by a new object, so values read earlier
 * stay as they were. One counter of patches, shared by both scopes, gives the revision.
 */
import type { ConfigurationStore, ConfigurationTable } from '../../../runtime-driver/src/types.ts';

/** The user's configuration and each project's, in memory. */
export class FakeConfigStore implements ConfigurationStore {
  readonly home: string;
  userValues: Record<string, Record<string, unknown>> = {};
  readonly projectValues = new Map<string, Record<string, Record<string, unknown>>>();
  private changes = 0;

  constructor(home: string) {
    this.home = home;
  }

  read(layer: { workspacePath?: string; trusted?: boolean } = {}) {
    const projectValues = this.projectValues.get(layer.workspacePath ?? '') ?? {};
    // Whole sections win: a project's section hides the user's section of the same name, even keys
    // that the project doesn't set.
    const values = layer.trusted ? { ...this.userValues, ...projectValues } : this.userValues;
    const revision = `configuration-${this.changes}`;
    return { values, userValues: this.userValues, projectValues, revision, diagnostics: [] };
  }

  patch(
    scope: 'user' | 'project',
    changes: ConfigurationTable,
    options: { workspacePath?: string; trusted?: boolean; expectedRevision?: string } = {},
  ): void {
    // Checked before anything changes, so a refused patch leaves values and revision alone.
    if (options.expectedRevision !== undefined && options.expectedRevision !== `configuration-${this.changes}`) {
      throw new Error('The configuration has changed since it was read.');
    }
    this.changes += 1;
    const path = options.workspacePath ?? '';
    const layer = scope === 'user' ? this.userValues : (this.projectValues.get(path) ?? {});
    const next = { ...layer };
    for (const [section, values] of Object.entries(changes)) {
      const merged = { ...next[section], ...(values as Record<string, unknown>) };
      // `undefined` takes a key away: `{ a: 1, b: 2 }` patched with `{ a: undefined, c: 3 }`
      // becomes `{ b: 2, c: 3 }`.
      next[section] = Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== undefined));
    }
    if (scope === 'user') this.userValues = next;
    else this.projectValues.set(path, next);
  }
}
