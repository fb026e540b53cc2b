import { promptLine } from '../../common/case-context.ts';
import { formatOf, knownFormat } from '../../common/file-formats.ts';
import { isRecord } from '../../common/read-json.ts';
import type { ToolItem, ToolStatus, TranscriptItem } from '../../common/transcript.ts';
import type { Translate } from '../ui/i18n.tsx';

/** Drawn above and below the visible part of a virtualised timeline. */
export const OVERSCAN_PX = 720;
/** Between two rows of a virtualised timeline. */
export const ROW_GAP_PX = 14;
/** Left above a prompt that the timeline scrolls to. */
export const SCROLL_TO_PADDING_PX = 16;
/** Only transcripts of more items may be virtualised. */
export const VIRTUALIZATION_THRESHOLD = 80;
/** How long after a wheel turn or a press a scroll counts as the reader's own. */
export const TIMELINE_SCROLL_INTENT_WINDOW_MS = 750;
/** A timeline closer than this to its end counts as being there. */
export const TIMELINE_NEAR_BOTTOM_PX = 32;

export function isNearBottom(pane: Pick<Element, 'scrollHeight' | 'scrollTop' | 'clientHeight'>): boolean {
  return pane.scrollHeight - pane.scrollTop - pane.clientHeight < TIMELINE_NEAR_BOTTOM_PX;
}

/** Differs whenever the thread, the number of its rows or anything in the last row differs. */
export function buildTranscriptChangeMarker(sessionKey: string, transcript: readonly TranscriptItem[]): string {
  const last = transcript.at(-1);
  return `${sessionKey}:${transcript.length}:${last ? JSON.stringify(last) : ''}`;
}

/** What the prompt rail shows of a prompt: its first line with text. */
export function buildPromptPreview(prompt: string): string {
  const line = /\S.*/.exec(promptLine(prompt))?.[0].trim();
  if (!line) return 'Prompt';
  return line.length > 80 ? `${line.slice(0, 80)}…` : line;
}

/** For use inside a quoted attribute selector. */
export function cssEscape(value: string): string {
  return typeof CSS === 'undefined' ? value.replace(/["\\]/g, '\\$&') : CSS.escape(value);
}

export function isWriteTool(toolName: string): boolean {
  return /write|edit|patch|apply/i.test(toolName);
}

/** The file that a tool was asked to work on; empty when its input names none. */
export function extractFilename(input: unknown): string {
  if (!isRecord(input)) return '';
  const file = input['file_path'] ?? input['filePath'] ?? input['path'] ?? input['filename'];
  return typeof file === 'string' ? file : '';
}

export function shortenPath(path: string): string {
  return path.split('/').slice(-3).join('/');
}

export function buildCompactLabel(
  tool: Pick<ToolItem, 'toolName' | 'input' | 'label' | 'status'>,
  t: Translate,
): string {
  const file = isWriteTool(tool.toolName) ? extractFilename(tool.input) : '';
  if (!file) return t(tool.label);
  const labels = { running: 'Editing {file}', success: 'Edited {file}', error: 'Could not edit {file}' };
  return t(labels[tool.status], { file: shortenPath(file) });
}

/** In English; the row translates it. */
export function toolStatusLabel(status: ToolStatus): string {
  if (status === 'running') return 'running';
  return status === 'success' ? 'done' : 'failed';
}

/** Files a lawyer would want to open, in contrast to the code and settings an agent also writes. */
export function isGeneratedArtifact(path: string): boolean {
  const format = formatOf(path);
  // Plain text is what it writes for itself.
  return format !== 'txt' && knownFormat(format) !== undefined;
}

export function initials(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2);
  return words
    .map((word) => Array.from(word)[0] ?? '')
    .join('')
    .toLocaleUpperCase();
}
