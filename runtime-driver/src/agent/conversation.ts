import type { LanguageModelV3Message, LanguageModelV3Prompt, LanguageModelV3ToolResultPart } from '@ai-sdk/provider';
import type { ModelInfo } from '../internal.ts';
import type {
  AssistantMessage,
  SessionEntry,
  StoredAttachment,
  ToolResultMessage,
  UserMessage,
} from '../sessions/entries.ts';
import { plainName } from '../plain-name.ts';
import type { ShownPictures, StoredPicture } from '../sessions/pictures.ts';
import { readArguments, UNFINISHED_CALL } from '../sessions/transcript.ts';

type AssistantContent = Extract<LanguageModelV3Message, { role: 'assistant' }>['content'];
type UserContent = Extract<LanguageModelV3Message, { role: 'user' }>['content'];

/**
 * What of a branch the model still reads: after a compaction its summary stands for all but the last messages and the
 * questions that had no answer yet. The summary comes first, where its content belongs.
 */
export function contextOf(branch: readonly SessionEntry[]): SessionEntry[] {
  const at = branch.findLastIndex((entry) => entry.type === 'compaction');
  const compaction = branch[at];
  if (compaction?.type !== 'compaction') return [...branch];
  const { firstKeptId, askedIds = [], said } = compaction;
  // What an earlier summary stands for stays away, also behind a question that outlived it.
  const before = contextOf(branch.slice(0, at));
  const firstKept = before.findIndex((entry) => entry.id === firstKeptId);
  const asked = before.filter((entry) => askedIds.includes(entry.id));
  const staying = firstKept < 0 ? [] : before.slice(firstKept);
  const summary = said ? `${compaction.summary}\n\n${said}` : compaction.summary;
  return [{ ...compaction, summary }, ...asked, ...staying, ...branch.slice(at + 1)];
}

/** The conversation in the form the model packages take. A notice stands before the question with its id. */
export function promptOf(
  systemPrompt: string,
  context: readonly SessionEntry[],
  model: ModelInfo,
  pictures: ShownPictures,
  notices: ReadonlyMap<string, { notice: string }>,
): LanguageModelV3Prompt {
  const results = new Map<string, ToolResultMessage>();
  for (const entry of context) {
    if (entry.type === 'message' && entry.message.role === 'toolResult')
      results.set(entry.message.callId, entry.message);
  }
  const prompt: LanguageModelV3Prompt = [{ role: 'system', content: systemPrompt }];
  let isGivenUp = false;
  for (const entry of context) {
    if (entry.type === 'compaction') {
      prompt.push(note(`The conversation so far, in summary. ${AFTER_MINUTES}\n\n${entry.summary}`));
    } else if (entry.type === 'branch_summary') {
      prompt.push(
        note(
          `Summary of another course this conversation took before it was taken back to this point:\n\n${entry.summary}`,
        ),
      );
    } else if (entry.type === 'message' && entry.message.role === 'user') {
      const before = [isGivenUp && GIVEN_UP_WORK, notices.get(entry.id)?.notice];
      isGivenUp = false;
      prompt.push({ role: 'user', content: userContent(entry.message, model, pictures, before) });
    } else if (entry.type === 'message' && entry.message.role === 'assistant') {
      const { message } = entry;
      const content = assistantContent(message, model);
      // Thoughts alone are no message: many services refuse every later question for one.
      if (content.some((part) => part.type !== 'reasoning')) prompt.push({ role: 'assistant', content });
      // Every call needs its result right behind it, whatever became of the run.
      const answers = message.content.flatMap((part) =>
        part.type === 'toolCall' ? [resultPart(part, results.get(part.id), model, pictures)] : [],
      );
      if (answers.length > 0) prompt.push({ role: 'tool', content: answers });
      isGivenUp = message.isGivenUp === true;
    }
  }
  return prompt;
}

const AFTER_MINUTES = 'Before you rely on the wording of a document that is not quoted here, read the passage again.';

/** Otherwise the earlier question would wait for its answer beside the next one. */
const GIVEN_UP_WORK =
  '[The lawyer stopped the work on what was asked before. Do nothing more for it, unless the following goes on with it.]';

function note(text: string): LanguageModelV3Message {
  return { role: 'user', content: [{ type: 'text', text }] };
}

function userContent(
  message: UserMessage,
  model: ModelInfo,
  pictures: ShownPictures,
  before: readonly (string | false | undefined)[],
): UserContent {
  const attachments = message.attachments ?? [];
  const files = attachments.flatMap((attachment) => (attachment.kind === 'file' ? [`- ${attachment.fsPath}`] : []));
  const pictureNames = attachments.flatMap((attachment) =>
    attachment.kind === 'image' ? (attachment.name ?? []) : [],
  );
  const text = [
    ...before,
    // Without their names nobody could say which of them proves something.
    pictureNames.length > 1 ? `Attached pictures, in this order: ${pictureNames.join(', ')}` : '',
    message.expanded ?? message.text,
    files.length > 0 ? `Attached files:\n${files.join('\n')}` : '',
  ]
    .filter(Boolean)
    .join('\n\n');
  return [...(text ? [{ type: 'text' as const, text }] : []), ...pictureParts(attachments, model, pictures)];
}

