/*
 * Moves a conversation to another entry of its tree and, if asked, has a model sum up the messages
 * left behind. The new leaf is worked out first, then the summary is made, and only then is the
 * file written to. An abort or failure while summing up therefore leaves the leaf unmarked.
 */
import { endOfAnswer } from '../sessions/fork.ts';
import type { SessionFile } from '../sessions/session-file.ts';
import type { SessionTreeNavigationResult } from '../types.ts';
import type { AgentSession } from './agent-session.ts';
import { summarize } from './summary.ts';

export interface NavigationOptions {
  /** The model is to know what was said on the branch that is left. */
  summarize: boolean;
  customInstructions?: string;
}

/** Takes the conversation to another place in its tree. A prompt goes back to the user, to be written anew. */
export async function navigate(
  file: SessionFile,
  targetId: string,
  options: NavigationOptions,
  agent: AgentSession,
  signal: AbortSignal,
): Promise<SessionTreeNavigationResult> {
  const target = file.entry(targetId);
  if (!target) throw new Error('This entry is no longer part of the conversation. Open the branches again.');
  const prompt = target.type === 'message' && target.message.role === 'user' ? target.message : undefined;
  const { entries } = file;
  // A prompt's own entry drops out of the branch, because its text goes back to the editor. A
  // first prompt without a parent gives null.
  const leafId = prompt ? target.parentId : (entries[endOfAnswer(entries, entries.indexOf(target))]?.id ?? null);
  const left = file.branch();
  const kept = new Set(file.branch(leafId).map((entry) => entry.id));
  // With a, b, c, d on the branch and b as the new leaf, c and d are abandoned.
  const abandoned = left.filter((entry) => !kept.has(entry.id));
  let summary: string | undefined;
  if (options.summarize && abandoned.some((entry) => entry.type === 'message')) {
    const model = await agent.resolveModel();
    const { customInstructions } = options;
    try {
      summary = await summarize(abandoned, { model, sessionId: file.header.id, signal, customInstructions });
    } catch (error) {
      // After an abort whatever was thrown counts as cancelled, not as an error.
      if (!signal.aborted) throw error;
      return { aborted: true };
    }
  }
  file.mark({ type: 'leaf', target: leafId });
  if (summary !== undefined) file.append({ type: 'branch_summary', summary, fromId: left.at(-1)?.id ?? '' });
  return prompt ? { editorText: prompt.text } : {};
}
