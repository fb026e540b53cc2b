// Loaded into the program with the hook server. `SLOW_WINDOW` names what a very busy machine delays in every window:
// `requests` on their way to the program, `answers` on their way back, or the page's own `script`.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const slow = process.env['SLOW_WINDOW'];

/** Holds everything back for so long, and keeps its order. */
const lateBridge = (/** @type {string} */ script) => `
((givePort) => {
  const takeShellPort = () => {
    const port = givePort();
    const late = (act) => (text) => setTimeout(act, 600, text);
    return ${
      slow === 'requests'
        ? '{ ...port, send: late((text) => port.send(text)) }'
        : '{ ...port, onMessage: (listener) => port.onMessage(late(listener)) }'
    };
  };
  ${script}
})(takeShellPort);`;

if (slow === 'script') {
  const { readFile } = fs.promises;
  fs.promises.readFile = async (/** @type {any} */ path, /** @type {any} */ ...rest) => {
    if (/renderer.application\.js$/.test(String(path))) await new Promise((resolve) => setTimeout(resolve, 4000));
    return readFile(path, ...rest);
  };
} else if (slow) {
  const { readFileSync } = fs;
  fs.readFileSync = /** @type {any} */ (
    (/** @type {any} */ path, /** @type {any} */ ...rest) => {
      const text = readFileSync(path, ...rest);
      return /build.bridge\.js$/.test(String(path)) ? lateBridge(String(text)) : text;
    }
  );
}
syncBuiltinESMExports();
