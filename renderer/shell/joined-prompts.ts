import { caseContextBlock, replaceCaseContextText, splitCaseContext } from '../../common/case-context.ts';

/** What is written already isn't added again: a button may be pressed twice, or for one passage after the other. */
export function joinPrompts(before: string, added: string): string {
  const [written, more] = [splitCaseContext(before), splitCaseContext(added)];
  const known = new Set(written.contexts.map(caseContextBlock));
  const contexts = more.contexts.map(caseContextBlock).filter((context) => !known.has(context));
  const text = written.text.includes(more.text.trim()) ? '' : more.text;
  return (before && text ? `${before}\n\n${text}` : before + text) + contexts.join('');
}

/** A prompt that others wrote is often gone on with, and behind an English sentence a blank is expected. */
export function promptToGoOnWith(prompt: string): string {
  const { text } = splitCaseContext(prompt);
  return text.endsWith('.') ? replaceCaseContextText(prompt, `${text} `) : prompt;
}

/**
 * A prompt to try a skill with. Its command has to stand first; the words that are written already become its request,
 * without the command of a skill that was tried before.
 */
export function promptForSkill(written: string, skill: string): string {
  const words = written.replace(/^\s*\/\S*\s*/, '');
  if (!words.trim()) return skill;
  return skill.startsWith('/') ? `${skill.trimEnd()} ${words}` : joinPrompts(words, skill);
}
