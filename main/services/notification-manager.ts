/*
 * Follows the store and its session events, and turns runs that complete, runs that fail and
 * requests to the user into desktop notifications, unless the window activated last is showing the
 * thread. Both subscriptions pass through follow first, which keeps the newest state, changes the
 * tracked window if needed and works out again what is viewed. A thread that comes into view loses
 * its notification; one that goes out of view becomes a reason to ask for the permission once it
 * runs. An event then passes the preferences, gets its wording, and goes to the log and the
 * screen. The function that start returns ends all of this.
 */
import { appendFile, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Shell, ShellWindow } from '@corvelane/desktop-shell';
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import { subscribe, subscribeToSessionEvents } from '../store/publishing.ts';
import type { WindowView } from '../store/state-for-view.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { isSessionActivelyViewed } from '../store/window-visibility.ts';
import type { NotificationPermissionService } from './notification-permission.ts';

/**
 * Bounds the memory of runs already told: the 501st key pushes out the first.
 */
const MAX_COMPLETED_RUN_KEYS = 500;

export interface NotificationManagerOptions {
  store: DesktopAppStore;
  /** The window that was activated last. */
  getWindow: () => ShellWindow | undefined;
  /** What a window shows. The store's own selection may be that of another one, whose request runs. */
  viewOf: (window: ShellWindow) => WindowView;
  permission: Pick<NotificationPermissionService, 'ensurePermission'>;
  show: Shell['showNotification'];
  /** Selects the thread in the window before the user, and brings that window forward. */
  openSession: (session: SessionRef) => Promise<unknown>;
  env?: NodeJS.ProcessEnv;
}

interface Notice {
  title: string;
  body: string;
  /** The same in the language of the windows, where the program has its own words for it. */
  chineseBody?: string;
}

/**
 * Compares by key, since references are built anew and differ as objects. Two undefined ones count
 * as the same.
 */
const sameSessionRef = (one: SessionRef | undefined, other: SessionRef | undefined) =>
  (one && sessionKey(one)) === (other && sessionKey(other));

/** Tells on the desktop what happens in threads that the user isn't looking at. */
export class NotificationManager {
  private readonly options: NotificationManagerOptions;
  /**
   * A Set keeps the order of insertion, which isNewCompletion relies on to find the oldest key.
   */
  private readonly completedRunKeys = new Set<string>();
  /** The one notification that each thread may have on the screen. */
  private readonly shown = new Map<string, { close(): void }>();
  /**
   * Stays undefined until the first update or event arrives; until then nothing counts as viewed
   * and no preference counts as on.
   */
  private state: DesktopAppState | undefined;
  private window: ShellWindow | undefined;
  private stops: (() => void)[] = [];
  private viewed: SessionRef | undefined;
  /** Threads that the user has left. The first that runs unseen is the moment to ask for the permission. */
  private candidates: readonly SessionRef[] = [];
  private isAsking = false;

  constructor(options: NotificationManagerOptions) {
    this.options = options;
  }

  start(): () => void {
    const { store } = this.options;
    const stops = [
      subscribe(store, (state) => this.follow(state)),
      // The store waits for its listeners: nothing here keeps it.
      subscribeToSessionEvents(store, (event, state) => {
        // The state that came with the event is taken over first, because the preferences, the
        // title and the check for visibility are all read from it.
        this.follow(state);
        this.handleEvent(event).catch((error: unknown) => {
          console.error('corvelane: a notification could not be shown:', error);
        });
      }),
    ];
    // The subscriptions end before the window is dropped, so that no late update can track a
    // window again.
    return () => {
      for (const stop of stops) stop();
      this.trackWindow(undefined);
    };
  }

  trackWindow(window: ShellWindow | undefined): void {
    // Makes repeated calls cheap and keeps the listeners from being registered twice on one
    // window.
    if (window === this.window) return;
    for (const stop of this.stops) stop();
    this.stops = [];
    // A window that is already destroyed is treated like none, so nothing is registered on it.
    this.window = window?.isDestroyed() ? undefined : window;
    if (!this.window) {
      // What was viewed in a window that is gone does not become a candidate, and the earlier
      // candidates are forgotten with it.
      this.viewed = undefined;
      this.candidates = [];
      return;
    }
    const look = () => this.reevaluate();
    const names = ['focus', 'blur', 'show', 'hide', 'minimize', 'restore'] as const;
    this.stops = [
      ...names.map((name) => this.window!.on(name, look)),
      this.window.on('closed', () => this.trackWindow(undefined)),
    ];
    // No event tells what the window shows at the moment it is taken over, so it is looked at once
    // here.
    look();
  }

