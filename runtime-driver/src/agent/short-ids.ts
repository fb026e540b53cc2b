import type { LanguageModelV3Message, LanguageModelV3Prompt, LanguageModelV3StreamPart } from '@ai-sdk/provider';
import type { ResolvedModel } from '../internal.ts';
import { readArguments } from '../sessions/transcript.ts';
import { nativeTools } from '../tools/native-tools.ts';
import { codeOf, codePattern } from './passage-codes.ts';

/**
 * The model reads and writes `b94e703a` for a long identifier and `b94e703a-xyz` for a numbered one: they are a third of
 * what it would write otherwise. Everybody else keeps the whole ones: files, tools and windows.
 *
 * Short are only those that the program has named, and the conversation tells which these are. Any other number is of a
 * paper or of the lawyer, and passes through both ways as it was written.
 *
 * Thoughts are left alone, because their makers sign them, and so are the calls and results of the native tools: a
 * command means what lies on the disk.
 */
export function withShortIds(model: ResolvedModel, isFromProgram: (toolName: string) => boolean): ResolvedModel {
  return {
    ...model,
    async *stream(request) {
      const ids = new ShortIds();
      yield* wholeAgain(model.stream({ ...request, prompt: shortPrompt(request.prompt, ids, isFromProgram) }), ids);
    },
  };
}

const uuid = String.raw`[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}`;
/** Where only the program writes an identifier: passages, links of files, and the files behind a question. */
const places = String.raw`(?:\[\[|")(${uuid})-\d+(?:\]\]|")|corvelane-file:(${uuid}):(${uuid})`;
const inTexts = new RegExp(String.raw`${places}|"(?:file|version)Id":"(${uuid})"`, 'g');
/** What a record quotes of others has `\"id\":\"` there, so it never fits. */
const inRecords = new RegExp(String.raw`${places}|"\w*[iI]d":"(${uuid})"`, 'g');

/** Not those in paths and addresses, which have to lead somewhere as they are written. */
const wholeId = new RegExp(String.raw`(?<![\w/\\=.-])(${uuid})(?:-([1-9]\d{0,6}))?(?![\w/-]|\.\w|\\(?!"))`, 'g');
const shortId = new RegExp(String.raw`(?<![\w-])([\da-f]{8}(?:-[\da-f]{4})?)(?:-(${codePattern}))?(?![\w-])`, 'gi');

/** The identifiers of one request. The order in which they come decides, so that the same beginning stays the same. */
class ShortIds {
  private readonly shorts = new Map<string, string>();
  /** Of documents and passages, by what the model reads. */
  private readonly wholes = new Map<string, string>();
  /** The documents of which passages were told. */
  private readonly documents = new Set<string>();
  /** The passages that were told, by their codes; nothing where several have the same. */
  private readonly passages = new Map<string, string | undefined>();

  learn(text: string, named: RegExp): void {
    for (const [, ...found] of text.matchAll(named)) {
      for (const id of found) {
        // Eight decimal digits alone could be taken for a date or a sum, so four more stand behind them.
        const short = id?.slice(0, /^\d{8}/.test(id) ? 13 : 8);
        if (!id || !short || this.wholes.has(short)) continue;
        this.shorts.set(id, short);
        this.wholes.set(short, id);
      }
    }
  }

  shorten(text: string): string {
    return text.replace(wholeId, (written: string, id: string, number: string | undefined) => {
      const short = this.shorts.get(id);
      if (short === undefined || number === undefined) return short ?? written;
      const code = codeOf(Number(number), id);
      this.documents.add(short);
      this.wholes.set(`${short}-${code}`, written);
      const isOnly = !this.passages.has(code) || this.passages.get(code) === written;
      this.passages.set(code, isOnly ? written : undefined);
      return `${short}-${code}`;
    });
  }

