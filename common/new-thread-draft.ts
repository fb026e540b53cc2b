import type { ComposerAttachment, ThreadEnvironmentKind } from './composer.ts';
import type { HalfWritten } from './half-written.ts';
import { isRecord } from './read-json.ts';

/** Everything that the user has settled about a thread before it exists. */
export interface NewThreadDraft {
  readonly environment: ThreadEnvironmentKind;
  /** With the case contexts that travel behind the text. */
  readonly prompt: string;
  readonly attachments: readonly ComposerAttachment[];
  /** Chosen for this thread; the project's defaults hold where nothing is. */
  readonly provider: string | undefined;
  readonly modelId: string | undefined;
  readonly thinkingLevel: string | undefined;
}

/** Each project has its own: what is written for one client never turns up with another. */
export const newThreadPlace = (projectId: string) => `new-thread:${projectId}`;

/** Files are kept one by one, under names that say so. */
const FILE = 'file:';

export function newThreadDraftIn(words: HalfWritten): NewThreadDraft {
  const text = (name: string) => (typeof words[name] === 'string' ? words[name] : undefined);
  const files = Object.entries(words).flatMap(([name, value]) =>
    name.startsWith(FILE) && isRecord(value) ? [value as unknown as KeptFile] : [],
  );
  return {
    environment: words['environment'] === 'worktree' ? 'worktree' : 'local',
    prompt: text('prompt') ?? '',
    attachments: files.toSorted((one, other) => one.order - other.order).map(({ attachment }) => attachment),
    provider: text('provider'),
    modelId: text('modelId'),
    thinkingLevel: text('thinkingLevel'),
  };
}

interface KeptFile {
  readonly attachment: ComposerAttachment;
  readonly order: number;
}

/** As it is kept. What isn't there, or is as it begins, is taken away. */
export function wordsOfNewThread(changes: Partial<Omit<NewThreadDraft, 'attachments'>>): HalfWritten {
  return Object.fromEntries(
    Object.entries(changes).map(([name, value]) => [name, value && value !== 'local' ? value : null]),
  );
}

export function wordsOfAttached(added: readonly ComposerAttachment[], words: HalfWritten): HalfWritten {
  const orders = Object.values(words).map((value) => (isRecord(value) && Number(value['order'])) || 0);
  const next = Math.max(0, ...orders) + 1;
  return Object.fromEntries(added.map((attachment, at) => [FILE + attachment.id, { attachment, order: next + at }]));
}

/** Takes away what was sent. What was written and added meanwhile belongs to the next thread. */
export function wordsSentWith(
  sent: { readonly prompt?: string; readonly attachments?: readonly { readonly id: string }[] },
  words: HalfWritten,
): HalfWritten {
  const names = (sent.attachments ?? []).map(({ id }) => FILE + id).filter((name) => name in words);
  const { prompt } = newThreadDraftIn(words);
  return {
    ...Object.fromEntries(names.map((name) => [name, null])),
    // Whoever typed on while the thread began goes on behind the question.
    ...(sent.prompt && prompt.startsWith(sent.prompt)
      ? wordsOfNewThread({ prompt: prompt.slice(sent.prompt.length).trimStart() })
      : {}),
  };
}