  /** A conversation was moved to another project. */
  relocateSession(source: SessionRef, targetWorkspaceId: string): void {
    // The notification is stored under the key of the old reference, so it has to go before the
    // thread is known by the new one.
    this.dismiss(source);
    const moved = <Ref extends SessionRef | undefined>(session: Ref) =>
      session && sameSessionRef(session, source) ? { ...session, workspaceId: targetWorkspaceId } : session;
    // Without this the next look would take the old reference for a thread that the user has just
    // left.
    this.viewed = moved(this.viewed);
    this.candidates = this.candidates.map(moved);
  }

  private follow(state: DesktopAppState): void {
    this.state = state;
    const window = this.options.getWindow();
    // Either branch ends in a new look as long as there is a live window: trackWindow does it
    // itself for a window that is new.
    if (window === this.window) this.reevaluate();
    else this.trackWindow(window);
  }

  /** What the user looks at now, and what that changes. */
  private reevaluate(): void {
    if (!this.state) return;
    const before = this.viewed;
    const now = this.findViewed();
    this.viewed = now;
    if (now) this.dismiss(now);
    // When the user goes from thread A to thread B, before is A and now is B: B's notification is
    // closed, A joins the candidates unless it is listed already, and B is taken off the list. If
    // the same thread is still viewed, nothing is added.
    const left = before && !sameSessionRef(before, now) ? [before] : [];
    const isListed = (session: SessionRef) => this.candidates.some((one) => sameSessionRef(one, session));
    this.candidates = [...this.candidates, ...left.filter((one) => !isListed(one))].filter(
      (one) => !sameSessionRef(one, now),
    );
    this.askForPermission();
  }

  private findViewed(): SessionRef | undefined {
    const window = this.options.getWindow();
    if (!window || window.isDestroyed()) return undefined;
    const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = this.options.viewOf(window);
    const session = { workspaceId, sessionId };
    // A selection without a record in the state, such as one whose ids are not set, counts as
    // nothing viewed.
    return this.recordOf(session) && this.isViewed(session) ? session : undefined;
  }

  private isViewed(session: SessionRef): boolean {
    const window = this.options.getWindow();
    if (!this.state || !window || window.isDestroyed()) return false;
    // The view of this window is laid over the state, so that its selection wins over the one that
    // the store holds.
    return isSessionActivelyViewed({ ...this.state, ...this.options.viewOf(window) }, session, window);
  }

  private recordOf({ workspaceId, sessionId }: SessionRef) {
    return this.state?.workspaces.find(({ id }) => id === workspaceId)?.sessions.find(({ id }) => id === sessionId);
  }

  /**
   * Relies on reevaluate having returned already if there is no state. With all three preferences
   * off nothing is asked, but the candidates stay for a later look.
   */
  private askForPermission(): void {
    const { backgroundCompletion, backgroundFailure, attentionNeeded } = this.state!.notificationPreferences;
    if (!backgroundCompletion && !backgroundFailure && !attentionNeeded) return;
    // Threads that have disappeared from the state since they were left can no longer give a
    // reason to ask.
    this.candidates = this.candidates.filter((one) => this.recordOf(one));
    if (this.isAsking || !this.candidates.some((one) => this.recordOf(one)?.status === 'running')) return;
    // Set before the call, because further updates may arrive while the question is open and must
    // not ask a second time.
    this.isAsking = true;
    this.options.permission
      .ensurePermission()
      .catch((error: unknown) => console.error('corvelane: notifications could not be asked for:', error))
      .finally(() => {
        // Whatever the answer or failure, the list starts afresh, including threads left while the
        // question was open. Asking again takes another thread that is left and runs.
        this.candidates = [];
        this.isAsking = false;
      })
      .catch(() => undefined);
  }

  private async handleEvent(event: SessionEvent): Promise<void> {
    if (!this.shouldNotify(event)) return;
    const notice = this.noticeOf(event);
    if (notice) await this.showNotification(event.sessionRef, notice);
  }

