import { makeReady } from './ready.mjs';

makeReady();
// In place of the built-in address: who starts from the sources connects models, unless the settings name a service.
process.env['CORVELANE_DEFAULT_SERVICE_URL'] ??= '';
// In this same process: starting another one would delay the window.
await import(new URL('../dist/main.js', import.meta.url).href);
