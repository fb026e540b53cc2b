/*
 * Splits the case context off a message, so that only the visible words go through Markdown, and
 * draws the files and quotes it held below them. What a click on a file does reaches both halves
 * through the MessageFiles context, not through props.
 */
import { memo, use, useMemo } from 'react';
import { splitCaseContext, type CaseContext } from '../ui/case-context.ts';
import { ConversationFileCard } from './conversation-file-card.tsx';
import { MessageFiles, type MessageFileActions } from './message-parts.tsx';
import { useDrawnMarkdown } from './use-drawn-markdown.ts';

/** The text of a message: Markdown with case citations, files and the case context a prompt carries. */
export const MessageMarkdown = memo(function MessageMarkdown(props: { text: string } & MessageFileActions) {
  const { text, onOpenLocalFile, onRevealLocalFile } = props;
  const { text: visible, contexts } = useMemo(() => splitCaseContext(text), [text]);
  const drawn = useDrawnMarkdown(visible);
  // A new object would redraw each part that reads MessageFiles whenever the text grows. It stays
  // the same as long as both callbacks do.
  const actions = useMemo(() => ({ onOpenLocalFile, onRevealLocalFile }), [onOpenLocalFile, onRevealLocalFile]);
  return (
    <MessageFiles value={actions}>
      {drawn}
      {contexts.map((context, index) => (
        <MessageContext key={index} context={context} />
      ))}
    </MessageFiles>
  );
});

/**
 * Without onOpenLocalFile a file is only its name. The quote is put in as plain text, so its
 * asterisks stay.
 */
function MessageContext({ context }: { context: CaseContext }) {
  const { onOpenLocalFile } = use(MessageFiles);
  return (
    <div className="message-context">
      {context.files.map(({ fileId, versionId, name }, index) =>
        onOpenLocalFile ? (
          <ConversationFileCard
            key={index}
            path={`corvelane-file:${fileId}:${versionId}`}
            name={name}
            onOpen={onOpenLocalFile}
          />
        ) : (
          <span key={index}>{name}</span>
        ),
      )}
      {typeof context.quote === 'string' && context.quote !== '' && <blockquote>{context.quote}</blockquote>}
    </div>
  );
}
