/*
 * Turns the statuses and widgets of extensions into two plain strings, a summary and a body. Texts
 * are first cleaned of terminal codes and then dropped if blank, so the later steps see only
 * entries with something to show. Statuses and the widgets above the composer form the upper part
 * of the body, the widgets below it the lower part. The summary is chosen from the same cleaned
 * entries.
 */
import type { ExtensionUiState, ExtensionWidget } from '../../../common/extension-ui.ts';

/** What extensions show in a thread, as plain text: one line for the folded dock, all of it for the open one. */
export interface ExtensionDockModel {
  summaryText: string;
  bodyText: string;
}

interface DockStatus {
  key: string;
  text: string;
}

interface DockBlock {
  key: string;
  lines: readonly string[];
}

/** A control sequence of a terminal, such as one that sets a colour. */
// oxlint-disable-next-line no-control-regex -- a sequence begins with one
const ANSI_ESCAPE_PATTERN = /\u001B\[[0-?]*[ -/]*[@-~]/g;
const DOCK_SEGMENT_SEPARATOR = '-'.repeat(20);
/** Not translated. */
const GENERIC_ACTIVE_LABEL = 'Extension UI active';

/**
 * Counts raw entries, before blank ones are dropped. A state with one blank status therefore still
 * gets a dock, with the generic label and an empty body.
 */
export function hasExtensionDockContent(state: ExtensionUiState | undefined): boolean {
  return Boolean(state?.statuses.length || state?.widgets.length);
}

export function buildExtensionDockModel(state: ExtensionUiState | undefined): ExtensionDockModel | undefined {
  if (!state || !hasExtensionDockContent(state)) return undefined;
  // Cleaning comes before the blank check, so a status that consists of nothing but colour codes
  // is dropped too.
  const statuses = state.statuses
    .map(({ key, text }) => ({ key, text: sanitizeDockText(text) }))
    .filter(({ text }) => text.trim());
  const above = buildWidgetBlocks(state.widgets, 'aboveComposer');
  const below = buildWidgetBlocks(state.widgets, 'belowComposer');
  return {
    summaryText: resolveDockSummaryText(statuses, [...above, ...below]),
    bodyText: buildDockBodyText(statuses, above, below),
  };
}

/**
 * The pattern takes "\r\n" as one line end; a lone "\r" becomes "\n" as well.
 */
function sanitizeDockText(text: string): string {
  return text.replace(/\r\n?/g, '\n').replace(ANSI_ESCAPE_PATTERN, '');
}

function buildWidgetBlocks(
  widgets: readonly ExtensionWidget[],
  placement: ExtensionWidget['placement'],
): readonly DockBlock[] {
  // Blank lines inside a widget are kept as spacing; the widget goes only if all its lines are
  // blank.
  return widgets
    .filter((widget) => widget.placement === placement)
    .map(({ key, lines }) => ({ key, lines: lines.map(sanitizeDockText) }))
    .filter(({ lines }) => lines.some((line) => line.trim()));
}

function resolveDockSummaryText(statuses: readonly DockStatus[], blocks: readonly DockBlock[]): string {
  // One entry of `lines` may itself contain line breaks after cleaning, so the summary can be
  // "red\nnext\nlast".
  const firstLine = blocks.flatMap(({ lines }) => lines).find((line) => line.trim());
  return statuses[0]?.text ?? firstLine ?? GENERIC_ACTIVE_LABEL;
}

/** Everything is named as soon as there are two things to tell apart. */
function buildDockBodyText(
  statuses: readonly DockStatus[],
  above: readonly DockBlock[],
  below: readonly DockBlock[],
): string {
  // Two statuses give "a: One" and "b: Two", while a single one is just "Indexing".
  const labelled = statuses.length + above.length + below.length > 1;
  // A gap goes before each block but the first. The first widget needs one too when statuses
  // precede it.
  const upper = [
    ...statuses.flatMap((status, index) => renderStatusBlock(status, labelled, index > 0)),
    ...above.flatMap((block, index) => renderWidgetBlock(block, labelled, index > 0 || statuses.length > 0)),
  ];
  const lower = below.flatMap((block, index) => renderWidgetBlock(block, labelled, index > 0));
  // The rule is drawn only between two filled parts, never at the edge of the body.
  const separator = upper.length > 0 && lower.length > 0 ? ['', DOCK_SEGMENT_SEPARATOR, ''] : [];
  return [...upper, ...separator, ...lower].join('\n');
}

function renderStatusBlock({ key, text }: DockStatus, labelled: boolean, gap: boolean): readonly string[] {
  return [...(gap ? [''] : []), labelled ? `${key}: ${text}` : text];
}

function renderWidgetBlock({ key, lines }: DockBlock, labelled: boolean, gap: boolean): readonly string[] {
  return [...(gap ? [''] : []), ...(labelled ? [`${key}:`] : []), ...lines];
}