const NO_ROOM_FOR_PICTURE =
  '[A picture from before, left out because one request holds only so many. If you need it, read its file again or ask for it.]';

function pictureParts(
  attachments: readonly StoredAttachment[],
  model: ModelInfo,
  pictures: ShownPictures,
): UserContent {
  const images = attachments.filter((attachment) => attachment.kind === 'image');
  if (images.length === 0) return [];
  if (model.supportsImages === false) {
    const which = images.length === 1 ? 'A picture' : `${images.length} pictures`;
    return [{ type: 'text', text: `[${which} that this model can't see. Say so if that matters.]` }];
  }
  return images.flatMap((image): UserContent => {
    const shown = pictures.get(image);
    if (!shown) return [{ type: 'text', text: NO_ROOM_FOR_PICTURE }];
    if (shown.length === 0) return [{ type: 'text', text: "[A picture that can't be shown.]" }];
    const note = `[One long picture in ${shown.length} pieces, from top to bottom:]`;
    return [
      ...(shown.length > 1 ? [{ type: 'text' as const, text: note }] : []),
      ...shown.map(({ data, mimeType }) => ({ type: 'file' as const, mediaType: mimeType, data })),
    ];
  });
}

/** All that the model will be shown with this part of the conversation. */
export function picturesIn(context: readonly SessionEntry[]): StoredPicture[] {
  return context.flatMap((entry) => {
    if (entry.type !== 'message' || entry.message.role === 'assistant') return [];
    const shown = entry.message.role === 'user' ? entry.message.attachments : entry.message.pictures;
    return shown?.filter((attachment) => attachment.kind === 'image') ?? [];
  });
}

/** Reasoning and signatures are for the model that made them; another one refuses or misreads them. */
function assistantContent(message: AssistantMessage, model: ModelInfo): AssistantContent {
  const own = message.provider === model.providerId && message.modelId === model.modelId;
  return message.content.flatMap((part): AssistantContent => {
    const providerOptions = own && part.extra ? { providerOptions: part.extra } : {};
    if (part.type === 'toolCall') {
      return [
        {
          type: 'tool-call',
          toolCallId: part.id,
          // A model may call what doesn't exist.
          toolName: plainName(part.name),
          input: argumentsObject(part.arguments),
          ...providerOptions,
        },
      ];
    }
    if (part.type === 'reasoning') return own ? [{ type: 'reasoning', text: part.text, ...providerOptions }] : [];
    return part.text.trim() ? [{ type: 'text', text: part.text, ...providerOptions }] : [];
  });
}

/** Providers take nothing but an object here, even where a model wrote something else. */
function argumentsObject(text: string): unknown {
  const value = readArguments(text);
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : { arguments: value };
}

function resultPart(
  call: { id: string; name: string },
  result: ToolResultMessage | undefined,
  model: ModelInfo,
  pictures: ShownPictures,
): LanguageModelV3ToolResultPart {
  const part = { type: 'tool-result' as const, toolCallId: call.id, toolName: plainName(call.name) };
  const text = result ? readableResult(result, model.contextWindow) : UNFINISHED_CALL;
  if (!result || result.isError) return { ...part, output: { type: 'error-text', value: text || 'The call failed.' } };
  const images = pictureParts(result.pictures ?? [], model, pictures);
  if (images.length === 0) return { ...part, output: { type: 'text', value: text || '[No output.]' } };
  const shown = images.map((image) =>
    image.type === 'text'
      ? { type: 'text' as const, text: image.text }
      : { type: 'image-data' as const, data: String(image.data), mediaType: image.mediaType },
  );
  return { ...part, output: { type: 'content', value: [{ type: 'text', text }, ...shown] } };
}

/** What a model is given of a result. One that fills the whole window would end the conversation. */
export function readableResult({ output }: ToolResultMessage, contextWindow: number): string {
  const text = output.content.map((piece) => piece.text).join('\n');
  const limit = Math.floor(contextWindow / 2);
  // How a command ended, and how to read on, stands at the end.
  const end = Math.floor(limit / 5);
  const left = text.length - limit;
  return left <= 0
    ? text
    : `${text.slice(0, limit - end)}\n\n[${left} characters are left out here: the result is too long for this model. Ask for a smaller part.]\n\n${text.slice(-end)}`;
}
