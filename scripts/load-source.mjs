import { fileURLToPath } from 'node:url';
import { createServer } from 'vite';

const root = fileURLToPath(new URL('..', import.meta.url));
const server = await createServer({
  configFile: false,
  root,
  appType: 'custom',
  logLevel: 'error',
  server: { middlewareMode: true, hmr: false, ws: false, watch: null },
});

/**
 * Loads a TypeScript file of the repository, which Node 20 can't read by itself. Who uses this ends with `process.exit`:
 * the loader would go on waiting for files to load.
 */
export const loadSource = (/** @type {string} */ path) => server.ssrLoadModule(root + path);
