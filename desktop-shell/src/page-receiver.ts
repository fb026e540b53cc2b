import type { DevToolsSession } from './devtools.ts';
import { type PageResponse, respond, shellPath } from './page-origin.ts';
import type { PageReceiver } from './page-script.ts';

export const handleName = 'corvelaneShellReceiver';

/** Texts longer than this travel as the body of a request, which costs half as much for Chinese ones. */
const longText = 500_000;
/** What one answer may hold: a message of the browser's pipe must stay well under 100 MB, a third of it encoding. */
const largestBody = 32 * 1024 * 1024;

/** The way from the program to the script of one window's page, which comes anew with each page that loads there. */
export class ReceiverOfPage {
  private readonly session: DevToolsSession;
  /** Large parts of messages that the page has not fetched yet, by their addresses. */
  private readonly bodies = new Map<string, Uint8Array>();
  private nextBody = 0;
  private handle: string | undefined;

  constructor(session: DevToolsSession) {
    this.session = session;
  }

  get isThere(): boolean {
    return this.handle !== undefined;
  }

  /** Takes the script that waits in a context. `isWanted` tells afterwards whether its page is still there. */
  async take(contextId: number, isWanted: () => boolean): Promise<boolean> {
    const { result } = await this.session.send('Runtime.evaluate', {
      expression: `(() => { const it = globalThis.${handleName}; delete globalThis.${handleName}; return it; })()`,
      contextId,
      // Without a gesture the browser would close the window unasked.
      userGesture: true,
    });
    if (!isWanted()) return false;
    this.handle = result.objectId;
    return true;
  }

  /** True when there was one. */
  lose(): boolean {
    if (!this.handle) return false;
    this.handle = undefined;
    this.bodies.clear();
    return true;
  }

  async call<Name extends keyof PageReceiver>(
    name: Name,
    ...args: Parameters<PageReceiver[Name]>
  ): Promise<ReturnType<PageReceiver[Name]>> {
    return (await this.run(name, args, true)).value as ReturnType<PageReceiver[Name]>;
  }

  async deliver(text: string, attachments: readonly Uint8Array[]): Promise<void> {
    const isLong = text.length > longText;
    const large = [...(isLong ? [Buffer.from(text)] : []), ...attachments].map((bytes) => this.keep(bytes));
    // The page may have gone in the meantime; what it was told then matters to nobody.
    await this.call('deliver', isLong ? '' : text, large).catch(() => undefined);
  }

  /** Where a file lies that the user gave to the page; empty for one that a page made. */
  async tellPath(file: number): Promise<void> {
    const { objectId } = await this.run('file', [file], false);
    const path = objectId ? (await this.session.send('DOM.getFileInfo', { objectId })).path : '';
    if (objectId) this.session.post('Runtime.releaseObject', { objectId });
    await this.call('setPath', file, path);
  }

  takeBody(address: string): PageResponse {
    const body = this.bodies.get(address);
    this.bodies.delete(address);
    return body ? respond(200, 'application/octet-stream', body) : respond(404, 'text/plain', '');
  }

  private keep(bytes: Uint8Array): string {
    const parts: string[] = [];
    for (let start = 0; start === 0 || start < bytes.length; start += largestBody) {
      const address = `${shellPath}body/${this.nextBody++}`;
      this.bodies.set(address, bytes.subarray(start, start + largestBody));
      parts.push(address);
    }
    return parts.join(' ');
  }

  private async run(name: keyof PageReceiver, args: readonly unknown[], returnByValue: boolean) {
    if (!this.handle) throw new Error('The page is not ready.');
    const { result, exceptionDetails } = await this.session.send('Runtime.callFunctionOn', {
      objectId: this.handle,
      functionDeclaration: `function(...args) { return this.${name}(...args); }`,
      arguments: args.map((value) => ({ value })),
      returnByValue,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result;
  }
}
