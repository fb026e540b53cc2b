/** What the agent runtime offers a workspace: models, providers, skills, extensions and their settings. */

/** In the order in which a user chooses among them. */
export const thinkingLevels = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export type ThinkingLevel = (typeof thinkingLevels)[number];

export interface SessionConfig {
  provider?: string;
  modelId?: string;
  thinkingLevel?: string;
}

export interface ModelSettingsSnapshot {
  defaultProvider?: string;
  defaultModelId?: string;
  defaultThinkingLevel?: string;
  /** `<providerId>/<modelId>`; empty means every model. */
  enabledModelPatterns: readonly string[];
}

export interface RuntimeSettings extends ModelSettingsSnapshot {
  enableSkillCommands: boolean;
  configRevision?: string;
}

export type ProviderAuthSource = 'oauth' | 'auth_file' | 'env' | 'external' | 'none';

export interface RuntimeProvider {
  id: string;
  name: string;
  authType: 'oauth' | 'api_key' | 'none';
  hasAuth: boolean;
  authSource: ProviderAuthSource;
  oauthSupported: boolean;
  apiKeySetupSupported: boolean;
}

export interface RuntimeModel {
  providerId: string;
  providerName: string;
  modelId: string;
  label: string;
  available: boolean;
  enabled?: boolean;
  reasoning?: boolean;
  supportsImages?: boolean;
  thinkingLevels?: readonly string[];
}

export interface RuntimeSkill {
  name: string;
  displayName?: string;
  description: string;
  source: string;
  sourceKind: 'builtin' | 'project' | 'user' | 'extension';
  /** `/skill:<name>` */
  slashCommand: string;
  filePath: string;
  baseDir: string;
  enabled: boolean;
  disabledReason?: string;
  shadowedBy?: string;
  disableModelInvocation: boolean;
  version?: string;
  jurisdiction?: string;
  dependencies?: readonly string[];
  dependencyStatus?: 'ready' | 'missing';
}

export interface ResourceSourceInfo {
  path?: string;
  source: string;
  scope: 'project' | 'user' | 'temporary';
  origin: 'package' | 'top-level';
  baseDir?: string;
}

export interface RuntimeExtension {
  path: string;
  displayName: string;
  description?: string;
  enabled: boolean;
  commands: readonly string[];
  tools: readonly string[];
  flags: readonly string[];
  shortcuts: readonly string[];
  diagnostics: readonly { type: 'error' | 'warning'; message: string; path?: string }[];
  sourceInfo: ResourceSourceInfo;
}

export interface RuntimeSnapshot {
  workspace: { workspaceId: string; path: string; displayName?: string };
  settings: RuntimeSettings;
  providers: readonly RuntimeProvider[];
  models: readonly RuntimeModel[];
  skills: readonly RuntimeSkill[];
  extensions: readonly RuntimeExtension[];
}

/** A slash command that an agent session offers: a skill, a prompt template or an extension's command. */
export interface SessionCommand {
  name: string;
  description?: string;
  source: string;
  sourceInfo: ResourceSourceInfo & { path: string };
}

export interface CustomProviderModel {
  id: string;
  contextWindow?: number;
}

export interface CustomProviderEntry {
  providerId: string;
  baseUrl: string;
  hasCredential: boolean;
  authSource: ProviderAuthSource;
  models: readonly CustomProviderModel[];
}

export type CredentialAction = 'keep' | 'replace' | 'remove';

export interface CustomProviderInput {
  providerId: string;
  baseUrl: string;
  apiKey?: string;
  credentialAction: CredentialAction;
  models: readonly CustomProviderModel[];
}

export interface ProviderProbeInput {
  baseUrl: string;
  apiKey?: string;
  providerId?: string;
  credentialAction?: CredentialAction;
}

export type ProviderProbeResult = { ok: true; models: readonly string[] } | { ok: false; error: string };
