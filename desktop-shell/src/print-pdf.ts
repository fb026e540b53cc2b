import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startBrowser } from './browser.ts';
import type { DevToolsSession } from './devtools.ts';

/**
 * Prints a document with a browser of its own, which shows nothing. What stands in the document can neither run nor load
 * anything: it may have come from anywhere.
 */
export async function printToPdf(html: string): Promise<Uint8Array> {
  const profile = await mkdtemp(join(tmpdir(), 'corvelane-print-'));
  try {
    const browser = await startBrowser({
      profile,
      applicationName: 'Corvelane',
      headless: true,
      userAgent: 'Corvelane',
      automation: false,
      locale: 'en',
    });
    try {
      const { devTools } = browser;
      const { targetId } = await devTools.send('Target.createTarget', { url: 'about:blank' });
      const { sessionId } = await devTools.send('Target.attachToTarget', { targetId, flatten: true });
      return await print(devTools.session(sessionId), html);
    } finally {
      await browser.close();
    }
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function print(page: DevToolsSession, html: string): Promise<Uint8Array> {
  page.on('Fetch.requestPaused', ({ requestId }) =>
    page.post('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }),
  );
  await page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  await page.send('Emulation.setScriptExecutionDisabled', { value: true });
  const { frameTree } = await page.send('Page.getFrameTree');
  // Set directly: an address that holds the document may not be longer than 2 MB.
  await page.send('Page.setDocumentContent', { frameId: frameTree.frame.id, html });
  // Read in parts: a whole book would not fit into one message.
  const { stream = '' } = await page.send('Page.printToPDF', {
    printBackground: true,
    preferCSSPageSize: true,
    transferMode: 'ReturnAsStream',
  });
  const parts: Buffer[] = [];
  for (;;) {
    const { data, base64Encoded, eof } = await page.send('IO.read', { handle: stream, size: 4 * 1024 * 1024 });
    parts.push(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'));
    if (eof) break;
  }
  return Buffer.concat(parts);
}
