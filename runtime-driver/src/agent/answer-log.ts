import type { ModelInfo } from '../internal.ts';
import { textOf } from '../sessions/entries.ts';
import type { AssistantMessage, AssistantPart } from '../sessions/entries.ts';
import type { SessionFile } from '../sessions/session-file.ts';
import type { AgentMessage } from '../types.ts';
import type { AgentEvent } from './agent-session.ts';
import { completeParts, keptText } from './answer.ts';
import type { ArrivingAnswer } from './answer.ts';
import type { ToolCall } from './tool-calls.ts';

type EndOfWork = Pick<AssistantMessage, 'stopReason' | 'errorMessage' | 'help' | 'isGivenUp'>;
type Revise = (message: AgentMessage) => Promise<AgentMessage>;

/** Puts the answers of a session's models into its file, whole or broken off. */
export class AnswerLog {
  private readonly file: SessionFile;
  private readonly emit: (event: AgentEvent) => void;

  constructor(file: SessionFile, emit: (event: AgentEvent) => void) {
    this.file = file;
    this.emit = emit;
  }

  /** `revise` is what extensions make of the answer; `shown` is what was streamed of it. */
  async keep(arriving: ArrivingAnswer, shown: string, model: ModelInfo, revise: Revise): Promise<AssistantMessage> {
    const known = this.knownCallIds();
    const content = completeParts(arriving).map((part) => (part.type === 'toolCall' ? uniqueCall(part, known) : part));
    const message = messageOfModel(model, {
      content,
      stopReason: arriving.stopReason,
      ...(arriving.usage ? { usage: arriving.usage } : {}),
    });
    const final = await revised(message, revise);
    this.file.append({ type: 'message', message: final });
    const text = textOf(final);
    if (text !== shown) this.emit({ type: 'textReplaced', text });
    this.emit({ type: 'messageEnd', message: final });
    return final;
  }

  /** How a run ended that gave no whole answer, with what there is of one: a thread opened days later still says why. */
  async keepEnd(
    arriving: ArrivingAnswer | undefined,
    model: ModelInfo | undefined,
    end: EndOfWork,
    revise: Revise,
  ): Promise<void> {
    const said = messageOfModel(model, { content: arriving ? keptText(arriving) : [], ...end });
    // Half an answer is read and cited too.
    const message = said.content.length > 0 ? await revised(said, revise) : said;
    if (textOf(message) !== textOf(said)) this.emit({ type: 'textReplaced', text: textOf(message) });
    try {
      this.file.append({ type: 'message', message });
    } catch {
      // The file can't be written: that is most likely why the run ended, and is being told.
    }
    this.emit({ type: 'messageEnd', message });
  }

  /** Some servers count their calls from zero in every answer; rows, results and retries are found by the id. */
  private knownCallIds(): Set<string> {
    const ids = new Set<string>();
    for (const entry of this.file.entries) {
      if (entry.type !== 'message' || entry.message.role !== 'assistant') continue;
      for (const part of entry.message.content) if (part.type === 'toolCall') ids.add(part.id);
    }
    return ids;
  }
}

async function revised(message: AssistantMessage, revise: Revise): Promise<AssistantMessage> {
  const announced = { role: 'assistant', content: message.content };
  const answer = await revise(announced);
  return answer === announced ? message : { ...message, content: answer.content.filter(isAssistantPart) };
}

function messageOfModel(
  model: ModelInfo | undefined,
  rest: Omit<AssistantMessage, 'role' | 'provider' | 'modelId'>,
): AssistantMessage {
  return { role: 'assistant', provider: model?.providerId ?? '', modelId: model?.modelId ?? '', ...rest };
}

function uniqueCall(call: ToolCall, known: Set<string>): ToolCall {
  let id = call.id || 'call';
  for (let count = 2; known.has(id); count++) id = `${call.id || 'call'}_${count}`;
  known.add(id);
  return id === call.id ? call : { ...call, id };
}

function isAssistantPart(part: { type: string; [key: string]: unknown }): part is AssistantPart {
  if (part.type === 'toolCall')
    return typeof part['id'] === 'string' && typeof part['name'] === 'string' && typeof part['arguments'] === 'string';
  return (part.type === 'text' || part.type === 'reasoning') && typeof part['text'] === 'string';
}
