// Takes the README's picture of the window anew, from the built program.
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
const { takePicture } = await server.ssrLoadModule(`${root}scripts/window-picture.ts`);
await takePicture(process.argv[2] ?? `${root}resources/window.png`);
await server.close();
process.exit();
