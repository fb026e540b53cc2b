import { randomUUID } from 'node:crypto';
import type { ExtensionDialogRequest, ExtensionUi, HostUiRequest, HostUiResponse } from '../types.ts';

type Unnumbered<T> = T extends ExtensionDialogRequest ? Omit<T, 'requestId'> : never;

/** The questions that extensions of one session have put to the user. */
export class Dialogs {
  private readonly open = new Map<string, (response: HostUiResponse | undefined) => void>();
  private readonly send: (request: HostUiRequest) => void;
  private readonly hasWindow: () => boolean;

  constructor(send: (request: HostUiRequest) => void, hasWindow: () => boolean) {
    this.send = send;
    this.hasWindow = hasWindow;
  }

  /** Nothing when the user cancelled, the time ran out, or nobody was there to ask. */
  ask(question: Unnumbered<ExtensionDialogRequest>): Promise<HostUiResponse | undefined> {
    if (!this.hasWindow()) return Promise.resolve(undefined);
    const requestId = randomUUID();
    return new Promise((resolve) => {
      // A window takes an expired question away without an answer, so the time is kept here too.
      const timer =
        question.timeoutMs === undefined
          ? undefined
          : setTimeout(() => this.answer({ requestId, cancelled: true }), question.timeoutMs);
      this.open.set(requestId, (response) => {
        clearTimeout(timer);
        resolve(response);
      });
      this.send({ ...question, requestId } as ExtensionDialogRequest);
    });
  }

  /** An answer that comes too late, or twice, changes nothing. */
  answer(response: HostUiResponse): void {
    const settle = this.open.get(response.requestId);
    this.open.delete(response.requestId);
    settle?.('cancelled' in response ? undefined : response);
  }

  cancelAll(): void {
    for (const requestId of [...this.open.keys()]) this.answer({ requestId, cancelled: true });
  }
}

/** What a terminal could show and a window doesn't: asking for it is reported, and has no effect. */
const terminalOnly = ['custom', 'onTerminalInput', 'setEditorComponent', 'setFooter', 'setHeader'] as const;

export function createExtensionUi(
  dialogs: Dialogs,
  send: (request: HostUiRequest) => void,
  report: (capability: string) => void,
): ExtensionUi {
  const text = (response: HostUiResponse | undefined) => (response && 'value' in response ? response.value : undefined);
  const ui: ExtensionUi = {
    confirm: async (title, message, options = {}) =>
      (await dialogs.ask({ kind: 'confirm', title, ...(message === undefined ? {} : { message }), ...options })) !==
      undefined,
    input: async (title, options = {}) => text(await dialogs.ask({ kind: 'input', title, ...options })),
    editor: async (title, options = {}) => text(await dialogs.ask({ kind: 'editor', title, ...options })),
    select: async (title, choices, options = {}) =>
      text(await dialogs.ask({ kind: 'select', title, options: choices, ...options })),
    notify: (message) => send({ kind: 'notify', message }),
    setStatus: (key, status) => send({ kind: 'status', key, ...(status === undefined ? {} : { text: status }) }),
    setWidget: (key, lines, placement = 'aboveComposer') =>
      send({ kind: 'widget', key, placement, ...(lines ? { lines } : {}) }),
    setTitle: (title) => send({ kind: 'title', title }),
    setEditorText: (value) => send({ kind: 'editorText', text: value }),
  };
  return Object.assign(
    ui,
    Object.fromEntries(terminalOnly.map((capability) => [capability, () => report(capability)])),
  );
}
