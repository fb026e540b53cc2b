/*
 * Pauses the requests of the browser's pages through the Fetch domain of the DevTools protocol and
 * answers them out of the program itself. `answerPages` listens first and then switches the
 * pausing on; from there a paused request goes to `answer`, which either aborts it or sends back
 * what `responseTo` picks by its path. The window that a request belongs to is looked up anew
 * through `sources`, by the id of the frame that sent it.
 */
import { readFile } from 'node:fs/promises';
import type { Protocol } from 'devtools-protocol';
import type { ApplicationWindow } from './application-window.ts';
import type { DevToolsSession } from './devtools.ts';
import { dialogPath, type Dialogs } from './dialogs/dialogs.ts';
import { origin, type PageResponse, respond, servePageFile, shellPath } from './page-origin.ts';
import type { PageMessageHandlers } from './types.ts';

export const syncPath = `${shellPath}sync`;
export const emptyPath = `${shellPath}empty`;

interface PageSources {
  pageFolder: string;
  iconPath?: string;
  windows(): readonly ApplicationWindow[];
  handlers(): PageMessageHandlers;
  dialogs: Dialogs;
  untilLoading(targetId: string): Promise<void>;
}

/** Answers everything that any page of the browser asks for; nothing reaches the network. */
export async function answerPages(browser: DevToolsSession, sources: PageSources): Promise<void> {
  const windowWithFrame = (frameId: string) => sources.windows().find((window) => window.senderIn(frameId));

  async function answer({ requestId, request, frameId, resourceType }: Protocol.Fetch.RequestPausedEvent) {
    const url = new URL(request.url);
    if (resourceType === 'Document') await sources.untilLoading(frameId);
    // A page's main frame has the same id as its target, so this finds a window only when the
    // window itself navigates, not when a frame within it does.
    const navigating =
      resourceType === 'Document' ? sources.windows().find((window) => window.targetId === frameId) : undefined;
    if (url.origin !== origin || (navigating && url.pathname !== '/')) {
      // An aborted navigation leaves the page where it is.
      await browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      const window = navigating ?? (resourceType === 'Document' ? windowWithFrame(frameId) : undefined);
      if (window && url.origin !== origin) sources.handlers().onOutsideAddress(window, request.url);
      return;
    }
    const { status, headers, body } = await responseTo(url.pathname, frameId, request);
    // A page that is gone by now needs no answer.
    browser.post('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64'),
    });
  }

  async function responseTo(path: string, frameId: string, request: Protocol.Network.Request): Promise<PageResponse> {
    if (path === '/favicon.ico' && sources.iconPath) return respond(200, 'image/png', await readFile(sources.iconPath));
    // This path lies under `shellPath` too, so it must come before the check of the sender, which
    // answers 403 to a page that belongs to no window.
    if (path === emptyPath) return respond(200, 'text/html', '');
    if (path.startsWith(dialogPath)) return sources.dialogs.respond(path, frameId, request);
    if (!path.startsWith(shellPath)) return servePageFile(sources.pageFolder, path);
    const window = windowWithFrame(frameId);
    const sender = window?.senderIn(frameId);
    if (!window || !sender) return respond(403, 'text/plain', '');
    // Frames may ask synchronously like the page, but bodies are handed to the main frame alone.
    if (path !== syncPath) return sender.isMainFrame ? window.takeBody(path) : respond(403, 'text/plain', '');
    const text = await sources.handlers().onSyncMessage(sender, request.postData ?? '');
    return respond(200, 'text/plain; charset=utf-8', text);
  }

  browser.on('Fetch.requestPaused', (paused) => {
    answer(paused).catch((error: unknown) => {
      console.error(`A window's request could not be answered: ${paused.request.url}`, error);
      // A paused request hangs until it is fulfilled, continued or failed, so an error has to end
      // it too.
      browser.post('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' });
    });
  });
  await browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}
