/**
 * Numbers as short codes of letters. A model that reads `contract-22` beside clause 2.2 writes the clause's number where
 * the passage's belongs, and cites the wrong one; letters it can only copy. None of these is a digit of an identifier,
 * a vowel of a word, or looks like another sign.
 *
 * Neighbours have nothing in common: in a long answer a model takes the code of the line above or below if they look
 * alike. Each document begins at a place of its own, or a model learns the codes of the first lines by heart and counts. And
 * most codes stand for no passage of a document, so that a slip is found out instead of opening another one.
 */
const letters = 'ghjkmnpqrstvwxyz';
const shortest = 3;

export const codePattern = `[${letters}]{${shortest},}`;

/** How many codes have this length. */
const room = (length: number) => letters.length ** length;
/** One step to the next number changes every letter: the digits of the golden section do. */
const step = (length: number) => Math.floor(0x9e3779 / letters.length ** (6 - length));

/** Every number from 1 to some 17 million has one code in each document. */
export function codeOf(number: number, document: string): string {
  let length = shortest;
  let place = number - 1;
  for (; place >= room(length); length++) place -= room(length);
  let left = (((place + startOf(document)) % room(length)) * step(length)) % room(length);
  let code = '';
  for (let at = 0; at < length; at++) {
    code = letters[left % letters.length]! + code;
    left = Math.floor(left / letters.length);
  }
  return code;
}

/** From digits of its identifier that the model doesn't read. */
const startOf = (document: string) => Number.parseInt(document.slice(-6), 16);
