/** One section of a configuration file: keys, and tables inside it. A key that is present without a value is removed. */
export type ConfigurationValues = { readonly [key: string]: unknown };

export type ConfigurationScope = 'user' | 'project';

export interface ConfigurationSnapshot {
  revision: string;
  userPath: string;
  projectPath?: string;
  values: ConfigurationValues;
  userValues: ConfigurationValues;
  projectValues: ConfigurationValues;
  diagnostics: readonly string[];
  projectTrusted: boolean;
  requiresTrust: boolean;
  managedModels: boolean;
  restartRequired: boolean;
}

export interface ConfigurationUpdateInput {
  scope: ConfigurationScope;
  workspaceId?: string;
  patch: ConfigurationValues;
  expectedRevision?: string;
}
