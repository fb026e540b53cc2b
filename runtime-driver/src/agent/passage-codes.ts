/**
 * Numbers as short codes of letters. A model that reads `contract-22` beside clause 2.2 writes the clause's number where
 * the passage's belongs, and cites the wrong one; letters it can only copy. None of these is a digit of an identifier,
 * a vowel of a word, or looks like another sign.
 */
const letters = 'ghjkmnpqrstvwxyz';

export const codePattern = `[${letters}]{2,}`;

/** Every number from 1 on has one code, and every code of two letters and more one number. */
export function codeOf(number: number): string {
  let code = '';
  for (let left = number + letters.length; left > 0; left = Math.floor((left - 1) / letters.length)) {
    code = letters[(left - 1) % letters.length]! + code;
  }
  return code;
}

export function numberOf(code: string): number {
  return (
    Array.from(code, (letter) => letters.indexOf(letter) + 1).reduce((sum, digit) => sum * letters.length + digit, 0) -
    letters.length
  );
}
