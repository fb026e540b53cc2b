/*
 * Checks the menu template as plain data, without a window: the Chinese labels and order on
 * Windows, and on macOS the application menu that comes first.
 */
import { expect, test } from 'vitest';
import { applicationMenuTemplate, type Menu } from './application-menu.ts';

const act = () => undefined;
const actions = { appName: 'Corvelane', newWindow: act, openFolder: act, settings: act, checkUpdates: act };
/**
 * Flattens a menu to its labels, with a dash for a separator. A standard menu has no items of its
 * own and gives an empty list.
 */
const labels = (menu: Menu | undefined) =>
  menu && 'items' in menu ? menu.items.map((item) => ('separator' in item ? '-' : (item.label ?? ''))) : [];

test('the menu speaks the user’s language and keeps each system’s order', () => {
  const chinese = applicationMenuTemplate({ ...actions, platform: 'win32', language: 'zh-CN' });
  expect(chinese.map((menu) => menu.label)).toEqual(['文件', '编辑', '视图', '窗口']);
  expect(labels(chinese[0])).toEqual(['新建窗口', '打开文件夹…', '-', '设置…', '-', '关闭窗口', '-', '退出']);

  const mac = applicationMenuTemplate({ ...actions, platform: 'darwin', language: 'en' });
  expect(mac.map((menu) => menu.label)).toEqual(['Corvelane', 'File', 'Edit', 'View', 'Window']);
  expect(labels(mac[0])).toContain('Check for Updates…');
  expect(labels(mac[1]).at(-1)).toBe('Close Window');
});
