/*
 * Shows the queued messages with the actions that fit the state of the run. While a reply is
 * running a message can be steered into it, unless it is already in that mode; once nothing runs,
 * it can be sent by hand instead. Editing and deleting are offered in both states. Each message is
 * split into the words the user wrote and the case contexts behind them, and the contexts are
 * drawn as labels beside the attachments. The component holds no state and reports each press to
 * its callbacks.
 */
import { memo } from 'react';
import type { ComposerAttachment, QueuedComposerMessage } from '../../../common/composer.ts';
import { describeContext, splitCaseContext } from '../../../common/case-context.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { FileIcon } from '../../ui/icons.tsx';
import { imageAddress } from './attachments.ts';

export interface QueuedComposerMessagesProps {
  messages: readonly QueuedComposerMessage[];
  /**
   * Marks the matching entry in the list and shows the line with the cancel button.
   */
  editingQueuedMessageId: string | undefined;
  /** A stopped or failed run leaves them to the user. */
  isRunning: boolean;
  /**
   * Receives the whole message, while the other actions get only its id.
   */
  onSendMessage: (message: QueuedComposerMessage) => void;
  onSteerMessage: (id: string) => void;
  onEditMessage: (id: string) => void;
  onRemoveMessage: (id: string) => void;
  onCancelEdit: () => void;
}

/** What waits for the running answer, in the order in which it will go out. */
export function QueuedComposerMessages({
  messages,
  editingQueuedMessageId,
  isRunning,
  ...on
}: QueuedComposerMessagesProps) {
  const { t } = useI18n();
  // An empty queue is still drawn during an edit, since the button that cancels the edit lives
  // here.
  if (messages.length === 0 && !editingQueuedMessageId) return null;
  return (
    <div className="queue">
      {editingQueuedMessageId && (
        <p className="queue-editing">
          <span className="one-line">{t('Editing queued message')}</span>
          <button type="button" className="button is-quiet is-small" onClick={on.onCancelEdit}>
            {t('Cancel')}
          </button>
        </p>
      )}
      {!isRunning && messages.length > 0 && <p className="hint">{t('These messages wait until you send them.')}</p>}
      <ul>
        {messages.map((message) => {
          // `mode` decides only about the steer button: a message already set to "steer" does not
          // offer it again.
          const { id, mode, attachments } = message;
          // `text` is empty when a message consists of contexts or attachments alone. The
          // paragraph is then left out, and the label of the delete button falls back to the id,
          // so that it still says which entry it means.
          const { text, contexts } = splitCaseContext(message.text);
          return (
            <li key={id} className={id === editingQueuedMessageId ? 'is-active' : undefined}>
              {text && <p>{text}</p>}
              <span className="queue-actions">
                {!isRunning && (
                  <button type="button" className="button is-quiet is-small" onClick={() => on.onSendMessage(message)}>
                    {t('Send')}
                  </button>
                )}
                {isRunning && mode !== 'steer' && (
                  <button type="button" className="button is-quiet is-small" onClick={() => on.onSteerMessage(id)}>
                    {t('Steer')}
                  </button>
                )}
                <button type="button" className="button is-quiet is-small" onClick={() => on.onEditMessage(id)}>
                  {t('Edit')}
                </button>
                <button
                  type="button"
                  className="button is-quiet is-small"
                  aria-label={t('Delete queued message {message}', { message: text || id })}
                  onClick={() => on.onRemoveMessage(id)}
                >
                  {t('Delete')}
                </button>
              </span>
              {attachments.length + contexts.length > 0 && (
                <span className="queue-attachments">
                  {contexts.map((context, index) => (
                    <span key={index} className="queue-attachment">
                      <span className="one-line">{describeContext(context)}</span>
                    </span>
                  ))}
                  {attachments.map((attachment) => (
                    <QueuedAttachmentPreview key={attachment.id} attachment={attachment} />
                  ))}
                </span>
              )}
            </li>
          );
        })}
      </ul>
    </div>
  );
}

/**
 * Hands on the same attachment object it was given. `AttachmentPicture` is memoized by that
 * reference, so a fresh copy on each render would make it draw again.
 */
function QueuedAttachmentPreview({ attachment }: { attachment: ComposerAttachment }) {
  return (
    <span className="queue-attachment">
      <AttachmentPicture attachment={attachment} />
      <span className="one-line">{attachment.name}</span>
    </span>
  );
}

/** A small picture of what is attached. Drawn once: a photograph's address has millions of letters to compare. */
export const AttachmentPicture = memo(function AttachmentPicture({ attachment }: { attachment: ComposerAttachment }) {
  // The icon also stands in for a picture whose data is absent or empty, since there would be
  // nothing to build an address from.
  if (attachment.kind === 'file' || !attachment.data) return <FileIcon />;
  return <img className="attachment-thumbnail" src={imageAddress(attachment)} alt={attachment.name} />;
});
