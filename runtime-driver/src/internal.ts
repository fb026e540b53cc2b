import type { LanguageModelV3FunctionTool, LanguageModelV3Prompt, LanguageModelV3StreamPart } from '@ai-sdk/provider';
import type { FailureHelp } from './records.ts';
import type { ExtensionFactory, ProviderConfig, ResourceSourceInfo, RuntimeModel, WorkspaceRef } from './types.ts';

/**
 * What the running of sessions asks of the models and of the files a user configures. Nothing here is
 * exported from the package.
 */

export interface ModelSelection {
  provider: string;
  modelId: string;
}

/** Where a model is looked for: the workspace's configuration, then what the session's extensions registered. */
export interface ModelScope {
  workspace?: WorkspaceRef;
  /** By provider name; these win over configured providers of the same name. */
  providers?: ReadonlyMap<string, ProviderConfig>;
}

export interface ModelInfo extends RuntimeModel {
  contextWindow: number;
  /** What one answer may ask for at most. */
  maxOutputTokens: number;
}

export interface ModelRequest {
  /**
   * The plain conversation: no cache marks, pictures in place (also inside tool results), `providerOptions` only
   * where this very model sent them. Whatever a wire form wants otherwise is done by `stream`.
   */
  prompt: LanguageModelV3Prompt;
  tools: readonly LanguageModelV3FunctionTool[];
  /** Any level; the nearest one the model takes is used. Absent: the model's own default. */
  thinkingLevel?: string;
  /** Less than the model's own limit, for short answers such as titles. */
  maxOutputTokens?: number;
  /** Without fields that came into the chat form later: some gateways refuse what they don't know. */
  isPlain?: true;
  /** Names the conversation to providers that cache by key. */
  sessionId: string;
  signal: AbortSignal;
}

export interface ResolvedModel {
  info: ModelInfo;
  /**
   * One answer, never repeated by itself. Ends after a `finish` part; everything else (an error part, a stream
   * that stops early, a refused request) is thrown as a `ModelError`; an abort is thrown as the signal's reason.
   */
  stream(request: ModelRequest): AsyncIterable<LanguageModelV3StreamPart>;
}

export type ModelErrorKind =
  /** Worth repeating after a pause: overload, rate limit, lost connection, a server's fault. */
  | 'temporary'
  /** The conversation doesn't fit into the model's window. */
  | 'tooLong'
  /** A missing, wrong or exhausted key or account. */
  | 'account'
  | 'refused';

/** A sentence for the user; it never holds a key, a header or a piece of the prompt. */
export class ModelError extends Error {
  readonly kind: ModelErrorKind;
  readonly retryAfterMs: number | undefined;
  readonly help: FailureHelp | undefined;

  constructor(kind: ModelErrorKind, message: string, help?: FailureHelp, retryAfterMs?: number) {
    super(message);
    this.name = 'ModelError';
    this.kind = kind;
    this.help = help;
    this.retryAfterMs = retryAfterMs;
  }
}

export interface ModelSource {
  /**
   * Without a selection: the workspace's default, else the first model that can be used. Throws a `ModelError`
   * of kind "account" or "refused" that tells the user what to do when there is none.
   */
  resolve(selection: ModelSelection | undefined, scope: ModelScope): Promise<ResolvedModel>;
  /** Cheap and synchronous; nothing when the scope doesn't know the model. */
  find(selection: ModelSelection, scope: ModelScope): ModelInfo | undefined;
  /** What a new session of the workspace starts with. */
  defaults(workspace: WorkspaceRef): { model?: ModelSelection; thinkingLevel?: string };
}

export interface SkillResource {
  name: string;
  displayName?: string;
  description: string;
  /** The SKILL.md itself. */
  filePath: string;
  baseDir: string;
  /** True: only the user may start it. */
  disableModelInvocation: boolean;
  sourceInfo: ResourceSourceInfo;
}

/** A text template that becomes a command: `$1`, `$2` … and `$@` stand for what follows the command. */
export interface PromptResource {
  name: string;
  description?: string;
  filePath: string;
  text: string;
  sourceInfo: ResourceSourceInfo;
}

export interface ExtensionResource {
  path: string;
  displayName: string;
  factory: ExtensionFactory;
  /** The application's own: a session must not run without it. */
  required?: boolean;
  sourceInfo: ResourceSourceInfo;
}

export interface SessionResources {
  /** Enabled ones only, shadowed ones left out. */
  skills: readonly SkillResource[];
  prompts: readonly PromptResource[];
  extensions: readonly ExtensionResource[];
  /** Standing instructions of the firm and of the folder (AGENTS.md and the like), outermost first. */
  contextFiles: readonly { path: string; text: string }[];
  enableSkillCommands: boolean;
  trusted: boolean;
  /** What could not be loaded, as sentences. */
  problems: readonly { path: string; message: string }[];
}

export interface ResourceSource {
  /** Reads afresh; called when a session is created, opened or reloaded. */
  load(workspace: WorkspaceRef): Promise<SessionResources>;
}
