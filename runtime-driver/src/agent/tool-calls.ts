import { stat } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { messageOf } from '../caught-errors.ts';
import type { KeyGuard } from '../config/key-guard.ts';
import type { SessionExtensions } from '../extensions/session-extensions.ts';
import type { ReadingWork } from '../reading-work.ts';
import type { AssistantPart, ToolResultMessage } from '../sessions/entries.ts';
import type { Pictures } from '../sessions/pictures.ts';
import { readArguments } from '../sessions/transcript.ts';
import { isSameFile, KEYS_ARE_PRIVATE, resolvePath } from '../tools/tool.ts';
import type { KnownTexts } from '../tools/known-texts.ts';
import { checkArguments } from './tool-arguments.ts';
import type { NativeContext, NativeTool, NativeToolResult } from '../tools/tool.ts';
import type { ExtensionContext, ToolDefinition } from '../types.ts';

export type ToolCall = Extract<AssistantPart, { type: 'toolCall' }>;

export interface ToolCallSurroundings {
  tools: ReadonlyMap<string, ToolDefinition>;
  extensions: SessionExtensions;
  contextOf(tool: ToolDefinition): ExtensionContext;
  pictures: Pictures;
  keys: KeyGuard;
  reading: ReadingWork;
  knownTexts: KnownTexts;
  signal: AbortSignal;
  /** The limit for one answer ended the last call before its end. */
  isCutOff: boolean;
  onStart(call: ToolCall, input: unknown): void;
  onUpdate(call: ToolCall, update: { text?: string; progress?: number }): void;
  onEnd(call: ToolCall, result: ToolResultMessage): void;
}

/** A network drive that was asleep may take that long. */
const WAKING_MS = 5000;
const ABORTED_CALL = 'Aborted by the user.';
const CUT_OFF_CALL =
  'This call was longer than one answer of yours may be, so its end is missing and nothing was done. Do it in parts: ' +
  'write the first part of the text, at most half as long, and add the next ones behind it with further calls.';

export interface OutcomeOfCalls {
  /** A tool asked for the end of the turn. */
  hasEnded: boolean;
  /** The same text for the same calls with the same results. */
  step: string;
  /** Every call failed. */
  isMistake: boolean;
}

/**
 * Carries out the calls of one answer. Neighbouring calls that only look at files run side by side; everything else
 * waits for its turn, because a later call may count on an earlier one.
 */
export async function runToolCalls(
  calls: readonly ToolCall[],
  surroundings: ToolCallSurroundings,
): Promise<OutcomeOfCalls> {
  const results: ToolResultMessage[] = [];
  let hasEnded: boolean = false;
  for (let at = 0; at < calls.length;) {
    let end = at + 1;
    if (isReadOnly(calls[at], surroundings)) while (end < calls.length && isReadOnly(calls[end], surroundings)) end++;
    const group = calls.slice(at, end).map((call) => runToolCall(call, hasEnded, surroundings));
    results.push(...(await Promise.all(group)));
    hasEnded = results.some(({ output }) => output.terminate === true);
    at = end;
  }
  return { hasEnded, step: describeStep(calls, results), isMistake: results.every((result) => result.isError) };
}

function describeStep(calls: readonly ToolCall[], results: readonly ToolResultMessage[]): string {
  const tried = calls.map((call) => {
    const input = readArguments(call.arguments);
    // A call that can't be read is a new one each time, and the same mistake.
    return [call.name, typeof input === 'string' ? '' : input];
  });
  return JSON.stringify([tried, results.map(({ output }) => output.content)]);
}

function isReadOnly(call: ToolCall | undefined, { tools }: ToolCallSurroundings): boolean {
  const tool = tools.get(call?.name ?? '') as Partial<NativeTool> | undefined;
  return tool?.readOnly === true;
}

