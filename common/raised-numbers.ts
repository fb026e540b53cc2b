/** The sign of a note behind a sum must not become one of its digits: "£1,850²" is not £18,502, nor 85 m² a number more. */

const raised = '⁰¹²³⁴⁵⁶⁷⁸⁹';

/** Words that stand higher, as in "1st", need no other letters. */
export const raiseNumbers = (text: string): string =>
  /^\s*\d{1,3}(?:, ?\d{1,3})*\s*$/.test(text) ? text.replace(/\d/g, (digit) => raised[Number(digit)]!) : text;

/** As the same words are written without looks. */
export const lowerNumbers = (text: string): string =>
  text.replace(/[⁰¹²³⁴-⁹]/g, (digit) => String(raised.indexOf(digit)));
