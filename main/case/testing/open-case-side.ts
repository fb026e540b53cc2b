/*
 * Sets up the case side for a test and lets the test act as a page would. The project folder and
 * the real store are prepared first, then the bridge is registered over a fake shell, and its
 * handlers are kept so that `legal` can call them directly. What the bridge announces collects in
 * `published`, and `shown` is read again at each question for the transcript, so a test may change
 * it between two requests. It has to be called inside a running test, because closing the bridge
 * is tied to that test's end.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createFakeShell, type FakeShell, type FakeWindow } from '@corvelane/desktop-shell';
import { onTestFinished } from 'vitest';
import type { SelectedTranscript } from '../../../common/transcript.ts';
import type { Asking } from '../../../common/requests/request.ts';
import { type CaseEvents, caseRequests } from '../../../common/requests/case.ts';
import type { FakeDriver } from '../../store/testing/fake-driver.ts';
import { createThreadStore } from '../../threads/testing/open-store.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import { type LegalBridge, type LegalOptions, registerLegalIpc } from '../legal-bridge.ts';

/**
 * Ties each event's name to its own payload, so that checking the name narrows the payload; a pair
 * of two separate unions would let them be mixed.
 */
type Published = { [Name in keyof CaseEvents]: [event: Name, payload: CaseEvents[Name]] }[keyof CaseEvents];

export interface OpenCaseSide {
  bridge: LegalBridge;
  application: DesktopAppStore;
  driver: FakeDriver;
  shell: FakeShell;
  window: FakeWindow;
  /** The folder of the project "case", which is named 张某诉王某. */
  folder: string;
  /** Asks as a page does. */
  legal: Asking<typeof caseRequests>;
  /** What the windows were told, in order. */
  published: Published[];
  /** What the asking window shows. */
  shown: { transcript: SelectedTranscript | null };
  /**
   * The path counts from the store's root, not from `folder`: `projects/张某诉王某/a.txt` lands in the
   * project. The answer is the full path.
   */
  write: (path: string, contents: string | Uint8Array) => Promise<string>;
}

/** The case side over a fake shell and driver, with the application's real store and real files. */
export async function openCaseSide(options: Partial<LegalOptions> = {}): Promise<OpenCaseSide> {
  const shell = createFakeShell();
  const { store: application, driver, folder: root } = await createThreadStore();
  const folder = join(root, 'projects', '张某诉王某');
  await mkdir(folder, { recursive: true });
  driver.addWorkspace(folder, { workspaceId: 'case' });
  await application.initialize();
  const size = { width: 1, height: 1, minWidth: 1, minHeight: 1 };
  const window = await shell.createWindow({ ...size, backgroundColor: '', title: '' });
  const published: Published[] = [];
  const shown: OpenCaseSide['shown'] = { transcript: null };
  let answers: Readonly<Record<string, (window: FakeWindow, ...args: unknown[]) => unknown>> = {};
  const bridge = registerLegalIpc({
    store: application,
    driver: { createTaskSession: () => Promise.reject(new Error('No model is connected.')) },
    shell,
    root: join(root, 'legal'),
    // The handlers are caught here instead of going to a message channel. `legal` looks at the
    // variable only when it is called, so replacing the empty record is enough.
    handle: (given) => void (answers = given as unknown as typeof answers),
    publish: (event, payload) => void published.push([event, payload] as Published),
    transcriptIn: async () => shown.transcript,
    restartForActivation: async (assertReady) => assertReady(),
    ...options,
  });
  onTestFinished(() => bridge.close());
  const names = Object.keys(caseRequests);
  // Each request is sent with the one window as its sender. As the function is async, a name
  // without a handler gives a rejected promise instead of throwing at once.
  const legal = Object.fromEntries(
    names.map((name) => [name, async (...args: unknown[]) => answers[name]!(window, ...args)]),
  ) as unknown as OpenCaseSide['legal'];
  return {
    ...{ bridge, application, driver, shell, window, folder, legal, published, shown },
    async write(path, contents) {
      await mkdir(dirname(join(root, path)), { recursive: true });
      await writeFile(join(root, path), contents);
      return join(root, path);
    },
  };
}
