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
  headers?: Readonly<Record<string, string>>;
}

/** How makers mark the models that see: "-vision", "-vl-72b", "-4v". Most lists tell nothing but the name. */
const SEES_PICTURES = /vision|multimodal|omni|vlm?(?![a-z])|\dv(?![a-z\d])/i;

/** What is assumed of a model that nothing is known about. */
export function unknownModel(id: string): KnownModel {
  return { id, label: id, contextWindow: 128_000, images: SEES_PICTURES.test(id) };
}