  /** What nobody has told stays as it is written: whoever is to use it refuses it. */
  complete(text: string): string {
    return text.replace(shortId, (written: string, beginning: string, code: string | undefined) => {
      const whole = this.wholes.get(written.toLowerCase());
      if (whole !== undefined || code === undefined) return whole ?? written;
      const short = beginning.toLowerCase();
      // The passages of a file bear the id of its version.
      const isFile = this.wholes.has(short) && !this.documents.has(short);
      return (isFile ? this.passages.get(code.toLowerCase()) : undefined) ?? written;
    });
  }
}

const nativeNames = new Set(nativeTools.map(({ name }) => name));

function shortPrompt(
  prompt: LanguageModelV3Prompt,
  ids: ShortIds,
  isFromProgram: (toolName: string) => boolean,
): LanguageModelV3Prompt {
  const shorten = (named?: RegExp) => (text: string) => {
    if (named) ids.learn(text, named);
    return ids.shorten(text);
  };
  const inQuestions = shorten(inTexts);
  // An answer that is no record quotes conversations as they are.
  const inAnswers = (text: string) => shorten(text.startsWith('{') ? inRecords : inTexts)(text);
  return prompt.map((message) => {
    if (message.role === 'system') return { ...message, content: shorten(inRecords)(message.content) };
    const content = message.content.map((part) => {
      if (part.type === 'text') return { ...part, text: inQuestions(part.text) };
      if (!('toolName' in part) || nativeNames.has(part.toolName)) return part;
      if (part.type === 'tool-call') return { ...part, input: withTexts(part.input, shorten()) };
      return { ...part, output: withTexts(part.output, isFromProgram(part.toolName) ? inAnswers : shorten()) };
    });
    return { ...message, content } as LanguageModelV3Message;
  });
}

/** Changes all texts of a value; the data of a picture is none. */
function withTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value);
  if (Array.isArray(value)) return value.map((item) => withTexts(item, change));
  if (typeof value !== 'object' || value === null) return value;
  if ('type' in value && value.type === 'image-data') return value;
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [change(name), withTexts(item, change)]));
}

/** The last word of what has arrived may go on in the next piece; in brackets it is part of a citation. */
const unfinished = /(?:[[［【]{1,2}\s*(?:[\da-f]{8}[\w-]*[\s,，、;；]+)*|(?<![\w-]))[\w-]*$/i;
/** What the longest pair of brackets holds that anybody writes. */
const longestHeld = 500;

async function* wholeAgain(
  stream: AsyncIterable<LanguageModelV3StreamPart>,
  ids: ShortIds,
): AsyncGenerator<LanguageModelV3StreamPart> {
  let textId = '';
  let held = '';
  /** The text has ended here. An identifier in open brackets was cut off, and what is left of it names another place. */
  const rest = (): LanguageModelV3StreamPart[] => {
    const whole = ids.complete(held);
    const isCut = held.startsWith('[[') || (/^[[［【]/.test(held) && whole !== held);
    held = '';
    return isCut || !whole ? [] : [{ type: 'text-delta', id: textId, delta: whole }];
  };
  try {
    for await (const part of stream) {
      if (part.type === 'text-delta') {
        if (part.id !== textId) yield* rest();
        textId = part.id;
        const text = held + part.delta;
        const [tail = ''] = unfinished.exec(text.slice(-longestHeld)) ?? [];
        held = tail;
        yield { ...part, delta: ids.complete(text.slice(0, text.length - tail.length)) };
        continue;
      }
      yield* rest();
      const isShort = part.type === 'tool-call' && !nativeNames.has(part.toolName);
      yield isShort ? { ...part, input: wholeArguments(part.input, ids) } : part;
    }
  } catch (error) {
    // Half an answer is kept too.
    yield* rest();
    throw error;
  }
}

/** Read first: as written, the sign of a line break stands before an identifier like a letter. */
function wholeArguments(input: string, ids: ShortIds): string {
  const value = readArguments(input);
  return typeof value === 'string' ? input : JSON.stringify(withTexts(value, (text) => ids.complete(text)));
}
