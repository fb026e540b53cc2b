import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import { type RunningApp, startApp } from './app.ts';
import { type ModelServer, startModelServer } from './model-server.ts';
import { copySampleCase } from './sample-case.ts';

export interface SampleProgram {
  /** The folder of the case. */
  folder: string;
  server: ModelServer;
  /** Starts the program over the same folders, in place of the one that ran. */
  start: () => Promise<Page>;
  running: () => RunningApp;
}

/** The Chinese sample case, a scripted model and a program that can be started again, until the test ends. */
export async function prepareSampleProgram(): Promise<SampleProgram> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-sample-'));
  const folder = await copySampleCase('zh-CN', root);
  const server = await startModelServer();
  let app: RunningApp | undefined;
  onTestFinished(async () => {
    await app?.stop();
    await server.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  const start = async () => {
    const places = { userDataDir: join(root, 'data'), home: join(root, 'home'), workspaces: [folder] };
    app = await startApp({ ...places, env: { CORVELANE_LANGUAGE: 'zh-CN' } });
    const page = await app.page();
    await page.setViewport({ width: 1480, height: 980 });
    return page;
  };
  return { folder, server, start, running: () => app! };
}
