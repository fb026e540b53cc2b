/*
 * Draws one tool call of the timeline as a header with its status and buttons, a body that opens
 * below it, and cards for the files it produced. readToolCall turns the item into what the row
 * needs, and the body then goes one of two ways: a diff with changed lines goes to InlineDiff,
 * anything else becomes text through formatToolContent. Whether the row is expanded comes in as a
 * prop, and a click only hands the call's id to onToggleToolCall.
 */
import { useMemo, type ReactNode } from 'react';
import { caseToolRecord } from '../../common/case-tools.ts';
import { isRecord } from '../../common/read-json.ts';
import type { ToolItem } from '../../common/transcript.ts';
import { useI18n } from '../ui/i18n.tsx';
import { ChevronRightIcon, CopyIcon, DiffIcon, FileIcon, SparkIcon, TerminalIcon } from '../ui/icons.tsx';
import { caseToolText } from './case-tool-text.ts';
import { ConversationFileCard, GeneratedArtifactCard } from './conversation-file-card.tsx';
import { countDiffStats, extractDiffFromOutput } from './diff.ts';
import { buildCompactLabel, extractFilename, isGeneratedArtifact, isWriteTool, toolStatusLabel } from './display.ts';
import { extensionToLanguage } from './highlight.tsx';
import { InlineDiff } from './inline-diff.tsx';
import { revealOnRightClick } from './local-file-link.tsx';
import { outputFiles, type OutputFileLink } from './output-files.ts';
import { TextInParts } from './text-in-parts.tsx';
import type { TimelineItemActions } from './timeline-item.tsx';

interface ToolRowProps extends TimelineItemActions {
  item: ToolItem;
  expanded: boolean;
}

/** What the agent did: one quiet line, and below it what it produced. */
export function TimelineToolCallItem({ item, expanded, ...actions }: ToolRowProps) {
  const { onToggleToolCall, onViewFileInDiff, onOpenWorkspaceFile, onRevealWorkspaceFile } = actions;
  const { t } = useI18n();
  // The output is searched again only when the item is another object. An item changed in place
  // would go on showing its old result.
  const { hasContent, file, diff, stats, producedFiles } = useMemo(() => readToolCall(item), [item]);
  // A call with neither input nor output stays shut even when it is marked as expanded.
  const isOpen = expanded && hasContent;
  // The cards stand outside the body, so they show while the row is shut and give it the open look
  // as well. They need a handler that opens files, and a running or failed call gets none.
  const cards =
    item.status === 'success' && onOpenWorkspaceFile ? fileCards(producedFiles, file, onOpenWorkspaceFile) : [];
  return (
    <div className={`tool is-${item.status}${isOpen || cards.length > 0 ? ' is-open' : ''}`}>
      <div className="tool-header">
        {toolGlyph(item.toolName)}
        <button
          type="button"
          aria-expanded={expanded}
          disabled={!hasContent}
          onClick={() => onToggleToolCall?.(item.callId)}
        >
          {hasContent && <ChevronRightIcon className="tool-chevron" />}
          <span className="tool-label one-line">{buildCompactLabel(item, t)}</span>
          {stats && <DiffStats {...stats} />}
          <span className="status">
            <span className={`dot ${statusDots[item.status] ?? statusDots.error}`} />
            {t(toolStatusLabel(item.status))}
          </span>
        </button>
        {file && onViewFileInDiff && (
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={t('View {file} in changes', { file })}
            onClick={() => onViewFileInDiff(file)}
          >
            <DiffIcon />
          </button>
        )}
        {file && onOpenWorkspaceFile && (
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={t('Open {file}', { file })}
            title={t('Open {file} · Right-click to show in Finder', { file })}
            onClick={() => onOpenWorkspaceFile(file)}
            onContextMenu={onRevealWorkspaceFile && revealOnRightClick(file, onRevealWorkspaceFile)}
          >
            <FileIcon />
          </button>
        )}
      </div>
      {isOpen && (
        <div className="tool-body">
          {diff ? (
            <>
              <ToolBar copyText={diff}>
                <button
                  type="button"
                  disabled={!file || !onOpenWorkspaceFile}
                  onClick={() => onOpenWorkspaceFile?.(file)}
                  onContextMenu={
                    onRevealWorkspaceFile && file ? revealOnRightClick(file, onRevealWorkspaceFile) : undefined
                  }
                >
                  {file} {stats && <DiffStats {...stats} />}
                </button>
              </ToolBar>
              <InlineDiff diff={diff} language={file ? extensionToLanguage(file) : undefined} />
            </>
          ) : (
            <ToolContent item={item} />
          )}
        </div>
      )}
      {cards}
    </div>
  );
}

/** What a successful call has produced, to be opened. */
function fileCards(links: readonly OutputFileLink[], file: string, onOpen: (path: string) => void): ReactNode[] {
  const cards = links.map(({ url, name }, index) => (
    <ConversationFileCard key={index} path={url} name={name} onOpen={onOpen} />
  ));
  // The card of the written file comes after those of the linked files, and only when its path
  // counts as a generated artifact.
  return isGeneratedArtifact(file)
    ? [...cards, <GeneratedArtifactCard key={file} path={file} onOpen={onOpen} />]
    : cards;
}

/**
 * The tone of the dot for each status. The row falls back to the error tone for a status that is
 * no key here.
 */
