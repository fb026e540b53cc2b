// Takes the measurements in bench/, all of them or those that are named. Each is one file that exports `measure`, named
// like its figure; the name's last part is the unit.
import { readdirSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { loadSource } from './load-source.mjs';

/** @type {Record<string, string | undefined>} */
const units = { ms: 'ms', s: 's', bytes: 'bytes', ratio: 'times', percent: '%' };
const unitOf = (/** @type {string} */ name) => units[name.slice(name.lastIndexOf('-') + 1)];

const folder = fileURLToPath(new URL('../bench/', import.meta.url));
const figures = readdirSync(folder)
  .map((file) => basename(file, '.ts'))
  .filter((name) => unitOf(name));
/** @type {Record<string, number | undefined>} */
const limits = JSON.parse(readFileSync(new URL('../bench/limits.json', import.meta.url), 'utf8'));
const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !figures.includes(name));
if (unknown.length > 0) {
  console.error(`There is no figure ${unknown.join(', ')}; there are: ${figures.join(', ')}.`);
  process.exit(1);
}

for (const name of wanted.length > 0 ? wanted : figures) {
  try {
    const { measure } = await loadSource(`bench/${name}.ts`);
    const value = Number((await measure()).toPrecision(3));
    console.log(`${name} ${value} ${unitOf(name)}`);
    const limit = limits[name];
    // Apart from the figures, which other programs may read.
    if (limit !== undefined && value > limit) console.error(`${name} is above its limit of ${limit}`);
  } catch (error) {
    console.error(`${name} could not be measured:`, error);
    process.exitCode = 1;
  }
}
process.exit();
