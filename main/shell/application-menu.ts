/*
 * Describes the application menu as data for a platform and a language, and puts its keys into
 * force. The template only arranges labels and the actions it is given; installing supplies those
 * actions, files each under a name in keyActions, and hands the shell key rules with the same
 * names. That shared name is what leads from a pressed key to its action, so both must be
 * registered together.
 */
import { commandShortcuts, desktopCommands } from '../../common/shortcuts.ts';
import type { AppLanguage } from '../../common/state.ts';
import type { KeyRule, ShellWindow } from '@corvelane/desktop-shell';
import type { Desktop } from './desktop.ts';
import { getForegroundAppWindow, viewForWebContents } from './window-views.ts';
import { createAppWindow } from './windows.ts';
import { pickWorkspaceViaDialog } from './workspace-picker.ts';

/** What an item does, for the window in which its key was pressed or for the one the user works in. */
type MenuAction = (window?: ShellWindow) => void;

/** Menus and items that every system knows by itself. */
type StandardItem =
  | 'about'
  | 'services'
  | 'hide'
  | 'hide-others'
  | 'show-all'
  | 'quit'
  | 'close-window'
  | 'edit-menu'
  | 'view-menu'
  | 'window-menu';

/**
 * The three kinds have no common tag: code tells them apart by which property is present, so a new
 * kind needs one of its own.
 */
export type MenuItem =
  | { separator: true }
  | { standard: StandardItem; label?: string }
  | { id?: string; label: string; accelerator?: string; run: MenuAction };

export type Menu = { label: string; items: readonly MenuItem[] } | { label: string; standard: StandardItem };

interface ApplicationMenuOptions {
  platform: NodeJS.Platform;
  language: AppLanguage;
  appName: string;
  newWindow: MenuAction;
  openFolder: MenuAction;
  settings: MenuAction;
  checkUpdates: MenuAction;
}

export function applicationMenuTemplate(options: ApplicationMenuOptions): readonly Menu[] {
  // Any language other than zh-CN gets the English text.
  const text = (english: string, chinese: string) => (options.language === 'zh-CN' ? chinese : english);
  const separator: MenuItem = { separator: true };
  const isMac = options.platform === 'darwin';
  const checkUpdates: MenuItem = {
    id: 'app.check-for-updates',
    label: text('Check for Updates…', '检查更新…'),
    run: options.checkUpdates,
  };
  const application: Menu = {
    label: options.appName,
    items: [
      { standard: 'about' },
      separator,
      checkUpdates,
      separator,
      { standard: 'services' },
      separator,
      { standard: 'hide' },
      { standard: 'hide-others' },
      { standard: 'show-all' },
      separator,
      { standard: 'quit' },
    ],
  };
  const file: Menu = {
    label: text('File', '文件'),
    items: [
      {
        id: 'file.new-window',
        label: text('New Window', '新建窗口'),
        accelerator: 'CommandOrControl+N',
        run: options.newWindow,
      },
      {
        id: 'file.open-folder',
        label: text('Open Folder…', '打开文件夹…'),
        accelerator: 'CommandOrControl+O',
        run: options.openFolder,
      },
      separator,
      { label: text('Settings…', '设置…'), accelerator: 'CommandOrControl+,', run: options.settings },
      separator,
      { standard: 'close-window', label: text('Close Window', '关闭窗口') },
      ...(isMac ? [] : [separator, { standard: 'quit', label: text('Exit', '退出') } as const]),
    ],
  };
  // On macOS, quitting belongs to the application menu; elsewhere that menu is left out and File
  // ends with Exit instead.
  return [
    ...(isMac ? [application] : []),
    file,
    { label: text('Edit', '编辑'), standard: 'edit-menu' },
    { label: text('View', '视图'), standard: 'view-menu' },
    { label: text('Window', '窗口'), standard: 'window-menu' },
  ];
}

/**
 * The windows have no menu bar of their own, so the menu lives by its keys; what it offers is also in the page. The
 * keys come before the page sees them, and before those that become commands of the page.
 */
export function installApplicationMenu(desktop: Desktop): void {
  const menu = applicationMenuTemplate({
    platform: process.platform,
    language: desktop.store.state.language,
    appName: 'Corvelane',
    // The default applies when an action is called without a window. If none is in the foreground
    // either, the new window is opened without a view to start from.
    newWindow(window = getForegroundAppWindow(desktop)) {
      createAppWindow(desktop, window && viewForWebContents(desktop, window.page.id)).catch(report);
    },
    openFolder(window = desktop.mainWindow) {
      pickWorkspaceViaDialog(desktop, window).catch(report);
    },
    settings(window = getForegroundAppWindow(desktop)) {
      if (window) desktop.pages.send(window, 'onCommand', desktopCommands.openSettings);
    },
    checkUpdates() {
      desktop.services.updates?.check(true).catch(report);
    },
  });

  // Emptied first, so that installing again leaves no action behind from the previous time.
  desktop.keyActions.clear();
  const rules: KeyRule[] = [];
  for (const item of menu.flatMap((entry) => ('items' in entry ? entry.items : []))) {
    // Separators, standard items and items without a key are passed over; they get neither an
    // action nor a rule.
    if (!('accelerator' in item) || !item.accelerator) continue;
    desktop.keyActions.set(item.accelerator, item.run);
    // The key is what follows the last plus sign, in lower case: "CommandOrControl+N" gives "n"
    // and "CommandOrControl+," gives ",". Other modifiers aren't passed on, and Shift is fixed as
    // not pressed, so an accelerator with Shift would need more than this.
    rules.push({ name: item.accelerator, key: item.accelerator.split('+').at(-1)!.toLowerCase(), shift: false });
  }
  for (const { command, key, code, shift } of commandShortcuts) {
    // Without a window there is no page to receive the command, and the key does nothing.
    desktop.keyActions.set(command, (window) => window && desktop.pages.send(window, 'onCommand', command));
    rules.push({ name: command, key, code, shift });
  }
  desktop.shell.setKeyRules(rules);
}

/**
 * Menu actions return nothing to wait for, so a failure of the work they start is caught there and
 * ends here in the log.
 */
function report(error: unknown): void {
  console.error('corvelane: a menu action failed:', error);
}
