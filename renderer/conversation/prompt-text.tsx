import { use, useMemo, type ReactNode } from 'react';
import { ConversationFileCard, FileInSentence } from './conversation-file-card.tsx';
import { isSentence } from './files-in-sentences.ts';
import { LocalFileLink } from './local-file-link.tsx';
import { MessagePart } from './message-part.tsx';
import { MessageFiles } from './message-parts.tsx';
import { cutIntoParts } from './text-in-parts.tsx';

/**
 * What else than words a prompt may hold: links to versions of case files, addresses, and files named after an "@". A
 * name with blanks is told from the words behind it by its folder.
 */
const PARTS = new RegExp(
  [
    String.raw`\[(?<name>[^\]\n]{1,200})\]\((?<version>corvelane-file:[\w:-]+)\)`,
    String.raw`(?<address>https?://[^\s\u3000-\u303f\uff00-\uffef“”‘’<>\p{Script=Han}]*[\w/#=&-])`,
    String.raw`(?<=(?<![\w.-])@)(?<file>(?:[^\s@]{1,200}/[^\n@]{0,200}?|[^\s@]{1,200}?)\.[a-z\d]{1,8})(?![\w./])`,
  ].join('|'),
  'giu',
);

/** A prompt reads as it was typed: "3个月*2人" is no emphasis and "2024. 3月" no list. */
export function PromptText({ text }: { text: string }) {
  const parts = useMemo(() => cutIntoParts(text), [text]);
  if (text.trim() === '') return null;
  if (parts.length === 1) {
    return (
      <p className="as-typed">
        <TypedWords text={text} />
      </p>
    );
  }
  return (
    <div>
      {parts.map((part, index) => (
        <MessagePart key={index} isFinished>
          <div className="as-typed">
            <TypedWords text={part} />
          </div>
        </MessagePart>
      ))}
    </div>
  );
}

function TypedWords({ text }: { text: string }) {
  const { onOpenLocalFile, onRevealLocalFile } = use(MessageFiles);
  const parts: ReactNode[] = [];
  let from = 0;
  for (const { 0: written, index, groups = {} } of text.matchAll(PARTS)) {
    const { name, version, address, file } = groups;
    const File = isSentence(lineBeside(text, index, written)) ? FileInSentence : ConversationFileCard;
    const part =
      address !== undefined ? (
        <a key={index} href={address} target="_blank" rel="noreferrer">
          {address}
        </a>
      ) : !onOpenLocalFile ? undefined : version !== undefined ? (
        <File key={index} path={version} name={name} onOpen={onOpenLocalFile} />
      ) : (
        <LocalFileLink key={index} path={file!} onOpen={onOpenLocalFile} onReveal={onRevealLocalFile}>
          {file}
        </LocalFileLink>
      );
    if (!part) continue;
    parts.push(text.slice(from, index), part);
    from = index + written.length;
  }
  parts.push(text.slice(from));
  return parts;
}

/** What else the line of a link says, without other links. */
function lineBeside(text: string, index: number, written: string): string {
  const before = text.slice(text.lastIndexOf('\n', index - 1) + 1, index);
  const [after = ''] = /^.*/.exec(text.slice(index + written.length)) ?? [];
  return (before + after).replace(/\[[^\]]*\]\([^)]*\)/g, '');
}
