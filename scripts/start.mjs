import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { takeProgramCopy } from './program-copy.mjs';
import { makeReady, root } from './ready.mjs';

const copy = takeProgramCopy(root, await makeReady());
// In place of the built-in address: who starts from the sources connects models, unless the settings name a service.
process.env['CORVELANE_DEFAULT_SERVICE_URL'] ??= '';
// In this same process: starting another one would delay the window.
await import(pathToFileURL(join(copy, 'build', 'main.js')).href);
