import { PROVIDERS } from './provider-table.ts';
import type { KnownModel, WireForm } from './provider-table.ts';

/** A provider as it can be used now: where it is, and with which key. */
export interface Provider {
  id: string;
  name: string;
  baseUrl: string;
  form: WireForm;
  models: readonly KnownModel[];
  /**
   * "known" from the table, "custom" added by the user, "local" found on this computer, "registered" for one session
   * by an extension.
   */
  kind: 'known' | 'custom' | 'local' | 'registered';
  /** It can be asked now: it has its key, or needs none. */
  connected: boolean;
  keySource: 'oauth' | 'auth_file' | 'env' | 'external' | 'none';
  key?: string;
  /** Gives another key for one that was refused. */
  renewKey?: (refused: string) => Promise<string>;
  headers?: Readonly<Record<string, string>>;
}

/** The same model elsewhere, also under the names that resellers give it, such as "maker/model". */
export function wellKnown(modelId: string): KnownModel | undefined {
  const name = modelId.split('/').at(-1)?.toLowerCase();
  return PROVIDERS.flatMap((row) => row.models).find((model) => model.id.toLowerCase() === name);
}

/** What is assumed of a model of which its service tells nothing. */
export function unknownModel(id: string): KnownModel {
  const { images } = wellKnown(id) ?? {};
  return { id, label: id, contextWindow: 128_000, ...(images === undefined ? {} : { images }) };
}

/** Models that have refused a picture since the program began. They are told of pictures from then on, and can go on. */
const blind = new Set<string>();
const nameOf = ({ baseUrl }: Provider, modelId: string) => `${baseUrl} ${modelId}`;

export function rememberBlind(provider: Provider, modelId: string): void {
  blind.add(nameOf(provider, modelId));
}

export function isBlind(provider: Provider, modelId: string): boolean {
  return blind.has(nameOf(provider, modelId));
}
