import type { LanguageModelV3Message, LanguageModelV3Prompt, LanguageModelV3StreamPart } from '@ai-sdk/provider';
import type { ResolvedModel } from '../internal.ts';
import { nativeTools } from '../tools/native-tools.ts';
import { codeOf, codePattern, numberOf } from './passage-codes.ts';

/**
 * The model reads and writes `b94e703a` for a long identifier and `b94e703a-xx` for a numbered one: they are a third of
 * what it would write otherwise. Everybody else keeps the whole ones: files, tools and windows.
 *
 * Thoughts are left alone, because their makers sign them, and so are the calls and results of the native tools: a
 * command means what lies on the disk.
 */
export function withShortIds(model: ResolvedModel): ResolvedModel {
  return {
    ...model,
    async *stream(request) {
      const ids = new ShortIds();
      yield* wholeAgain(model.stream({ ...request, prompt: shortPrompt(request.prompt, ids) }), ids);
    },
  };
}

/** Eight decimal digits alone could be taken for a date or a sum, so four more stand behind them. */
const beginning = String.raw`\d{8}-[\da-f]{4}|(?!\d{8})[\da-f]{8}`;
const uuid = String.raw`(?=(${beginning}))[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}`;
/** Not those in paths and addresses, which have to lead somewhere as they are written. */
const wholeId = new RegExp(String.raw`(?<![\w/\\=.-])${uuid}(?:-([1-9]\d{0,6}))?(?![\w/-]|\.\w|\\(?!"))`, 'gi');
const shortId = new RegExp(String.raw`(?<![\w-])(${beginning})(?:-(${codePattern}))?(?![\w-])`, 'gi');

/** The identifiers of one request. The order in which they come decides, so that the same beginning stays the same. */
class ShortIds {
  private readonly wholes = new Map<string, string>();
  /** The documents of which passages were told. */
  private readonly documents = new Set<string>();
  /** The passages that were told, by their codes; nothing where several have the same. */
  private readonly passages = new Map<string, string | undefined>();

  shorten(text: string): string {
    return text.replace(wholeId, (id: string, beginning: string, number: string | undefined) => {
      const whole = id.slice(0, 36).toLowerCase();
      const short = beginning.toLowerCase();
      const known = this.wholes.get(short);
      if (known === undefined) this.wholes.set(short, whole);
      else if (known !== whole) return id;
      if (number === undefined) return short;
      const code = codeOf(Number(number), whole);
      const passage = `${whole}-${number}`;
      this.documents.add(whole);
      const isOnly = !this.passages.has(code) || this.passages.get(code) === passage;
      this.passages.set(code, isOnly ? passage : undefined);
      return `${short}-${code}`;
    });
  }

  /** What isn't known stays as it is written: whoever is to use it refuses it. */
  complete(text: string): string {
    return text.replace(shortId, (written: string, beginning: string, code: string | undefined) => {
      const whole = this.wholes.get(beginning.toLowerCase());
      if (whole === undefined) return written;
      if (code === undefined) return whole;
      if (this.documents.has(whole)) return `${whole}-${numberOf(code.toLowerCase(), whole)}`;
      // Of a file, whose passages bear the id of its version.
      return this.passages.get(code.toLowerCase()) ?? written;
    });
  }
}

const ownIds = new Set(nativeTools.map(({ name }) => name));

function shortPrompt(prompt: LanguageModelV3Prompt, ids: ShortIds): LanguageModelV3Prompt {
  return prompt.map((message) => shortMessage(message, ids));
}

function shortMessage(message: LanguageModelV3Message, ids: ShortIds): LanguageModelV3Message {
  if (message.role === 'system') return { ...message, content: ids.shorten(message.content) };
  const content = message.content.map((part) => {
    switch (part.type) {
      case 'text':
        return { ...part, text: ids.shorten(part.text) };
      case 'tool-call':
        return ownIds.has(part.toolName) ? part : { ...part, input: shortValue(part.input, ids) };
      case 'tool-result':
        return ownIds.has(part.toolName) ? part : { ...part, output: shortValue(part.output, ids) };
      default:
        return part;
    }
  });
  return { ...message, content } as LanguageModelV3Message;
}

/** All texts of a value; the data of a picture holds no identifier. */
function shortValue(value: unknown, ids: ShortIds): unknown {
  if (typeof value === 'string') return ids.shorten(value);
  if (Array.isArray(value)) return value.map((item) => shortValue(item, ids));
  if (typeof value !== 'object' || value === null) return value;
  const isPicture = 'type' in value && value.type === 'image-data';
  if (isPicture) return value;
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, shortValue(item, ids)]));
}

async function* wholeAgain(
  stream: AsyncIterable<LanguageModelV3StreamPart>,
  ids: ShortIds,
): AsyncGenerator<LanguageModelV3StreamPart> {
  const reader = new IdReader(ids);
  let textId = '';
  const rest = (): LanguageModelV3StreamPart[] => {
    const delta = reader.rest();
    return delta ? [{ type: 'text-delta', id: textId, delta }] : [];
  };
  try {
    for await (const part of stream) {
      if (part.type === 'text-delta') {
        if (part.id !== textId) yield* rest();
        textId = part.id;
        yield { ...part, delta: reader.take(part.delta) };
        continue;
      }
      yield* rest();
      const isForeign = part.type === 'tool-call' && !ownIds.has(part.toolName);
      yield isForeign ? { ...part, input: ids.complete(part.input) } : part;
    }
  } catch (error) {
    // Half an answer is kept too.
    yield* rest();
    throw error;
  }
}

const separator = String.raw`[\s,，、;；]+`;
const anyId = String.raw`[\da-f]{8}[\da-z-]*`;
const opening = String.raw`[[［【]{1,2}\s*(?:${anyId}${separator})*`;
/** What may turn out to be an identifier, with the brackets before it. */
const unfinished = new RegExp(String.raw`(?:${opening}|(?<![\w-]))(?:[\da-f]{1,7}|${anyId})?$`, 'i');
/** What the longest pair of brackets holds that anybody writes. */
const longestHeld = 500;

/** Takes a text in the pieces in which it arrives, which may end anywhere in an identifier. */
class IdReader {
  private readonly ids: ShortIds;
  private held = '';
  /** Stands for the letter that was given on last: behind one no identifier begins. */
  private before = '';

  constructor(ids: ShortIds) {
    this.ids = ids;
  }

  take(piece: string): string {
    const text = this.before + this.held + piece;
    const near = Math.max(0, text.length - longestHeld);
    const tail = unfinished.exec(text.slice(near));
    const end = tail ? near + tail.index : text.length;
    const said = this.ids.complete(text.slice(0, end)).slice(this.before.length);
    this.held = text.slice(end);
    if (end > 0) this.before = /[\w-]/.test(text[end - 1]!) ? '_' : '';
    return said;
  }

  /** The answer has ended here. An identifier in open brackets was cut off, and what is left of it names another place. */
  rest(): string {
    const { before, held } = this;
    this.held = '';
    this.before = '';
    if (/^(?:\[\[|[[［【].*[\da-f]{8})/is.test(held)) return '';
    return this.ids.complete(before + held).slice(before.length);
  }
}
