/*
 * Shows the update dialog and the update settings, pushes update states to them as the main
 * process would, and checks the texts and buttons that follow. `found` is the base state, and
 * later states are copies of it with a few fields changed. Actions go through `updateAction`,
 * which the tests replace to record or refuse them.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { UpdateAction, UpdateState } from '../../common/services.ts';
import { sampleDesk } from '../testing/sample-cases.ts';
import { showPane } from '../testing/show.tsx';
import { AppUpdateDialog } from './app-update-dialog.tsx';
import { UpdateSettings } from '../settings/update-settings.tsx';

/**
 * The size is 150 × 1,048,576 bytes, which the dialog must show as "150.0 MiB". The notes contain
 * a tag so that the test can tell text from markup.
 */
const found: UpdateState = {
  status: 'available',
  currentVersion: '1.4.0',
  automatic: true,
  visible: true,
  installerMode: 'installer',
  release: {
    schemaVersion: 1,
    version: '1.5.0',
    platform: 'win32',
    arch: 'x64',
    channel: 'stable',
    file: 'corvelane-1.5.0-x64-setup.exe',
    bytes: 157_286_400,
    sha256: '',
    notes: 'Line one\n<b>Line two</b>',
    publishedAt: '',
  },
};
const buttons = () => [...document.querySelectorAll('.dialog-actions button')].map((button) => button.textContent);

test('the dialog offers what can be done now, and Escape puts it off', async () => {
  const { desktop, push } = showPane(<AppUpdateDialog />, { desk: sampleDesk('zh-CN') });
  const asked: UpdateAction[] = [];
  // Records each action and answers with the same state whatever was asked, so the dialog moves on
  // only through the states pushed below.
  desktop.updateAction = (action) => {
    asked.push(action);
    return found;
  };
  // Polled, so the state is pushed again until the result has one entry; the dialog may not be
  // listening yet at the first push.
  await expect.poll(() => push('onUpdateState', found).length).toBe(1);
  await expect.poll(buttons).toEqual(['稍后提醒', '跳过此版本', '下载更新']);
  await expect.element(page.getByText('150.0 MiB · 下载后校验完整性')).toBeVisible();
  // Finding the tag by its text proves that the notes are shown literally and not rendered as
  // HTML.
  await expect.element(page.getByText('<b>Line two</b>')).toBeVisible();
  await page.getByRole('button', { name: '下载更新' }).click();
  push('onUpdateState', { ...found, status: 'downloading', progress: 40 });
  await expect.poll(buttons).toEqual(['后台下载', '取消下载']);
  // An error leaves the download usable: the reason appears as an alert, and the button to open
  // the installer stays.
  push('onUpdateState', { ...found, status: 'downloaded', error: 'busy' });
  await expect.element(page.getByRole('alert')).toHaveTextContent('请先等待材料处理和 Agent 任务完成');
  expect(buttons()).toEqual(['稍后提醒', '打开安装包']);
  push('onUpdateState', { ...found, status: 'opening' });
  await expect.poll(buttons).toEqual(['稍后提醒']);
  await userEvent.keyboard('{Escape}');
  // While the installer is opening, Escape sends no action, so the download is still the only one
  // recorded.
  expect(asked).toEqual(['download']);
  push('onUpdateState', { ...found, status: 'downloaded' });
  // Waits for the two buttons of the downloaded state, because Escape pressed before that would
  // still meet the opening one.
  await expect.poll(buttons).toHaveLength(2);
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => asked).toEqual(['download', 'later']);
  push('onUpdateState', { ...found, visible: false });
  await expect.poll(buttons).toEqual([]);
});

test('the settings follow the click, and offer nothing to a copy that can’t be updated', async () => {
  const { desktop, push } = showPane(<UpdateSettings />);
  await expect
    .element(page.getByText('This copy does not update itself. Get new versions from where you got it.'))
    .toBeVisible();
  expect(page.getByRole('button').elements()).toHaveLength(0);
  push('onUpdateState', found);
  const automatic = page.getByRole('checkbox', { name: 'Automatically check for updates' });
  desktop.updateAction = () => Promise.reject(new Error('No.'));
  await automatic.click();
  await expect.element(automatic).not.toBeChecked();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Update service is unavailable.');
});
