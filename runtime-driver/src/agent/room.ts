import { contextOf } from './conversation.ts';
import { planShortening, roomForWords, unansweredIn } from './shortening.ts';
import { summarize, wordsOfLawyer } from './summary.ts';
import { contextTokens, estimateEntry, estimateRequest, estimateTokens } from './tokens.ts';
import { messageOf } from '../caught-errors.ts';
import { ModelError } from '../internal.ts';
import type { ModelInfo, ResolvedModel } from '../internal.ts';
import type { SessionFile } from '../sessions/session-file.ts';

/** Of a window, so much may be filled before older messages are summed up: estimates err by a fifth. */
const FULL_WINDOW = 0.8;
/** Behind it no answer would find room. */
const LAST_ROOM = 0.9;
/** Beyond this even the most mistaken estimate leaves no doubt, and some servers would drop the question in silence. */
const SURELY_TOO_LONG = 1.25;

/** Each further question would fail like this one. */
const NOT_SUMMED_UP =
  "So the earlier part of this conversation couldn't be summed up, and there is no room left: choose another model to go on.";

/** Keeps one conversation within what its model can read at once. */
export class ConversationRoom {
  private readonly file: SessionFile;
  private readonly notify: (message: string) => void;
  /** Windows that turned out smaller than was said, or guessed, by model. */
  private readonly learned = new Map<string, number>();

  constructor(file: SessionFile, notify: (message: string) => void) {
    this.file = file;
    this.notify = notify;
  }

  /** The model with the window that it really has, as far as that is known. */
  measured(model: ResolvedModel): ResolvedModel {
    const { info } = model;
    const contextWindow = Math.min(info.contextWindow, this.learned.get(nameOf(info)) ?? Infinity);
    return contextWindow === info.contextWindow ? model : { ...model, info: { ...info, contextWindow } };
  }

  /**
   * Sums up older parts before they fill the window. Gives the size of the next request; `fixed` is what goes along
   * with each. Throws a sentence for the user when even what was said last is too long.
   */
  async make(model: ResolvedModel, fixed: string, signal: AbortSignal): Promise<number> {
    const { contextWindow } = model.info;
    const counted = contextTokens(this.file.branch(), fixed, contextWindow);
    if (counted <= contextWindow * FULL_WINDOW) return counted;
    // The count may be another model's, or show that the window is larger than it is said to be.
    const estimate = () => estimateRequest(this.file.branch(), fixed, contextWindow);
    const most = contextWindow * SURELY_TOO_LONG;
    // Before the rest is summed up in vain, which may take a hundred requests.
    if (this.leastSize(model.info, fixed) > most) throw new Error(this.describeTooLong(model.info));
    const size = Math.max(counted, estimate());
    try {
      await this.shorten(model, fixed, signal, { least: estimate() > contextWindow ? 0 : contextWindow / 20 });
    } catch (error) {
      // A filter may refuse the minutes of a case that tells of violence. Some questions still find room without them.
      const kind = error instanceof ModelError ? error.kind : 'refused';
      if (signal.aborted || kind === 'temporary') throw error;
      if (size <= contextWindow * LAST_ROOM) return size;
      if (kind !== 'refused') throw error;
      throw new Error(`${messageOf(error)} ${NOT_SUMMED_UP}`, { cause: error });
    }
    const tokens = estimate();
    if (tokens > most) throw new Error(this.describeTooLong(model.info));
    return tokens;
  }

  /** The model refused the conversation as too long: it reads less than it was thought to. */
  async makeMore(model: ResolvedModel, fixed: string, signal: AbortSignal, refusal: ModelError): Promise<void> {
    const { info } = model;
    const tokens = contextTokens(this.file.branch(), fixed, info.contextWindow);
    this.learned.set(nameOf(info), Math.floor(Math.min(info.contextWindow, tokens) * 0.75));
    const smaller = this.measured(model);
    const mayFit = this.leastSize(smaller.info, fixed) < smaller.info.contextWindow;
    if (mayFit && (await this.shorten(smaller, fixed, signal))) return;
    // A new conversation, or minutes of this one, would help only where something else takes the room.
    throw !mayFit || this.isQuestionLong(smaller.info) ? new Error(this.describeTooLong(smaller.info)) : refusal;
  }

  /** Sums up the older part of the conversation. False when that would free no more than `least` tokens. */
  async shorten(
    model: ResolvedModel,
    fixed: string,
    signal: AbortSignal,
    { least = 0, customInstructions }: { least?: number; customInstructions?: string | undefined } = {},
  ): Promise<boolean> {
    const { file } = this;
    const branch = file.branch();
    const context = contextOf(branch);
    const { contextWindow } = model.info;
    const plan = planShortening(context, contextWindow, estimateTokens(fixed), least);
    if (!plan) return false;
    this.notify('Summing up the earlier part of the conversation to make room.');
    const { summedUp, ...staying } = plan;
    const summary = await summarize(summedUp, {
      model,
      sessionId: file.header.id,
      signal,
      customInstructions,
      question: unansweredIn(context).at(-1)?.message.text,
    });
    const tokensBefore = contextTokens(branch, fixed, contextWindow);
    const stays = new Set(context.filter((entry) => !summedUp.includes(entry)));
    const gone = branch.filter((entry) => !stays.has(entry));
    const said = wordsOfLawyer(gone, roomForWords(contextWindow));
    file.append({ type: 'compaction', summary, ...(said && { said }), ...staying, tokensBefore });
    return true;
  }

  /** What a request holds at least: what was said last, and what goes along with each. */
  private leastSize(info: ModelInfo, fixed: string): number {
    return estimateTokens(fixed) + this.questionSize(info);
  }

  private questionSize({ contextWindow }: ModelInfo): number {
    const question = unansweredIn(contextOf(this.file.branch())).at(-1);
    return question ? estimateEntry(question, contextWindow) : 0;
  }

  private isQuestionLong(info: ModelInfo): boolean {
    return this.questionSize(info) > info.contextWindow / 4;
  }

  private describeTooLong(info: ModelInfo): string {
    return this.isQuestionLong(info)
      ? `Your last message is too long for the model "${info.modelId}". Choose a model that reads more at once, or save the text as a file in the project folder: files are read piece by piece.`
      : `The model "${info.modelId}" reads too little at once for this work. Choose another one, or raise its context length to 32,000 or more.`;
  }
}

function nameOf({ providerId, modelId }: ModelInfo): string {
  return `${providerId}/${modelId}`;
}
