import { isRecord } from '../../common/read-json.ts';

export interface DiffLine {
  type: 'header' | 'added' | 'removed' | 'context';
  /** Without the leading sign; a header keeps its whole line. */
  content: string;
  /** The line's place in the new file. */
  lineNumber?: number;
}

/** The unified diff that a writing tool reports, wherever in its output it stands. */
export function extractDiffFromOutput(output: unknown): string | undefined {
  if (looksLikeDiff(output)) return output;
  if (!isRecord(output)) return undefined;
  if (typeof output['diff'] === 'string') return output['diff'];
  const details = output['details'];
  if (isRecord(details) && typeof details['diff'] === 'string') return details['diff'];
  const content: unknown = output['content'];
  if (!Array.isArray(content)) return undefined;
  return content
    .flatMap((part: unknown) => (isRecord(part) && part['type'] === 'text' ? [part['text']] : []))
    .find(looksLikeDiff);
}

function looksLikeDiff(value: unknown): value is string {
  return typeof value === 'string' && (value.includes('@@') || value.startsWith('diff '));
}

export function parseDiff(diff: string): DiffLine[] {
  const lines: DiffLine[] = [];
  let lineNumber = 0;
  // What the hunk still has to come. Inside it "---" and "+++" begin changed lines (a rule, a signature), outside it
  // they name the files. An empty line inside it has lost its space; behind it, it is only the end of the text.
  let oldLeft = 0;
  let newLeft = 0;
  for (const line of diff.split('\n')) {
    const content = line.slice(1);
    if (line.startsWith('@@')) {
      const hunk = /^@@ -\d+(?:,(\d+))? \+(\d+)(?:,(\d+))?/.exec(line);
      lineNumber = Number(hunk?.[2] ?? 0);
      // A header that gives no numbers opens a hunk of unknown length.
      oldLeft = hunk ? Number(hunk[1] ?? 1) : Infinity;
      newLeft = hunk ? Number(hunk[3] ?? 1) : Infinity;
      lines.push({ type: 'header', content: line });
    } else if (line.startsWith('+') && (newLeft > 0 || !line.startsWith('+++'))) {
      lines.push({ type: 'added', content, lineNumber: lineNumber++ });
      newLeft--;
    } else if (line.startsWith('-') && (oldLeft > 0 || !line.startsWith('---'))) {
      lines.push({ type: 'removed', content });
      oldLeft--;
    } else if (line.startsWith(' ') || (line === '' && newLeft > 0)) {
      lines.push({ type: 'context', content, lineNumber: lineNumber++ });
      oldLeft--;
      newLeft--;
    } else if (line.startsWith('diff ')) {
      oldLeft = 0;
      newLeft = 0;
    }
  }
  return lines;
}

export function countDiffStats(diff: string): { added: number; removed: number } {
  const count = { added: 0, removed: 0 };
  for (const { type } of parseDiff(diff)) if (type === 'added' || type === 'removed') count[type]++;
  return count;
}