const statusDots = { running: 'is-pulsing tone-active', success: 'tone-reviewed', error: 'tone-error' };

/** What the row shows of a call. Only tools that write have a file and a diff. */
function readToolCall(item: ToolItem) {
  const writes = isWriteTool(item.toolName);
  // A tool that doesn't write and an output without a diff both end as undefined, so the lines
  // below have one kind of absence to test.
  const found = (writes && extractDiffFromOutput(item.output)) || undefined;
  const stats = found && countDiffStats(found);
  // A file that was written as it was before has no changes to show.
  const diff = stats && stats.added + stats.removed > 0 ? found : undefined;
  // Only undefined counts as no content: a null output still lets the row open. With +0 and -0
  // both diff and stats are undefined, so the body shows the call as text instead. A tool that
  // doesn't write has an empty file, which hides both file buttons.
  return {
    hasContent: item.input !== undefined || item.output !== undefined,
    file: writes ? extractFilename(item.input) : '',
    diff,
    stats: diff && stats,
    producedFiles: item.status === 'success' ? outputFiles(item.output) : [],
  };
}

function DiffStats({ added, removed }: { added: number; removed: number }) {
  return (
    <span className="diff-stats">
      <ins>+{added}</ins> <del>-{removed}</del>
    </span>
  );
}

/**
 * The body of a call that has no diff to show. The page and the copy button get the same string,
 * so what is copied is what is read.
 */
function ToolContent({ item }: { item: ToolItem }) {
  const { t } = useI18n();
  // When this gives a text, it replaces the general format of input and output and is set as
  // prose.
  const ofCase = useMemo(() => caseToolText(item, t), [item, t]);
  const content = useMemo(() => {
    if (ofCase) return ofCase;
    // What was looked for and where stands in the row already.
    const input = /^(?:read|grep|find|ls)$/.test(item.toolName) ? undefined : item.input;
    // What the program says itself is one sentence, in contrast to what a tool read or printed.
    const isSaid = item.status === 'error' || caseToolRecord(item.toolName) !== undefined;
    // Only a single line that doesn't begin with a brace is looked up for translation. In a failed
    // call "Not found" goes through t, while a JSON object or a text of two lines stays as it
    // came.
    return formatToolContent(input, item.output, (text) => (isSaid && !/^\{|\n/.test(text) ? t(text) : text));
  }, [item, ofCase, t]);
  return (
    <>
      <ToolBar copyText={content} />
      <pre className={`tool-content${ofCase ? ' is-prose' : ''}`}>
        <TextInParts text={content} />
      </pre>
    </>
  );
}

/**
 * Copies the string it is given and not what is drawn, so above a diff the reader gets the raw
 * diff text.
 */
function ToolBar({ copyText, children }: { copyText: string; children?: ReactNode }) {
  const { t } = useI18n();
  // A clipboard that refuses changes nothing that could be told.
  const copy = () => navigator.clipboard.writeText(copyText).catch(() => undefined);
  return (
    <div className="tool-bar">
      {children}
      <button type="button" className="button is-quiet is-icon is-small" aria-label={t('Copy')} onClick={copy}>
        <CopyIcon />
      </button>
    </div>
  );
}

/** Told from parts of the tool's name, since extensions bring tools of any name. */
function toolGlyph(toolName: string): ReactNode {
  if (isWriteTool(toolName)) return <DiffIcon />;
  // The first match wins, and a pattern may match anywhere in the name. Unless it counts as a
  // write tool, "run_search" gets the terminal, because "run" is tried before "search".
  if (/bash|shell|exec|terminal|command|run/i.test(toolName)) return <TerminalIcon />;
  if (/read|view|cat|open|file|glob|grep|search|ls/i.test(toolName)) return <FileIcon />;
  return <SparkIcon />;
}

/** Text as text, with its own lines: here a lawyer checks what an answer rests on. */
function formatToolContent(input: unknown, output: unknown, read: (text: string) => string): string {
  // An empty half is dropped, so a call that has only output doesn't begin with blank lines.
  return [readableInput(input), readableOutput(output, read)].filter(Boolean).join('\n\n');
}

function readableInput(input: unknown): string {
  // Arrays go out as JSON. Listed by entries they would read "0: …", "1: …".
  if (!isRecord(input) || Array.isArray(input)) return asText(input);
  // A key without a value is left out, but null stays and reads "null". So { path: 'a.ts', limit:
  // 5 } becomes the lines "path: a.ts" and "limit: 5".
  const given = Object.entries(input).filter(([, value]) => value !== undefined);
  return given.map(([name, value]) => `${name}: ${asText(value)}`).join('\n');
}

function readableOutput(output: unknown, read: (text: string) => string): string {
  // Looks for the form { content: [{ text }] }. Parts whose text is no string are passed over.
  const parts = isRecord(output) && Array.isArray(output['content']) ? (output['content'] as unknown[]) : [];
  const texts = parts.flatMap((part) =>
    isRecord(part) && typeof part['text'] === 'string' ? [read(part['text'])] : [],
  );
  // Without a text part the whole output is shown, and it doesn't pass through read.
  return texts.length > 0 ? texts.join('\n\n') : asText(output);
}

function asText(value: unknown): string {
  // JSON.stringify gives undefined for undefined and not a string, so that case is answered first.
  if (value === undefined) return '';
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}
