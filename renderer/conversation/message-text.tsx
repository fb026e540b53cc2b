/*
 * Splits a message into the text a reader sees and the case contexts it carries, then draws the
 * text first and the contexts beneath it. Prompts go to PromptText, all other text to the Markdown
 * hook. The file actions travel through the MessageFiles context, from which MessageContext reads
 * them again.
 */
import { memo, use, useMemo } from 'react';
import { fileLink, withoutOpenCitation } from '../../common/links.ts';
import { splitCaseContext, type CaseContext } from '../../common/case-context.ts';
import { ConversationFileCard } from './conversation-file-card.tsx';
import { MessageFiles, type MessageFileActions } from './message-parts.tsx';
import { PromptText } from './prompt-text.tsx';
import { useDrawnMarkdown } from './use-drawn-markdown.ts';

interface MessageTextProps extends MessageFileActions {
  text: string;
  /** Typed by a person, who writes no Markdown. */
  isPrompt?: boolean;
}

/** The text of a message: Markdown with case citations and files, or a prompt with the case context that it carries. */
export const MessageText = memo(function MessageText(props: MessageTextProps) {
  const { text, isPrompt = false, onOpenLocalFile, onRevealLocalFile } = props;
  const { text: visible, contexts } = useMemo(() => splitCaseContext(text), [text]);
  // Stays the same object until a callback changes; a fresh one on every render would redraw each
  // reader of the context.
  const actions = useMemo(() => ({ onOpenLocalFile, onRevealLocalFile }), [onOpenLocalFile, onRevealLocalFile]);
  return (
    <MessageFiles value={actions}>
      {isPrompt ? <PromptText text={visible} /> : <DrawnMarkdown text={withoutOpenCitation(visible)} />}
      {contexts.map((context, index) => (
        <MessageContext key={index} context={context} />
      ))}
    </MessageFiles>
  );
});

/**
 * A component of its own because a hook can't be called in one branch only: a prompt never mounts
 * it.
 */
function DrawnMarkdown({ text }: { text: string }) {
  return useDrawnMarkdown(text);
}

/**
 * Without onOpenLocalFile a file is a plain name, not a card.
 */
function MessageContext({ context }: { context: CaseContext }) {
  const { onOpenLocalFile } = use(MessageFiles);
  return (
    <div className="message-context">
      {context.files.map(({ fileId, versionId, name }, index) =>
        onOpenLocalFile ? (
          <ConversationFileCard
            key={index}
            path={fileLink({ fileId, versionId })}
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
