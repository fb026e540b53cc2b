/** For an address that a user types: absolute, http or https, with a host. */
export function isValidHttpBaseUrl(text: string): boolean {
  const address = text.trim();
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return (protocol === 'http:' || protocol === 'https:') && hostname !== '';
}
