// Refuses a Node that `engines` in package.json doesn't name. In the words of the oldest Node, which has to read this too.
'use strict';
const range = require('../package.json').engines.node;

const numbers = (/** @type {string} */ text) =>
  text
    .replace(/[^\d.]/g, '')
    .split('.')
    .map(Number);

/** Both as lists of numbers. */
function isAtLeast(/** @type {number[]} */ version, /** @type {number[]} */ least) {
  const differing = version.findIndex((number, place) => number !== least[place]);
  return differing < 0 || Number(version[differing]) > Number(least[differing]);
}

/** Knows `^1.2.3` and `>=1.2.3`, with `||` between them. */
function isSupported(/** @type {string} */ version) {
  const own = numbers(version);
  return range.split('||').some((rule) => {
    const least = numbers(rule);
    return isAtLeast(own, least) && (rule.includes('>=') || own[0] === least[0]);
  });
}

if (!isSupported(process.versions.node)) {
  const wanted = range.replace(/\.0\b/g, '').replace(/\^| \|\|/g, (sign) => (sign === '^' ? '' : ','));
  console.error(`Corvelane needs Node ${wanted.replace(/>=(\S+)/, '$1 or newer')}; this is ${process.versions.node}.`);
  process.exit(1);
}

module.exports = { isSupported };
