/** The user's settings and keys. */
export { checkedKey } from './config/checked-key.ts';
export { ConfigStore } from './config/config-store.ts';
export { type CopiedForm, readCopiedFile, withCopiedFile } from './config/copied-file.ts';
export { CredentialStore } from './config/credential-store.ts';
export type { CredentialData, CredentialReading, ProviderCredential } from './config/credential-store.ts';
export { legacyAgentRoot, resolveCorvelaneHome } from './config/home.ts';
export { isValidHttpBaseUrl } from './config/http-address.ts';
export { importLegacyConfiguration } from './config/legacy-import.ts';
export { withLockedFile } from './config/locked-file.ts';
export { normalizeServiceKey } from './config/service-key.ts';
export { StoreConflictError } from './config/store-conflict.ts';
