import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from './devtools.ts';
import type { Events } from './events.ts';
import { placeBeside, type Screen } from './place-beside.ts';
import type { WindowEvents, WindowOptions, WindowPlace } from './types.ts';

type State = Protocol.Browser.WindowState;

interface Parts {
  targetId: string;
  options: WindowOptions;
  browser: DevToolsSession;
  session: DevToolsSession;
  /** Told when the window is hidden or shown. */
  events: Events<WindowEvents>;
  isEnded: () => boolean;
}

/** Where a window stands, and whether it is minimised or fills the screen. */
export class WindowBounds {
  state: State = 'normal';
  private readonly parts: Parts;
  private id: Promise<Protocol.Browser.WindowID> | undefined;
  /** While the window fills the screen, where it will stand afterwards. */
  private place: WindowPlace | undefined;

  constructor(parts: Parts) {
    this.parts = parts;
  }

  /** Looks how the window stands now, tells what became of it, and keeps it from getting too small. */
  async update(): Promise<void> {
    const { session, events, options, isEnded } = this.parts;
    const windowId = await this.windowId();
    const current = (await session.send('Browser.getWindowBounds', { windowId })).bounds;
    const before = this.state;
    this.state = current.windowState ?? 'normal';
    this.note(current);
    if (isEnded()) return;
    if (this.state === 'minimized' && before !== 'minimized') {
      events.emit('minimize');
      events.emit('hide');
    } else if (this.state !== 'minimized' && before === 'minimized') {
      events.emit('restore');
      events.emit('show');
    }
    const width = Math.max(current.width ?? 0, options.minWidth);
    const height = Math.max(current.height ?? 0, options.minHeight);
    if (this.state === 'normal' && (width !== current.width || height !== current.height)) {
      await session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
    }
  }

  async setState(next: State): Promise<void> {
    const { browser } = this.parts;
    const windowId = await this.windowId();
    // The browser goes from one special state to another only by way of the normal one.
    if (this.state !== 'normal' && next !== 'normal')
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: next } });
    await this.update();
  }

  /** The screen on which the window once stood may be gone: it comes to where it can be seen and held. */
  async settle(): Promise<void> {
    const { session, options } = this.parts;
    const { x, y, isMaximized } = options;
    if (x === undefined || y === undefined) return;
    this.place = { x, y, width: options.width, height: options.height, isMaximized: false };
    const { x: left, y: top, width, height } = await this.screen();
    const isSeen = x + 100 < left + width && x + options.width - 100 > left && y >= top && y + 100 < top + height;
    const windowId = await this.windowId();
    if (!isSeen) await session.send('Browser.setWindowBounds', { windowId, bounds: { left, top } });
    if (isMaximized) await this.setState('maximized');
  }

  async read(): Promise<WindowPlace> {
    const windowId = await this.windowId();
    const read = this.note((await this.parts.session.send('Browser.getWindowBounds', { windowId })).bounds);
    if (!read) throw new Error('The place of the window is not known.');
    return read;
  }

  async beside(): Promise<WindowPlace> {
    return placeBeside(await this.read(), await this.screen(), this.parts.options);
  }

  /** What windows can use of the screen on which this one stands. */
  private async screen(): Promise<Screen> {
    const expression =
      '({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })';
    const { result } = await this.parts.session.send('Runtime.evaluate', { expression, returnByValue: true });
    return result.value as Screen;
  }

  private note({ left = 0, top = 0, width = 0, height = 0, windowState = 'normal' }: Protocol.Browser.Bounds) {
    if (windowState === 'normal') this.place = { x: left, y: top, width, height, isMaximized: false };
    else if (this.place) this.place = { ...this.place, isMaximized: windowState === 'maximized' };
    return this.place;
  }

  private windowId(): Promise<Protocol.Browser.WindowID> {
    const { session, targetId } = this.parts;
    this.id ??= session.send('Browser.getWindowForTarget', { targetId }).then(({ windowId }) => windowId);
    return this.id;
  }
}
