// Loaded before the program, in tests: no model of whoever runs them may take part. Where Ollama and LM Studio listen on
// this machine, nobody answers, and the provider keys of the environment are forgotten.
import { syncBuiltinESMExports } from 'node:module';
import net from 'node:net';

const usualPorts = [11434, 1234];
const { connect } = net;
/** @type {any} */ (net).connect = (/** @type {any} */ options, /** @type {any[]} */ ...rest) =>
  /** @type {any} */ (connect)(usualPorts.includes(options?.port) ? { ...options, port: 9 } : options, ...rest);
syncBuiltinESMExports();

for (const name of Object.keys(process.env)) if (/_API_KEY$/.test(name)) delete process.env[name];
