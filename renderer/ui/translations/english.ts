import { caseViewsChinese } from './case-views.ts';

/** What the case side says in Chinese where the page has a text of its own for the same. */
export const english: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(caseViewsChinese).map(([english, chinese]) => [chinese, english]),
);

/** Texts with a number, for one. */
export const singularEnglish: Readonly<Record<string, string>> = {
  '{count} changed papers are not in the copy.': '1 changed paper is not in the copy.',
  '{count} commands': '1 command',
  '{count} conversations': '1 conversation',
  '{count} more are not named here.': 'One more is not named here.',
  '{count} problems': '1 problem',
  '{count} models': '1 model',
  '{count} settings found': '1 setting found',
  '{count} tools': '1 tool',
};
