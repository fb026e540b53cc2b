import { diffLines } from 'diff';
import { useLayoutEffect, useMemo, useRef } from 'react';
import type { FileRef, Matter } from '../../../common/case.ts';
import { useLabels } from '../../ui/i18n.tsx';
import { versionText } from './compared-text.ts';
import { showInMiddle } from './preview/keep-place.ts';

export interface TextComparisonProps {
  matter: Matter;
  left: FileRef;
  right: FileRef;
}

/** Two quite different texts may take seconds, in which the window would stand still. */
const timeout = 150;

/** What changed from one version to another, line by line. Made anew for every pair of versions. */
export function TextComparison({ matter, left, right }: TextComparisonProps) {
  const { l } = useLabels();
  const before = versionText(matter, left);
  const after = versionText(matter, right);
  const parts = useDifferences(before?.text, after?.text);
  const text = useRef<HTMLPreElement>(null);
  // One changed word of a long pleading would be far below.
  useLayoutEffect(() => {
    const first = text.current?.querySelector('ins, del');
    if (text.current && first) showInMiddle(text.current, first);
  }, [parts]);
  if (!before || !after || !parts) return null;

  const count = (kind: 'added' | 'removed') =>
    parts.filter((part) => part[kind]).reduce((sum, part) => sum + part.count, 0);
  const added = count('added');
  const removed = count('removed');
  return (
    <details className="comparison disclosure" open>
      <summary>
        {l('文字差异', 'Text changes')}
        <small className="one-line">
          {before.title} · v{before.version} → v{after.version}
        </small>
        <span className="diff-stats">
          <ins>+{added}</ins> <del>−{removed}</del>
        </span>
      </summary>
      {added + removed === 0 ? (
        <p className="hint">{l('文字内容无变化。', 'No text changes.')}</p>
      ) : (
        <pre ref={text} aria-label={l('版本文字差异', 'Version text differences')}>
          {parts.map(({ value, added: isAdded, removed: isRemoved }, index) => {
            if (isAdded) {
              return (
                <ins key={index} aria-label={l('新增文字', 'Added text')}>
                  {value}
                </ins>
              );
            }
            if (!isRemoved) return <span key={index}>{value}</span>;
            return (
              <del key={index} aria-label={l('删除文字', 'Removed text')}>
                {value}
              </del>
            );
          })}
        </pre>
      )}
    </details>
  );
}

function useDifferences(before: string | undefined, after: string | undefined) {
  return useMemo(() => {
    if (before === undefined || after === undefined) return undefined;
    // Every line ends: else the last one would count as changed when another follows it.
    const ended = (text: string) => (text === '' ? '' : `${text}\n`);
    return diffLines(ended(before), ended(after), { timeout });
  }, [before, after]);
}
