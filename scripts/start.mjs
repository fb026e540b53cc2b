import { makeReady } from './ready.mjs';

makeReady();
// Without an address of its own the program would ask the makers' service for its models.
process.env['CORVELANE_SERVICE_URL'] ??= '';
// In this same process: starting another one would delay the window.
await import(new URL('../dist/main.js', import.meta.url).href);
