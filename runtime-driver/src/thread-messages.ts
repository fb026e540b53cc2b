import type { StoredQueuedMessage } from './sessions/entries.ts';
import type { Pictures } from './sessions/pictures.ts';
import type { SessionFile } from './sessions/session-file.ts';
import type { ThreadEvent } from './thread-events.ts';
import type { SessionQueuedMessage, UserMessageInput } from './types.ts';

/** What users say to a thread: straight into its conversation, or into the queue first. */
export class ThreadMessages {
  /** The message that is being corrected: it must not go out in its old words, nor anything overtake it. */
  heldFrom: string | undefined;
  private readonly file: SessionFile;
  private readonly pictures: Pictures;
  private readonly emit: (event: ThreadEvent) => void;

  constructor(file: SessionFile, pictures: Pictures, emit: (event: ThreadEvent) => void) {
    this.file = file;
    this.pictures = pictures;
    this.emit = emit;
  }

  get queue(): SessionQueuedMessage[] {
    return this.file.queue.map((message) => this.toQueuedMessage(message));
  }

  /** The message that an idle thread answers next. */
  get next(): StoredQueuedMessage | undefined {
    const { queue } = this.file;
    const steering = queue.find((message) => message.mode === 'steer' && message.id !== this.heldFrom);
    return steering ?? (queue[0]?.id === this.heldFrom ? undefined : queue[0]);
  }

  /** `expanded` is what the model reads when the text is a command. */
  say({ text, attachments, fromAgent }: UserMessageInput, expanded?: string): void {
    const stored = {
      ...(attachments?.length ? { attachments: this.pictures.store(attachments) } : {}),
      ...(fromAgent ? { fromAgent } : {}),
      ...(expanded === undefined ? {} : { expanded }),
    };
    this.file.append({ type: 'message', message: { role: 'user', text, ...stored } });
  }

  replaceQueue(messages: readonly SessionQueuedMessage[]): void {
    this.file.mark({ type: 'queue', messages: messages.map((message) => this.toStoredMessage(message)) });
  }

  /** Moves a message from the queue into the conversation. */
  deliver(message: StoredQueuedMessage): void {
    const { id, text, attachments, fromAgent } = message;
    const author = fromAgent ? { fromAgent } : {};
    const said = { role: 'user', text, ...(attachments ? { attachments } : {}), ...author } as const;
    // From here on the message is as old as its delivery: what it waited is no part of the work on it.
    const { timestamp: createdAt } = this.file.append({ type: 'message', message: said }, id);
    this.file.mark({ type: 'queue', messages: this.file.queue });
    const { attachments: shown } = this.toQueuedMessage(message);
    this.emit({
      type: 'queuedMessageStarted',
      message: { id, text, createdAt, ...(shown ? { attachments: shown } : {}), ...author },
    });
  }

  /** Delivers what is meant for the run that is going on. False when there is nothing. */
  deliverSteering(): boolean {
    const steering = this.file.queue.filter(({ id, mode }) => mode === 'steer' && id !== this.heldFrom);
    for (const message of steering) this.deliver(message);
    return steering.length > 0;
  }

  private toStoredMessage({ attachments, ...message }: SessionQueuedMessage): StoredQueuedMessage {
    return { ...message, ...(attachments?.length ? { attachments: this.pictures.store(attachments) } : {}) };
  }

  private toQueuedMessage({ attachments, ...message }: StoredQueuedMessage): SessionQueuedMessage {
    return { ...message, ...(attachments?.length ? { attachments: this.pictures.load(attachments) } : {}) };
  }
}
