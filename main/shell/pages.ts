import { desktopEventMessages, desktopRequestMessages, type PageMessage } from '../../bridge/messages.ts';
import { pack, unpack } from '../../bridge/values.ts';
import { type DesktopEvents, type DesktopRequests, desktopRequests } from '../../common/desktop-requests.ts';
import type { Sender, Shell, ShellWindow } from '@corvelane/desktop-shell';
import { PageConnection } from './page-connection.ts';

export type RequestHandler = (window: ShellWindow, ...args: unknown[]) => unknown;

/**
 * What holds for every request of a table. `run` is the request's own action, which is given what it takes before the
 * page's arguments. It may be kept waiting, or refused by failing.
 */
export type Rule<Before extends readonly unknown[], Name = string> = (
  request: { name: Name; window: ShellWindow },
  run: (...before: Before) => unknown,
) => unknown;

interface PagesOptions {
  shell: Shell;
  onDraftFlushed(window: ShellWindow, requestId: string, error: string | undefined): void;
}

/**
 * The one door between the pages and the program. Whoever asks is judged here, by what the browser tells about the
 * sender: only the application's own page in an open window is heard, and of its frames none.
 */
export class Pages {
  private readonly options: PagesOptions;
  private readonly connections = new Map<number, PageConnection>();
  private readonly handlers = new Map<string, { handler: RequestHandler; refusal: string }>();

  constructor(options: PagesOptions) {
    this.options = options;
  }

  /** Answers a request from now on. `refusal` is what a sender that may not ask is told. */
  handle(message: string, handler: RequestHandler, refusal = 'Only the application’s own page may ask this.'): void {
    this.handlers.set(message, { handler, refusal });
  }

  /** Answers all requests of a table, which travel under these messages, by the rule of their subject. */
  serve<Before extends readonly unknown[], Name extends string = string>(
    messages: Readonly<Record<NoInfer<Name>, string>>,
    actions: Readonly<Record<Name, (...args: [...Before, ...never[]]) => unknown>>,
    rule: Rule<Before, Name>,
    refusal?: string,
  ): void {
    for (const [name, action] of Object.entries(actions) as [Name, (...args: unknown[]) => unknown][]) {
      const answer: RequestHandler = (window, ...args) =>
        rule({ name, window }, (...before) => action(...before, ...args));
      this.handle(messages[name], answer, refusal);
    }
  }

  send<Name extends keyof DesktopEvents>(window: ShellWindow, event: Name, payload: DesktopEvents[Name]): void {
    this.connections.get(window.page.id)?.send(desktopEventMessages[event], payload);
  }

  /** For events that come faster than a page can take them: the promise ends when it has this one, or is gone. */
  async deliver<Name extends keyof DesktopEvents>(
    pageId: number,
    event: Name,
    payload: DesktopEvents[Name],
  ): Promise<void> {
    await this.connections.get(pageId)?.deliver(desktopEventMessages[event], payload);
  }

  /** For events of which only the newest counts. */
  publish<Name extends keyof DesktopEvents>(window: ShellWindow, event: Name, payload: DesktopEvents[Name]): void {
    this.connections.get(window.page.id)?.publish(desktopEventMessages[event], payload);
  }

  /** For events of other tables than the desktop's, by the name they travel under. */
  sendMessage(window: ShellWindow, message: string, payload: unknown): void {
    const connection = this.connections.get(window.page.id);
    if (connection?.isConcernedBy(payload)) connection.send(message, payload);
  }

  /** Whether a page listens there: it may still load, or have crashed. */
  isListening(window: ShellWindow): boolean {
    return this.connections.has(window.page.id);
  }

  forget(window: ShellWindow): void {
    this.connections.get(window.page.id)?.close();
    this.connections.delete(window.page.id);
  }

  receive(sender: Sender, text: string): void {
    if (!this.mayAsk(sender)) {
      this.refuse(sender, text);
      return;
    }
    const message = JSON.parse(text) as PageMessage;
    if ('hello' in message) {
      this.forget(sender.window);
      this.connections.set(sender.window.page.id, new PageConnection(sender.window.page, message.hello));
    } else if ('flushed' in message) this.options.onDraftFlushed(sender.window, message.flushed, message.error);
    else {
      this.answer(sender.window, message).catch((error: unknown) => {
        console.error(`corvelane: ${message.request} could not be answered:`, error);
      });
    }
  }

  async receiveSync(sender: Sender, text: string): Promise<string> {
    if (!this.mayAsk(sender)) return JSON.stringify(pack(null));
    const message = JSON.parse(text) as Extract<PageMessage, { request: string }>;
    // The page stands still meanwhile: no other request is answered on this road.
    const handler = isAnsweredAtOnce(message.request) ? this.handlers.get(message.request)?.handler : undefined;
    return JSON.stringify(pack(await handler?.(sender.window, ...argumentsOf(message))));
  }

  private mayAsk({ window, frameAddress, isMainFrame }: Sender): boolean {
    return isMainFrame && !window.isDestroyed() && this.options.shell.isApplicationAddress(frameAddress);
  }

  private async answer(window: ShellWindow, message: Extract<PageMessage, { request: string }>): Promise<void> {
    // The page may load anew before the answer is there; the new one never asked.
    const connection = this.connections.get(window.page.id);
    try {
      const handler = this.handlers.get(message.request)?.handler;
      if (!handler) throw new Error(`Unknown request: ${message.request}`);
      const answer = await handler(window, ...argumentsOf(message));
      if (message.id !== undefined) connection?.answer(message.id, answer);
    } catch (error) {
      if (message.id === undefined) console.error(`corvelane: ${message.request} failed:`, error);
      else connection?.refuse(message.id, textOf(error));
    }
  }

  /** Only a page has a bridge that could hear why; a frame has none, and a closed window is gone. */
  private refuse({ window, frameAddress, isMainFrame }: Sender, text: string): void {
    if (window.isDestroyed()) return;
    console.warn(`corvelane: refused a message from ${frameAddress}`);
    const { request, id } = isMainFrame ? readStranger(text) : {};
    if (typeof request !== 'string' || typeof id !== 'number') return;
    const refusal = this.handlers.get(request)?.refusal ?? 'Unknown request.';
    this.connections.get(window.page.id)?.refuse(id, refusal);
  }
}

const isAnsweredAtOnce = (message: string) =>
  (Object.keys(desktopRequests) as (keyof DesktopRequests)[]).some(
    (name) => desktopRequests[name].travels === 'sync' && desktopRequestMessages[name] === message,
  );

function argumentsOf(message: Extract<PageMessage, { request: string }>): unknown[] {
  return unpack(message) as unknown[];
}

/** A stranger may say anything. */
function readStranger(text: string): { request?: unknown; id?: unknown } {
  try {
    return Object(JSON.parse(text)) as object;
  } catch {
    return {};
  }
}

const namedErrors = new Set(['GraphValidationError', 'GraphPermissionError', 'GraphConflictError']);

/** The plain message; the views of the case graph tell its kinds of error apart by their name. */
function textOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return namedErrors.has(error.name) ? `${error.name}: ${error.message}` : error.message;
}
