import type { Translate } from '../ui/i18n.tsx';

const CUSTOM_PROVIDER_ID_PATTERN = /^[a-z0-9][a-z0-9-]{0,63}$/;

/** What is wrong with the name a user gives an endpoint, if anything is. */
export function validateProviderId(
  candidate: string,
  inUse: readonly string[],
  editedId: string | undefined,
  t: Translate,
): string | undefined {
  const id = candidate.trim();
  if (!id) return t('Provider ID is required.');
  if (!CUSTOM_PROVIDER_ID_PATTERN.test(id)) return t('Use lowercase letters, digits, and dashes (max 64 chars).');
  if (id !== editedId && inUse.includes(id)) return t('Provider ID “{id}” is already in use.', { id });
  return undefined;
}

export function isValidHttpBaseUrl(address: string): boolean {
  const url = URL.parse(address.trim());
  return (url?.protocol === 'http:' || url?.protocol === 'https:') && url.host !== '';
}

/** A name for who has none in mind: that of the server, and a number where it is taken. Empty without an address. */
export function suggestedProviderId(baseUrl: string, taken: readonly string[]): string {
  if (!isValidHttpBaseUrl(baseUrl)) return '';
  const { hostname } = new URL(baseUrl.trim());
  const isNumber = /^[\d.]+$|^\[/.test(hostname);
  const name = isNumber ? 'server' : (hostname.split('.').at(hostname.includes('.') ? -2 : 0) ?? '');
  const id =
    name
      .toLowerCase()
      .replace(/[^a-z\d-]/g, '')
      .slice(0, 40) || 'server';
  for (let number = 1; ; number++) {
    const free = number === 1 ? id : `${id}-${number}`;
    if (!taken.includes(free)) return free;
  }
}
