import { memo, useMemo } from 'react';
import { parseDiff, type DiffLine } from './diff.ts';
import { HighlightedContent } from './highlight.tsx';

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
      {lines.map((line, index) => (
        <DiffRow key={index} line={line} language={highlighting} />
      ))}
    </pre>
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