  private shouldNotify({ type, sessionRef }: SessionEvent): boolean {
    const preferences = this.state?.notificationPreferences;
    // Any other type of event finds undefined here, as does a missing state, and the strict
    // comparison below turns both into no notification.
    const isOn = {
      runCompleted: preferences?.backgroundCompletion,
      runFailed: preferences?.backgroundFailure,
      hostUiRequest: preferences?.attentionNeeded,
    }[type as 'runCompleted' | 'runFailed' | 'hostUiRequest'];
    return isOn === true && !this.isViewed(sessionRef);
  }

  private noticeOf(event: SessionEvent): Notice | undefined {
    const { sessionRef } = event;
    const title = this.recordOf(sessionRef)?.title ?? 'Corvelane session';
    // A cancelled run is turned away before its key is stored. Completions without a run id share
    // one key for their thread, ending in "completed".
    if (event.type === 'runCompleted') {
      // Who stopped a run knows that it has ended.
      if (event.isCancelled || !this.isNewCompletion(`${sessionKey(sessionRef)}:${event.runId ?? 'completed'}`))
        return undefined;
      return { title: event.snapshot.title, body: 'Agent finished responding', chineseBody: 'Agent 已完成回复' };
    }
    if (event.type === 'runFailed')
      return { title, body: event.error.message, chineseBody: 'Agent 未能完成，打开对话查看原因' };
    // Requests of other kinds do not wait for an answer of these three forms and stay silent.
    if (event.type !== 'hostUiRequest' || !['confirm', 'input', 'select'].includes(event.request.kind))
      return undefined;
    return { title, body: 'title' in event.request ? String(event.request.title) : '' };
  }

  private isNewCompletion(key: string): boolean {
    if (this.completedRunKeys.has(key)) return false;
    this.completedRunKeys.add(key);
    // Takes the first element alone. With 501 keys that is the one added earliest, and removing it
    // brings the set back to 500.
    const [oldest] = this.completedRunKeys;
    if (oldest !== undefined && this.completedRunKeys.size > MAX_COMPLETED_RUN_KEYS)
      this.completedRunKeys.delete(oldest);
    return true;
  }

  private async showNotification(session: SessionRef, { title, body, chineseBody }: Notice): Promise<void> {
    // The earlier notification goes at once, before the log is awaited, so that outdated words do
    // not stay on the screen meanwhile.
    this.dismiss(session);
    await this.logNotification(session, title, body);
    // In test mode the log line has been written by now, but nothing reaches the desktop.
    if ((this.options.env ?? process.env)['CORVELANE_TEST_MODE']) return;
    // Another one may have been shown meanwhile.
    this.dismiss(session);
    const key = sessionKey(session);
    // The onClose below reads the constant that this call fills, so it may run only after show has
    // returned. Comparing the object keeps a late closing from removing its successor's entry.
    const notification = this.options.show({
      title,
      body: (this.state?.language === 'zh-CN' && chineseBody) || body,
      onClick: () => this.open(session),
      // The closing of an earlier one may be told when this one stands there already.
      onClose: () => this.shown.get(key) === notification && this.shown.delete(key),
    });
    this.shown.set(key, notification);
  }

  private async logNotification(sessionRef: SessionRef, title: string, body: string): Promise<void> {
    // An unset or blank path turns the log off.
    const path = (this.options.env ?? process.env)['CORVELANE_NOTIFICATION_LOG_PATH']?.trim();
    if (!path) return;
    await mkdir(dirname(path), { recursive: true });
    const { workspaceId, sessionId } = sessionRef;
    const line = { sessionRef: { workspaceId, sessionId }, title, body, timestamp: new Date().toISOString() };
    // One JSON object for each line, so that entries can be appended without reading the file.
    await appendFile(path, `${JSON.stringify(line)}\n`);
  }

  private open(session: SessionRef): void {
    // The notification is taken away only once the thread is open; after a failure its entry
    // remains until something else dismisses it.
    this.options.openSession(session).then(
      () => this.dismiss(session),
      (error: unknown) => console.error('corvelane: a thread could not be opened from its notification:', error),
    );
  }

  private dismiss(session: SessionRef): void {
    const key = sessionKey(session);
    const notification = this.shown.get(key);
    // Removed before it is closed: if close tells onClose immediately, that finds no entry of its
    // own left to remove.
    this.shown.delete(key);
    notification?.close();
  }
}
