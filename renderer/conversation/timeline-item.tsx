/*
 * Draws one row of the timeline. TimelineItem picks a component by the item's kind and hands on
 * the callbacks it was given; the message component then chooses by role, and the activity
 * component turns errors over to a failure row with advice. No state is kept here: which tool
 * calls are open, a message's index and the actions come from the caller.
 */
import { SIGN_IN_REQUIRED } from '../../common/sign-in-required.ts';
import type { ActivityItem, SummaryItem, TranscriptMessage } from '../../common/transcript.ts';
import { ManagedAccountSettings } from '../settings/managed-account-settings.tsx';
import { useRequests } from '../ui/app-state.tsx';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { ForkIcon } from '../ui/icons.tsx';
import { imageAddress } from './composer/attachments.ts';
import { ConversationFileCard } from './conversation-file-card.tsx';
import { formatWorkedDuration, isRunLength, type DisplayTimelineItem, type TurnMarkerItem } from './display-items.ts';
import { MessageText } from './message-text.tsx';
import { TimelineToolCallItem } from './timeline-tool-call-item.tsx';

/** What a row lets the reader do. Whatever is missing is not offered. */
export interface TimelineItemActions {
  onToggleToolCall?: ((callId: string) => void) | undefined;
  onViewFileInDiff?: ((path: string) => void) | undefined;
  /** Given a path or a `corvelane-file:` link. */
  onOpenWorkspaceFile?: ((path: string) => void) | undefined;
  onRevealWorkspaceFile?: ((path: string) => void) | undefined;
  onForkFromMessage?: ((sourceMessageIndex: number, text: string) => void) | undefined;
  /** For failures whose cause lies in how a model is connected. */
  onOpenProviders?: (() => void) | undefined;
}

export interface TimelineItemProps extends TimelineItemActions {
  item: DisplayTimelineItem;
  expandedToolCallIds?: ReadonlySet<string> | undefined;
  /** A message's place among the messages of every role. */
  sourceMessageIndex?: number | undefined;
}

/**
 * The rest parameter gathers the callbacks, so an action added to the interface reaches messages
 * and tool calls without being named here.
 */
export function TimelineItem({ item, expandedToolCallIds, sourceMessageIndex, ...actions }: TimelineItemProps) {
  switch (item.kind) {
    case 'turn-marker':
      return <TimelineTurnMarkerItem item={item} />;
    case 'message':
      return <TimelineMessage item={item} sourceMessageIndex={sourceMessageIndex} {...actions} />;
    case 'activity':
      return <TimelineActivityItem item={item} onOpenProviders={actions.onOpenProviders} />;
    case 'tool':
      // Without a set of open calls every tool call is drawn closed.
      return (
        <TimelineToolCallItem item={item} expanded={expandedToolCallIds?.has(item.callId) ?? false} {...actions} />
      );
    case 'summary':
      return <TimelineSummaryItem item={item} />;
    // A kind without a case of its own takes no room in the timeline.
    default:
      return null;
  }
}

interface TimelineMessageProps extends TimelineItemActions {
  item: TranscriptMessage;
  sourceMessageIndex?: number | undefined;
}

function TimelineMessage(props: TimelineMessageProps) {
  const { item, sourceMessageIndex, onForkFromMessage, onOpenWorkspaceFile, onRevealWorkspaceFile } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  // Built once, since the branches below show the same text in different frames. A user message
  // that came from an agent does not count as a prompt.
  const text = (
    <MessageText
      text={item.text}
      isPrompt={item.role === 'user' && !item.fromAgent}
      onOpenLocalFile={onOpenWorkspaceFile}
      onRevealLocalFile={onRevealWorkspaceFile}
    />
  );
  switch (item.role) {
    case 'user':
      return (
        <>
          <Speaker name={l('您的提问', 'Your question')} />
          <div className="message-user prose">
            <MessageAttachments item={item} onOpen={onOpenWorkspaceFile} />
            {text}
          </div>
        </>
      );
    // Both summaries share one card and differ in the heading alone. They offer no fork.
    case 'branchSummary':
    case 'compactionSummary':
      return (
        <section className="card message-summary prose">
          <h3>{t(item.role === 'branchSummary' ? 'Branch summary' : 'Compaction summary')}</h3>
          {text}
        </section>
      );
    // Any other role is drawn as an answer. A fork needs both the callback and an index, and the
    // index is compared with undefined because 0, the first message, is a valid one.
    default:
      return (
        <>
          <Speaker name={l('Agent 的回答', 'Answer of the agent')} />
          <article className="message prose">
            {text}
            {onForkFromMessage && sourceMessageIndex !== undefined && (
              <div className="message-actions">
                <button
                  type="button"
                  className="button is-quiet is-small"
                  title={t('Fork conversation from this point')}
                  aria-label={t('Fork conversation from this point')}
                  onClick={() => onForkFromMessage(sourceMessageIndex, item.text)}
                >
                  <ForkIcon />
                  {t('Fork')}
                </button>
              </div>
            )}
          </article>
        </>
      );
  }
}

