/**
 * What a user can do about a model server that gave no list of models. The server's own words and the system's are
 * shown beside it; nothing where they say enough.
 */
export function adviceForProbeFailure(error: string): string | undefined {
  if (error.startsWith('Base URL must')) return undefined;
  const status = /^(\d{3}) /.exec(error)?.[1];
  if (status === '401' || status === '403') return 'The server does not accept this API key.';
  if (status === '404' || /missing a "data" array$|JSON/.test(error))
    return 'There is no list of models at this address. Check the base URL.';
  if (status) return 'The server cannot answer at the moment.';
  if (/certificate/i.test(error)) return 'The certificate of this server is not trusted on this computer.';
  return 'No server answers at this address. Check the base URL, and whether the server is running.';
}
