/*
 * Reads and requests the notification permission and tells listeners when it changes. A status set
 * by automation comes first, then the helper program of a packaged macOS application, then the
 * page of the window activated last. Every reading goes through getCurrentStatus, which compares
 * it with the last published one. Events of the tracked window cause a reading, and after
 * openSystemSettings they can also start a limited poll for a change. The fields baseline and poll
 * say whether such a wait is on, so code that resumes after an await checks them again.
 */
import { execFile } from 'node:child_process';
import { appendFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { Shell, ShellWindow } from '@corvelane/desktop-shell';
import type { NotificationPermissionStatus } from '../../common/services.ts';

const RECONCILIATION_POLL_INTERVAL_MS = 500;
/**
 * Twenty waits of 500 ms make about ten seconds, plus the time that the readings take.
 */
const RECONCILIATION_MAX_POLLS = 20;
const NOTIFICATION_STATUS_HELPER_NAME = 'corvelane-notification-status-helper';
/** A page that hangs never answers. */
const PAGE_PATIENCE_MS = 3000;

/**
 * Typed as plain strings so that includes accepts any string that is to be checked.
 */
const statuses: readonly string[] = ['granted', 'denied', 'default', 'unsupported', 'unknown'];
/**
 * Tried in this order; the first that opens ends the search.
 */
const macSettings = [
  'x-apple.systempreferences:com.apple.Notifications-Settings.extension',
  'x-apple.systempreferences:com.apple.preference.notifications',
];
const run = promisify(execFile);

/**
 * Only an exact match passes: "Granted" or "granted" with a blank behind it gives undefined, and
 * the callers choose what that means.
 */
function normalizePermissionStatus(value: unknown): NotificationPermissionStatus | undefined {
  return typeof value === 'string' && statuses.includes(value) ? (value as NotificationPermissionStatus) : undefined;
}

interface PermissionOptions {
  /** The window that was activated last. */
  getWindow: () => ShellWindow | undefined;
  shell: Pick<Shell, 'openExternal' | 'openPath'>;
  isPackaged: boolean;
  /** Explains the settings of systems whose own can't be opened. */
  helpUrl: string;
  env?: NodeJS.ProcessEnv;
}

/** Whether the system lets notifications through. It is asked anew whenever the user comes back to a window. */
export class NotificationPermissionService {
  private readonly options: PermissionOptions;
  private readonly env: NodeJS.ProcessEnv;
  private readonly listeners = new Set<(status: NotificationPermissionStatus) => void>();
  /**
   * As this starts with "unknown", a first reading of "unknown" is not told to anyone.
   */
  private published: NotificationPermissionStatus = 'unknown';
  /** What automation says instead of the system. */
  private testStatus: NotificationPermissionStatus | undefined;
  private window: ShellWindow | undefined;
  private stops: (() => void)[] = [];
  /** The status before the system's settings were opened, until it has changed or nobody waits for that any more. */
  private baseline: NotificationPermissionStatus | undefined;
  private poll: NodeJS.Timeout | undefined;

  constructor(options: PermissionOptions) {
    this.options = options;
    // Without an env option this is process.env itself and no copy, so what tellHelper writes into
    // it changes the environment of the process.
    this.env = options.env ?? process.env;
    this.testStatus = normalizePermissionStatus(this.env['CORVELANE_TEST_NOTIFICATION_PERMISSION_STATUS']);
  }

  subscribe(listener: (status: NotificationPermissionStatus) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  trackWindow(window: ShellWindow | undefined): void {
    // Keeps a window that gets the focus again from collecting listeners twice.
    if (window === this.window) return;
    for (const stop of this.stops) stop();
    this.stops = [];
    this.window = window?.isDestroyed() ? undefined : window;
    if (!this.window) return;
    const check = () => this.reconcileInBackground();
    this.stops = [
      ...(['focus', 'show', 'restore'] as const).map((name) => this.window!.on(name, check)),
      this.window.on('closed', () => this.trackWindow(undefined)),
    ];
    // It is tracked because it got the focus, which it then doesn't tell once more.
    if (this.window.isFocused()) check();
  }

  async getCurrentStatus(): Promise<NotificationPermissionStatus> {
    const status = await this.readStatus();
    if (status !== this.published) {
      // Stored before the listeners run, so that a listener that asks for the status itself does
      // not set off the same message again.
      this.published = status;
      for (const listener of this.listeners) listener(status);
    }
    return status;
  }

  async requestPermission(): Promise<NotificationPermissionStatus> {
    await this.log('CORVELANE_TEST_NOTIFICATION_PERMISSION_REQUEST_LOG_PATH');
    const wanted = normalizePermissionStatus(this.env['CORVELANE_TEST_NOTIFICATION_PERMISSION_REQUEST_RESULT']);
    // With an answer prepared by automation, neither helper nor page is asked. It becomes the test
    // status, which every later reading returns.
    if (wanted) {
      this.testStatus = wanted;
      await this.tellHelper(wanted);
    } else if (!(await this.askHelper(['--request']))) {
      // Reached when no helper gave an answer. There is no time limit, because the user may take
      // as long as they like to decide.
      await this.askPage((window) => window.page.requestNotificationPermission(), undefined);
    }
    // The outcome is read anew instead of taken from the request, which also tells the listeners
    // if it has changed.
    return this.getCurrentStatus();
  }

  /** Asks the system only when nobody has decided yet. */
  async ensurePermission(): Promise<NotificationPermissionStatus> {
    const status = await this.getCurrentStatus();
    // An "unknown" status does not lead to a request, as it doesn't show that the question is
    // still open.
    return status === 'default' ? this.requestPermission() : status;
  }

  async openSystemSettings(): Promise<void> {
    const { shell, helpUrl } = this.options;
    // Read before anything opens, since reconcile can notice a change only against the status from
    // before. A poll left from an earlier visit ends next, so that a new one can start its count
    // at 1.
    this.baseline = await this.getCurrentStatus();
    this.endPoll();
    // Automation that logs the visit gets no settings window, but the baseline stays set, so the
    // waiting afterwards works as usual.
    if (await this.log('CORVELANE_TEST_NOTIFICATION_SETTINGS_LOG_PATH')) return;
    if (process.platform !== 'darwin') {
      if (!helpUrl) throw new Error('Turn notifications on or off in the settings of your system.');
      await shell.openExternal(helpUrl);
      return;
    }
    for (const address of macSettings) {
      // A failing open command becomes false instead of an error, so that the next address gets
      // its turn and, after the last one, the settings application itself.
      const isOpen = await run('open', [address]).then(
        () => true,
        () => false,
      );
      if (isOpen) return;
    }
    await shell.openPath('/System/Applications/System Settings.app');
  }

  dispose(): void {
    this.trackWindow(undefined);
    this.endPoll();
    // A reading that is still under way finds this undefined when it resumes and arms no further
    // poll.
    this.baseline = undefined;
    this.listeners.clear();
  }

  private reconcileInBackground(): void {
    this.reconcile().catch((error: unknown) => {
      console.error('corvelane: the notification permission could not be read:', error);
    });
  }

  /** After the settings were opened the system may take a moment to tell the change. */
  private async reconcile(): Promise<void> {
    const status = await this.getCurrentStatus();
    // Without a visit to the settings the reading above was all there is to do.
    if (this.baseline === undefined) return;
    if (status !== this.baseline) {
      // The change has come, so the wait is over. If the status is still the same, a poll starts
      // unless one is running.
      this.baseline = undefined;
      this.endPoll();
    } else if (!this.poll) this.armPoll(1);
  }

  /**
   * Uses one timeout for each attempt instead of an interval, so a slow reading never overlaps
   * with the next. Starting from 1, the attempt with count 20 is the last: it gives up the
   * baseline even if nothing has changed.
   */
  private armPoll(count: number): void {
    const tick = async () => {
      const status = await this.getCurrentStatus();
      // During the reading the wait may have ended or another timer may have taken over. The timer
      // serves as the mark of this attempt.
      if (this.baseline === undefined || this.poll !== timer) return;
      this.endPoll();
      if (status === this.baseline && count < RECONCILIATION_MAX_POLLS) this.armPoll(count + 1);
      else this.baseline = undefined;
    };
    const timer = setTimeout(() => {
      tick().catch((error: unknown) => console.error('corvelane: the notification permission is unknown:', error));
    }, RECONCILIATION_POLL_INTERVAL_MS);
    this.poll = timer;
  }

  private endPoll(): void {
    clearTimeout(this.poll);
    this.poll = undefined;
  }

  private async readStatus(): Promise<NotificationPermissionStatus> {
    if (this.testStatus) return this.testStatus;
    const told = await this.askHelper([]);
    // A helper that answers "unknown" settles nothing here, so the page is asked as well.
    if (told && told !== 'unknown') return told;
    return this.askPage((window) => window.page.readNotificationPermission(), PAGE_PATIENCE_MS);
  }

  private async askPage(
    ask: (window: ShellWindow) => Promise<string>,
    patience: number | undefined,
  ): Promise<NotificationPermissionStatus> {
    const window = this.options.getWindow();
    if (!window || window.isDestroyed() || window.page.isDestroyed() || window.page.isCrashed()) return 'unknown';
    let timer: NodeJS.Timeout | undefined;
    // Without patience this promise never settles, and the race is decided by the page alone.
    const tooLate = new Promise<string>((resolve) => {
      if (patience !== undefined) timer = setTimeout(() => resolve('unknown'), patience);
    });
    // A page that fails counts as "unknown", just like one that answers too late.
    const answer = await Promise.race([ask(window), tooLate]).catch(() => 'unknown');
    clearTimeout(timer);
    return normalizePermissionStatus(answer) ?? 'unknown';
  }

  /** On macOS only a program of the application itself may ask. It lies beside the one that runs, or nowhere. */
  private async askHelper(args: readonly string[]): Promise<NotificationPermissionStatus | undefined> {
    // Undefined means that no helper answered, which lets requestPermission turn to the page;
    // "unknown" means that one ran but said nothing usable.
    if (process.platform !== 'darwin' || !this.options.isPackaged) return undefined;
    try {
      const helper = join(dirname(process.execPath), NOTIFICATION_STATUS_HELPER_NAME);
      const { stdout } = await run(helper, args, { env: this.env });
      return normalizePermissionStatus((JSON.parse(stdout) as { status?: unknown }).status) ?? 'unknown';
    } catch {
      // A missing helper, a failing one and output that isn't JSON all end here.
      return undefined;
    }
  }

  /** Automation may replace the helper by one that repeats what was answered to the request. */
  private async tellHelper(status: NotificationPermissionStatus): Promise<void> {
    if (this.env['CORVELANE_TEST_NOTIFICATION_PERMISSION_HELPER_FOLLOWS_REQUEST'] !== '1') return;
    const file = this.env['CORVELANE_TEST_NOTIFICATION_PERMISSION_HELPER_STATUS_FILE']?.trim();
    const variable = 'CORVELANE_TEST_NOTIFICATION_PERMISSION_HELPER_STATUS';
    // The file goes first; the variable is changed only if it already holds a valid status.
    if (file) await writeFile(file, `${status}\n`);
    else if (normalizePermissionStatus(this.env[variable])) this.env[variable] = status;
  }

  /** Answers whether automation wants to be told. */
  private async log(variable: string): Promise<boolean> {
    const path = this.env[variable]?.trim();
    if (path) await appendFile(path, `${new Date().toISOString()}\n`);
    // The answer depends on the path alone. If the line can't be written, the call fails instead
    // of answering false.
    return Boolean(path);
  }
}