/** The eye tells a question by its place. A heading tells it to the ear, and leads from one message to the next. */
function Speaker({ name }: { name: string }) {
  return <h2 className="visually-hidden">{name}</h2>;
}

function MessageAttachments({
  item,
  onOpen,
}: {
  item: TranscriptMessage;
  onOpen: TimelineItemActions['onOpenWorkspaceFile'];
}) {
  // Without attachments the optional chain gives undefined, which React draws as nothing. The
  // position serves as key, so it fits a list that keeps its order. A picture without a name is
  // described by its place counted from 1: index 0 becomes Attachment 1.
  return item.attachments?.map((attachment, index) =>
    attachment.kind === 'image' ? (
      <img
        key={index}
        className="message-picture"
        src={imageAddress(attachment)}
        alt={attachment.name || `Attachment ${index + 1}`}
      />
    ) : (
      <ConversationFileCard
        key={index}
        path={attachment.fsPath}
        name={attachment.name}
        onOpen={(path) => onOpen?.(path)}
      />
    ),
  );
}

interface TimelineActivityItemProps extends Pick<TimelineItemActions, 'onOpenProviders'> {
  item: ActivityItem;
}

function TimelineActivityItem({ item, onOpenProviders }: TimelineActivityItemProps) {
  const { t } = useI18n();
  // Errors leave here, so the layout below is for the other tones, and only failures need the
  // provider action.
  if (item.tone === 'error') return <TimelineFailure item={item} onOpenProviders={onOpenProviders} />;
  // Metadata that isRunLength accepts is left out; other metadata follows the detail.
  return (
    <p className="activity">
      <span>{t(item.label)}</span>
      {item.detail && <span>{item.detail}</span>}
      {item.metadata && !isRunLength(item.metadata) && <span>{item.metadata}</span>}
    </p>
  );
}

/** What went wrong, and what can be done about it. */
function TimelineFailure({ item, onOpenProviders }: TimelineActivityItemProps) {
  const { t } = useI18n();
  // Where models are managed, the reader is sent neither to another model nor to the provider
  // settings.
  const { managedModels } = useRequests().app;
  const { help } = item;
  // The advice follows from help. 'cause' asks to solve the matter first; 'again' does so only
  // with managed models and otherwise suggests a retry or another model. The provider button needs
  // help 'providers', models that are not managed, and a callback. The detail is not shown as
  // text: it is compared with SIGN_IN_REQUIRED, and a match adds the account settings, which are
  // told the label already standing above them.
  return (
    <div className="activity is-error">
      <p>{t(item.label)}</p>
      {(help === 'again' || help === 'cause') && (
        <p>
          {help === 'cause' || managedModels
            ? t('Once that is solved, send the message again.')
            : t('Send the message again, or choose another model.')}
        </p>
      )}
      {help === 'providers' && !managedModels && onOpenProviders && (
        <button type="button" className="button is-small" onClick={onOpenProviders}>
          {t('Open provider settings')}
        </button>
      )}
      {item.detail === SIGN_IN_REQUIRED && <ManagedAccountSettings compact told={item.label} />}
    </div>
  );
}

/**
 * The presentation changes the style alone: 'divider' looks like a turn marker, anything else like
 * an activity.
 */
function TimelineSummaryItem({ item }: { item: SummaryItem }) {
  const { t } = useI18n();
  return (
    <p className={item.presentation === 'divider' ? 'divider' : 'activity'}>
      <span>{t(item.label)}</span>
      {item.metadata && <span>{item.metadata}</span>}
    </p>
  );
}

function TimelineTurnMarkerItem({ item }: { item: TurnMarkerItem }) {
  const { t } = useI18n();
  // The duration goes in through a placeholder, so a translation can put it where its grammar
  // needs it.
  return <p className="divider">{t('Worked for {duration}', { duration: formatWorkedDuration(item.durationMs) })}</p>;
}
