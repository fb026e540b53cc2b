/*
 * Drives a page on behalf of a test: the thread is created through the page's own `corvelaneApp`,
 * without a click, while the shortcuts go through key events.
 */
import type { Page } from 'puppeteer-core';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { SessionRef } from '../../common/state.ts';

/** Begins a thread in the first project and shows it in this window. */
export async function startThread(page: Page, title: string): Promise<SessionRef> {
  await page.waitForSelector('.shell');
  const thread = await page.evaluate(async (name) => {
    const { corvelaneApp } = globalThis as unknown as { corvelaneApp: CorvelaneApp };
    // At least one project must be open already; with none, reading `id` throws inside the page
    // and the test fails here.
    const workspaceId = (await corvelaneApp.getState()).workspaces[0]!.id;
    const state = await corvelaneApp.createSession({ workspaceId, title: name });
    return { workspaceId, sessionId: state.selectedSessionId };
  }, title);
  await page.waitForSelector('.composer');
  return thread;
}

/**
 * Control is held around the key, so the page gets it as a modifier.
 */
export async function pressWithControl(page: Page, key: 'c' | 'd' | 'j'): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
}
