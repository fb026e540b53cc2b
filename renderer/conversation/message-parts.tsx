import type { Components } from 'hast-util-to-jsx-runtime';
import { createContext, use, type ComponentProps, type MouseEvent, type ReactNode } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { caseSourceEvent, caseSourcePrefix, fileScheme, isCaseSourceId } from '../../common/links.ts';
import { ConversationFileCard, FileInSentence } from './conversation-file-card.tsx';
import { decodedAddress, localFilePathFromReference } from '../../common/file-references.ts';
import { GrowingBlock } from './growing-block.ts';
import { LocalFileLink } from './local-file-link.tsx';
import { cutIntoParts } from './text-in-parts.tsx';
import { useGrowingText } from './use-growing-text.ts';

export interface MessageFileActions {
  /** Given a path or a `corvelane-file:` link. */
  onOpenLocalFile?: ((path: string) => void) | undefined;
  onRevealLocalFile?: ((path: string) => void) | undefined;
}

/** The parts of a message are drawn once and kept; what they can do comes to them this way. */
export const MessageFiles = createContext<MessageFileActions>({});

/** How a cited passage is called: its paper, and the place in it. Nothing while its case isn't known. */
export const CitedPapers = createContext<(passageId: string) => string | undefined>(() => undefined);

/** How the parts of a message are drawn that are more than plain Markdown. */
export const messageParts: Components = {
  a: MessageLink,
  b: OpenBold,
  code: MessageCode,
  img: MessageImage,
  table: MessageTable,
  td: MessageCell,
  th: MessageHeaderCell,
};

function MessageLink({ href, children, ...rest }: ComponentProps<'a'> & { 'data-in-sentence'?: string }) {
  const { onOpenLocalFile, onRevealLocalFile } = use(MessageFiles);
  if (!href) return <span>{children}</span>;
  if (href.startsWith(fileScheme) && onOpenLocalFile) {
    const File = rest['data-in-sentence'] === undefined ? ConversationFileCard : FileInSentence;
    return <File path={href} name={textOf(children)} onOpen={onOpenLocalFile} />;
  }
  if (href.startsWith(caseSourcePrefix) && isCaseSourceId(href.slice(caseSourcePrefix.length))) {
    return <CitationButton id={href.slice(caseSourcePrefix.length)}>{children}</CitationButton>;
  }
  if (href.startsWith('#')) {
    return (
      <a {...rest} href={href} onClick={scrollToTarget}>
        {children}
      </a>
    );
  }
  const path = onOpenLocalFile && localFilePathFromReference(href.startsWith('file:') ? href : decodedAddress(href));
  if (path) {
    return (
      <LocalFileLink path={path} onOpen={onOpenLocalFile} onReveal={onRevealLocalFile}>
        {children}
      </LocalFileLink>
    );
  }
  return (
    <a {...rest} href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}

function CitationButton({ id, children }: { id: string; children: ReactNode }) {
  const { t } = useI18n();
  const paper = use(CitedPapers)(id);
  const showSource = () => document.dispatchEvent(new CustomEvent(caseSourceEvent, { detail: id, bubbles: true }));
  return (
    <button
      type="button"
      className="citation"
      title={t('View original source')}
      aria-label={paper && `${textOf(children)} ${paper}`}
      onClick={showSource}
    >
      {children}
    </button>
  );
}

/** Code is not coloured. A piece of code that names a file opens it. */
function MessageCode({ className, children }: ComponentProps<'code'>) {
  const { onOpenLocalFile, onRevealLocalFile } = use(MessageFiles);
  const text = textOf(children).replace(/\n$/, '');
  const parts = cutIntoParts(text);
  const code = (
    <code className={className}>
      {parts.length === 1 ? text : parts.map((part, index) => <CodePart key={index} text={part} />)}
    </code>
  );
  const path = className === undefined && onOpenLocalFile ? localFilePathFromReference(text) : undefined;
  if (!path || !onOpenLocalFile) return code;
  return (
    <LocalFileLink path={path} onOpen={onOpenLocalFile} onReveal={onRevealLocalFile}>
      {code}
    </LocalFileLink>
  );
}

/** Where thousands of words are marked in one element, the browser takes a second for their looks. */
function CodePart({ text }: { text: string }) {
  return <span className="code-part" {...useGrowingText(text)} />;
}

/** A text that is too long, or too odd, to be read as Markdown. */
export function TextAsWritten({ text }: { text: string }) {
  return <p className="as-written" {...useGrowingText(text)} />;
}

/** Pictures are never fetched, for their address could carry words of the case away. They are links like others. */
function MessageImage({ src, alt }: ComponentProps<'img'>) {
  return <MessageLink href={src}>{alt || src}</MessageLink>;
}

/** Bold words are bold from the first one on. What nobody ends is shown as it was written. */
function OpenBold({ children }: ComponentProps<'b'>) {
  return use(GrowingBlock) ? <strong>{children}</strong> : <>**{children}</>;
}

/** Wide tables scroll by themselves. While one is being written its columns stay where they are. */
function MessageTable(props: ComponentProps<'table'>) {
  const isGrowing = use(GrowingBlock);
  return (
    <div className={isGrowing ? 'prose-table is-growing' : 'prose-table'}>
      <table {...props} />
    </div>
  );
}

/** "30 September 2025" and "£1,119.00 in all" are read at a glance, unless they are broken. So is a single word. */
function classOfCell({ children }: { children?: ReactNode }): string | undefined {
  const text = textOf(children);
  const isWord = /^[!-\u024f]{0,18}$/.test(text);
  return isWord || text.length <= (/\d/.test(text) ? 18 : 5) ? 'is-short' : undefined;
}

function MessageCell(props: ComponentProps<'td'>) {
  return <td {...props} className={classOfCell(props)} />;
}

function MessageHeaderCell(props: ComponentProps<'th'>) {
  return <th {...props} className={classOfCell(props)} />;
}

/** Footnotes lie in the same message, and the window itself never goes anywhere. */
function scrollToTarget(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  document.getElementById(event.currentTarget.hash.slice(1))?.scrollIntoView({ block: 'center' });
}

function textOf(node: ReactNode): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node);
  if (Array.isArray(node)) return node.map(textOf).join('');
  if (typeof node === 'object' && node !== null && 'props' in node) {
    return textOf((node.props as { children?: ReactNode }).children);
  }
  return '';
}
