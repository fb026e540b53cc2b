/*
 * Starts a scripted model server and a test driver that uses it, and registers their end with the
 * running test, so callers clean up nothing themselves. It has to be called while a test runs,
 * since `onTestFinished` needs one.
 */
import { mkdirSync } from 'node:fs';
import { onTestFinished } from 'vitest';
import { startModelServer } from '../../../tests/support/model-server.ts';
import type { ModelServer } from '../../../tests/support/model-server.ts';
import type { SessionResources } from '../internal.ts';
import type { ExtensionFactory } from '../types.ts';
import { createTestDriver, partsFor } from './test-driver.ts';
import type { TestDriver, WireForm } from './test-driver.ts';

type Options = Parameters<typeof createTestDriver>[1] & {
  form?: WireForm;
  resources?: Partial<SessionResources>;
  window?: number;
};

/** A driver with a scripted model and a case folder, until the test has finished. */
export async function startDriver({ form = 'chat', resources = {}, window, ...options }: Options = {}): Promise<
  TestDriver & { server: ModelServer }
> {
  const server = await startModelServer();
  const test = await createTestDriver(partsFor(server, form, resources, window), options);
  mkdirSync(test.folder, { recursive: true });
  // The driver ends first, while the server it may still be talking to is there.
  onTestFinished(async () => {
    await test.end();
    await server.close();
  });
  return { ...test, server };
}

/**
 * Wraps a factory as a loaded extension; the path is only a label, and no file needs to exist
 * there.
 */
export function extension(factory: ExtensionFactory): SessionResources['extensions'][number] {
  return {
    path: '/ext.ts',
    displayName: 'Test',
    factory,
    sourceInfo: { source: 'inline', scope: 'temporary', origin: 'top-level' },
  };
}
