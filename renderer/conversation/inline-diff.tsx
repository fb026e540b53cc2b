import { memo, useMemo } from 'react';
import { parseDiff, type DiffLine } from './diff.ts';
import { HighlightedContent } from './highlight.tsx';
import { PART_LINES, partStyle } from './text-in-parts.tsx';

/** A longer diff is shown without colours, which would hold up the page. */
const MAX_HIGHLIGHTED_LINES = 1000;

/** A unified diff, line by line, with the line numbers of the new file. */
export const InlineDiff = memo(function InlineDiff({
  diff,
  language,
}: {
  diff: string;
  language?: string | undefined;
}) {
  const lines = useMemo(() => parseDiff(diff), [diff]);
  if (lines.length === 0) return null;
  const highlighting = lines.length <= MAX_HIGHLIGHTED_LINES ? language : undefined;
  return (
    <pre className="diff" data-language={highlighting}>
      {Array.from({ length: Math.ceil(lines.length / PART_LINES) }, (_, index) => (
        <DiffPart key={index} lines={lines} from={index * PART_LINES} language={highlighting} />
      ))}
    </pre>
  );
});

/** Only parts in view are laid out. */
const DiffPart = memo(function DiffPart(props: {
  lines: readonly DiffLine[];
  from: number;
  language?: string | undefined;
}) {
  const { lines, from, language } = props;
  const part = lines.slice(from, from + PART_LINES);
  return (
    <span className="text-part" style={partStyle(part.length)}>
      {part.map((line, index) => (
        <DiffRow key={index} line={line} language={language} />
      ))}
    </span>
  );
});

function DiffRow({ line, language }: { line: DiffLine; language: string | undefined }) {
  return (
    <span className={`diff-line is-${line.type}`}>
      <span>{line.lineNumber}</span>
      <span>
        {language && line.type !== 'header' ? (
          <HighlightedContent content={line.content} language={language} />
        ) : (
          line.content
        )}
      </span>
    </span>
  );
}
