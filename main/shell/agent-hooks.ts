import type { EndOfRun, PromptedSession } from '../../runtime-driver/src/types.ts';
import { promptLine } from '../../common/case-context.ts';
import type { LegalBridge } from '../case/legal-bridge.ts';
import { isManagedMode } from '../store/managed-mode.ts';

/** With a new folder of many papers the answer is a while in coming. */
const READING = 'First the papers of this folder are read, then your question is answered.';
const TOLD_AFTER_MS = 3000;

/** Runs before each prompt of an agent. Whatever fails here refuses the prompt. */
export async function beforePrompt(
  bridge: LegalBridge | undefined,
  session: PromptedSession,
): Promise<EndOfRun | undefined> {
  if (!bridge) throw new Error('案件服务尚未就绪');
  const telling = setTimeout(() => session.notify(READING), TOLD_AFTER_MS);
  try {
    await bridge.forPath(session.cwd);
  } finally {
    clearTimeout(telling);
  }
  if (!isManagedMode()) return undefined;
  await bridge.prepareSession(session);
  // The service ends a run by itself in the end; a lawyer's answer must not fail over it.
  return (status) => bridge.account.endModelRun(session.sessionId, status).catch(() => undefined);
}

const LONGEST_TITLE = 36;

/** With managed models no model is asked for a title: it is the beginning of the prompt. */
export function managedThreadTitle(prompt: string): string | undefined {
  const [firstLine = ''] = promptLine(prompt).trim().split(/\r?\n/);
  return firstLine.slice(0, LONGEST_TITLE) || undefined;
}
