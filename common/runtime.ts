/** What the agent runtime offers a workspace: models, providers, skills, extensions and their settings. */

import type { CredentialAction } from '../runtime-driver/src/records.ts';

export type {
  CredentialAction,
  CustomProviderEntry,
  CustomProviderInput,
  CustomProviderModel,
  ModelSettingsSnapshot,
  ProviderAuthSource,
  ResourceSourceInfo,
  RuntimeExtension,
  RuntimeModel,
  RuntimeProvider,
  RuntimeSettings,
  RuntimeSkill,
  RuntimeSnapshot,
  SessionCommand,
  SessionConfig,
} from '../runtime-driver/src/records.ts';

/** In the order in which a user chooses among them. */
export const thinkingLevels = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export type ThinkingLevel = (typeof thinkingLevels)[number];

export interface ProviderProbeInput {
  baseUrl: string;
  apiKey?: string;
  providerId?: string;
  credentialAction?: CredentialAction;
}

/** Why an endpoint gave no list of models. */
export type ProbeFailure = 'address' | 'key' | 'no-list' | 'refused' | 'certificate' | 'network' | 'no-answer';

export type ProviderProbeResult =
  | { ok: true; models: readonly string[] }
  | { ok: false; error: string; reason: ProbeFailure };
