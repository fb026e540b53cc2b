/**
 * The records that the driver exchanges and that an application shows as they are. Types only, and nothing is
 * imported: a page may read them too.
 */

/** The address of one agent session. */
export interface SessionRef {
  workspaceId: string;
  sessionId: string;
}

export interface WorkspaceRef {
  workspaceId: string;
  path: string;
  displayName?: string;
}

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
  /** Why there is no default model, although the user has one. */
  noDefaultBecause?: string;
}

export interface RuntimeSettings extends ModelSettingsSnapshot {
  enableSkillCommands: boolean;
  configRevision?: string;
}

/**
 * What helps against a failure whose own words don't say it: another attempt or another model ("again"), the cause that
 * they name ("cause"), or the settings of providers, to which they lead.
 */
export type FailureHelp = 'again' | 'cause' | 'providers';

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
  workspace: WorkspaceRef;
  /** Why providers or models may be missing. */
  problem?: string;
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

export type SessionAttachment =
  /**
   * `data` is the picture in base64. One that the driver has kept is named by `picture`, and `data` is what windows show
   * of it: a small copy, of whatever type, when it is large.
   */
  | { kind: 'image'; data: string; mimeType: string; name?: string; picture?: string }
  | { kind: 'file'; fsPath: string; mimeType: string; name: string; sizeBytes?: number };

export interface SessionTreeNode {
  id: string;
  kind: string;
  role?: string;
  title: string;
  preview?: string;
  label?: string;
  customType?: string;
  children: readonly SessionTreeNode[];
}

export interface SessionTree {
  roots: readonly SessionTreeNode[];
  leafId?: string;
}

export interface SessionTreeNavigationResult {
  cancelled?: boolean;
  aborted?: boolean;
  /** The text of a prompt that the navigation took back, for the composer. */
  editorText?: string;
}

export interface ExtensionWidget {
  key: string;
  lines: readonly string[];
  placement: 'aboveComposer' | 'belowComposer';
}

export type ExtensionDialogRequest = { requestId: string; title: string; timeoutMs?: number } & (
  | { kind: 'confirm'; message?: string }
  | { kind: 'input' | 'editor'; placeholder?: string; initialValue?: string }
  | { kind: 'select'; options: readonly string[] }
);

export type HostUiResponse = { requestId: string } & ({ cancelled: true } | { confirmed: true } | { value: string });
