import type { KeyPress, KeyRule, ShellPort } from './types.ts';

/** What happened in the page, as its script reports it; bridge messages travel beside these, as plain text. */
export type PageReport =
  | { kind: 'ready' }
  | { kind: 'focus' }
  | { kind: 'visibility' }
  | { kind: 'resize' }
  | { kind: 'key'; name: string; key: KeyPress }
  | { kind: 'open'; address: string }
  | { kind: 'colors'; dark: boolean }
  | { kind: 'path'; id: number };

/** What the program asks of the page's script. It is reached by a handle that only the program holds. */
export interface PageReceiver {
  /** `large` are addresses of bodies; when `text` is empty the first of them is the text. */
  deliver(text: string, large: readonly string[]): void;
  setKeyRules(rules: readonly KeyRule[]): void;
  setTerminalFocused(focused: boolean): void;
  /** Gives the file that waits for its path. */
  file(id: number): Blob | undefined;
  setPath(id: number, path: string): void;
  isFocused(): boolean;
  prefersDark(): boolean;
  /** Shows a dialog of the layer's own over the whole page, which can't be reached meanwhile. */
  showDialog(address: string): void;
  closeDialog(address: string): void;
}

export interface PageScriptSettings {
  origin: string;
  binding: string;
  handle: string;
  syncPath: string;
  dialogPath: string;
  constants: Readonly<Record<string, unknown>>;
  keyRules: readonly KeyRule[];
  mac: boolean;
  developerTools: boolean;
}

/** Runs the program's bridge script, which alone gets the connection. */
export type RunBridge = (takeShellPort: () => ShellPort) => void;

/** The text that every window runs before its page: the layer's part, built from `window-page/`, around the bridge script. */
export function pageScriptText(windowScript: string, settings: PageScriptSettings, bridgeScript: string): string {
  return `((shellSettings, runBridge) => {\n${windowScript}\n})(${JSON.stringify(settings)}, (takeShellPort) => {\n${bridgeScript}\n});`;
}