async function runToolCall(
  call: ToolCall,
  isLate: boolean,
  surroundings: ToolCallSurroundings,
): Promise<ToolResultMessage> {
  const { extensions, pictures, keys, signal } = surroundings;
  const input = readArguments(call.arguments);
  surroundings.onStart(call, input);
  let failed = false;
  let output: NativeToolResult;
  try {
    if (signal.aborted) throw new Error(ABORTED_CALL);
    if (isLate) throw new Error('Not carried out: the call before it ended the turn.');
    output = await orAborted(execute(call, input, surroundings), signal);
  } catch (error) {
    failed = true;
    output = { content: [{ type: 'text', text: signal.aborted ? ABORTED_CALL : messageOf(error) }] };
  }
  const { pictures: shown, ...answer } = output;
  const plain = withoutKeys(answer, keys);
  const event = { toolCallId: call.id, toolName: call.name, isError: failed, ...plain };
  const isError = signal.aborted
    ? failed
    : await orAborted(extensions.countsAsFailed(event), signal).catch(() => failed);
  const result: ToolResultMessage = {
    role: 'toolResult',
    callId: call.id,
    toolName: call.name,
    isError,
    output: plain,
    ...(shown ? { pictures: await pictures.take(shown) } : {}),
  };
  surroundings.onEnd(call, result);
  return result;
}

async function execute(call: ToolCall, sent: unknown, surroundings: ToolCallSurroundings): Promise<NativeToolResult> {
  const { tools, extensions, keys, signal } = surroundings;
  const tool = tools.get(call.name);
  if (!tool)
    throw new Error(`There is no tool "${call.name}". These can be used now: ${[...tools.keys()].join(', ')}.`);
  if (typeof sent === 'string' && surroundings.isCutOff) throw new Error(CUT_OFF_CALL);
  const input = tool.checkArguments === false ? sent : await checkArguments(tool, sent);
  const context = nativeContext(surroundings.contextOf(tool), surroundings);
  if ('readOnly' in tool) {
    // Otherwise a file would be written into an empty folder of the same name, such as that of a drive that is unplugged.
    if (!(await answers(context.cwd))) {
      throw new Error(
        `The folder of this project can't be reached: ${context.cwd}. It was moved or deleted, or its drive is not connected.`,
      );
    }
    if (isSameFile(pathIn(input, context.cwd), keys.file)) throw new Error(KEYS_ARE_PRIVATE);
  }
  const reason = await extensions.blockedBecause({ toolCallId: call.id, toolName: call.name, input });
  if (reason !== undefined) throw new Error(reason);
  signal.throwIfAborted();
  const onUpdate = (update: { text?: string; progress?: number }) =>
    surroundings.onUpdate(call, withoutKeys(update, keys));
  const result = await tool.execute(call.id, input, signal, onUpdate, context);
  // An extension's tool may answer anything; what is stored must be readable later.
  const content = Array.isArray(result?.content) ? result.content : [];
  return { ...result, content: content.filter((part) => typeof part?.text === 'string') };
}

/** The tools look at files without waiting, and the whole program would stop at a drive that has gone silent. */
async function answers(folder: string): Promise<boolean> {
  const look = stat(folder).then(
    () => true,
    () => false,
  );
  return Promise.race([look, delay(WAKING_MS, false, { ref: false })]);
}

function nativeContext(context: ExtensionContext, { keys, reading, knownTexts }: ToolCallSurroundings): NativeContext {
  // Its getters must be asked at the moment of use.
  return Object.create(context, {
    keyFile: { value: keys.file },
    knownTexts: { value: knownTexts },
    reading: { value: reading },
  }) as NativeContext;
}

function pathIn(input: unknown, cwd: string): string {
  const { path } = (input ?? {}) as { path?: unknown };
  return typeof path === 'string' ? resolvePath(cwd, path) : cwd;
}

/** Whatever way a key took into a tool's answer, it goes no further: neither to the model nor into the thread's file. */
function withoutKeys<Value extends object>(value: Value, keys: KeyGuard): Value {
  const text = JSON.stringify(value);
  const hidden = keys.hide(text);
  return hidden === text ? value : (JSON.parse(hidden) as Value);
}

/** Ends with the signal even when the work itself doesn't care about it. */
export function orAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(signal.reason instanceof Error ? signal.reason : new Error(ABORTED_CALL));
    signal.addEventListener('abort', onAbort, { once: true });
    if (signal.aborted) onAbort();
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', onAbort));
  });
}
