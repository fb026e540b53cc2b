import type { ProbeFailure } from '../../common/runtime.ts';

/**
 * What a user can do about a model server that gave no list of models. The server's own words and the system's are
 * shown beside it; nothing where they say enough.
 */
export const adviceForProbeFailure: Readonly<Record<ProbeFailure, string | undefined>> = {
  address: undefined,
  key: 'The server does not accept this API key.',
  'no-list': 'There is no list of models at this address. Check the base URL.',
  refused: 'The server cannot answer at the moment.',
  certificate: 'The certificate of this server is not trusted on this computer.',
  network: 'Your network refuses the connection to this address. Ask whoever looks after it.',
  'no-answer': 'No server answers at this address. Check the base URL, and whether the server is running.',
};
