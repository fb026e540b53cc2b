import type { Page } from 'puppeteer-core';
import { expect, vi } from 'vitest';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import { patience } from './app.ts';

declare const corvelaneApp: CorvelaneApp;

/** Connects the scripted model and opens a new thread in the project with this name. */
export async function openCaseThread(page: Page, baseUrl: string, project: string): Promise<void> {
  await page.evaluate(
    async (baseUrl, project) => {
      const models = [{ id: 'scripted' }];
      const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace', models } as const;
      await corvelaneApp.setCustomProvider('', provider);
      await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
      const { workspaces } = await corvelaneApp.getState();
      await corvelaneApp.createSession({ workspaceId: workspaces.find(({ name }) => name === project)!.id });
    },
    baseUrl,
    project,
  );
}

/** What the shown thread says, and how many threads are at work. */
export async function readConversation(page: Page) {
  const [state, selected] = await page.evaluate(() =>
    Promise.all([corvelaneApp.getState(), corvelaneApp.getSelectedTranscript()]),
  );
  const rows = selected?.transcript ?? [];
  const texts = (role: string) =>
    rows.flatMap((row) => (row.kind === 'message' && row.role === role ? [row.text] : []));
  return {
    running: state.workspaces.flatMap(({ sessions }) => sessions).filter(({ status }) => status === 'running').length,
    answers: texts('assistant'),
    notices: rows.flatMap((row) => (row.kind === 'activity' ? [row.label] : [])),
    error: state.lastError,
  };
}

/** Asks in the shown thread and gives back the last answer when the agent has finished. */
export async function ask(page: Page, question: string): Promise<string> {
  const { answers } = await readConversation(page);
  await page.evaluate((text) => corvelaneApp.submitComposer(text), question);
  return vi.waitFor(async () => {
    const now = await readConversation(page);
    expect(now).toMatchObject({ running: 0, error: undefined });
    expect(now.answers.length).toBeGreaterThan(answers.length);
    return now.answers.at(-1)!;
  }, patience);
}
