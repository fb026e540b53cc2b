/*
 * Shows the software update dialog while the state from useUpdates says that it is visible, and
 * draws its text and buttons from that state alone. Buttons and Escape do no work here: they pass
 * an action to act, and the dialog changes when useUpdates supplies a new state. Each label is
 * given in Chinese and English, in that order, and l receives both.
 */
import type { ReactNode } from 'react';
import type { UpdateAction, UpdateState } from '../../common/services.ts';
import { Dialog } from '../ui/dialog.tsx';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { errors } from '../ui/update-errors.ts';
import { useUpdates } from '../ui/use-updates.ts';

/** What there is to decide about a new version. It opens and closes in all windows together. */
export function AppUpdateDialog() {
  const { state, act, failed } = useUpdates();
  // The state can be absent, which counts as hidden. UpdateDialog is therefore mounted only with a
  // real state and need not check for one.
  return state?.visible ? <UpdateDialog state={state} act={act} failed={failed} /> : null;
}

interface UpdateDialogProps {
  state: UpdateState;
  /**
   * Returns nothing to wait for; a failed action shows up through the failed property instead.
   */
  act: (action: UpdateAction) => void;
  failed: boolean;
}

function UpdateDialog({ state, act, failed }: UpdateDialogProps) {
  const { language } = useI18n();
  const { l } = useLabels();
  // The default covers a state without progress, so the bar and the percentage start from 0 and
  // not from undefined.
  const { status, release, error, currentVersion, installerMode, progress = 0 } = state;
  // Holds the release itself or a falsy value, and needs both parts: the status available without
  // a release offers no download, only the button to check again.
  const canDownload = release && status === 'available';
  // A named error wins over the general message for a failed action. With neither, this is false
  // and no alert is drawn.
  const problem = error
    ? errors[error][language]
    : failed && l('更新操作失败，请重试。', 'Update action failed. Please retry.');

  // The button for later is written out below because it alone has the quiet style and can be
  // disabled.
  const button = (action: UpdateAction, label: string, isPrimary = false) => (
    <button type="button" className={isPrimary ? 'button is-primary' : 'button'} onClick={() => act(action)}>
      {label}
    </button>
  );
  // The status role lets screen readers announce the line without interrupting, while problems
  // below use the more urgent alert role.
  const line = (text: ReactNode) => <p role="status">{text}</p>;

  // The first button sends later in every status, though while downloading it reads as going on in
  // the background; stopping the download is the separate cancel action. The install action is the
  // same for all installer modes, and only its label differs for portable. Sizes are divided by
  // 1024 twice, so 52,428,800 bytes read as 50.0 MiB. Release notes are rendered as a text child,
  // so markup in them would appear as characters.
  return (
    <Dialog
      className="update"
      title={l('软件更新', 'Software update')}
      description={`${l('当前版本', 'Current version')} ${currentVersion}`}
      isBusy={status === 'opening'}
      isUnasked
      onEscape={() => act('later')}
      actions={
        <>
          <button
            type="button"
            className="button is-quiet"
            disabled={status === 'opening'}
            onClick={() => act('later')}
          >
            {status === 'downloading' ? l('后台下载', 'Download in background') : l('稍后提醒', 'Remind me later')}
          </button>
          {canDownload && button('skip', l('跳过此版本', 'Skip this version'))}
          {canDownload && button('download', l('下载更新', 'Download update'), true)}
          {status === 'downloading' && button('cancel', l('取消下载', 'Cancel download'))}
          {status === 'downloaded' &&
            button(
              'install',
              installerMode === 'portable' ? l('查看安装包', 'Show installer') : l('打开安装包', 'Open installer'),
              true,
            )}
          {!release && status !== 'checking' && button('check', l('重新检查', 'Check again'))}
        </>
      }
    >
      <div className="update-body">
        {status === 'checking' && line(l('正在检查更新…', 'Checking for updates…'))}
        {status === 'up-to-date' && line(l('当前没有可用的新版本。', 'No newer version is available.'))}
        {release && (
          <>
            <h3>
              {l('新版本', 'New version')} {release.version}
            </h3>
            <p className="update-size">
              {(release.bytes / 1024 ** 2).toFixed(1)} MiB · {l('下载后校验完整性', 'Verified after download')}
            </p>
            {release.notes && (
              <div className="update-notes" role="region" aria-label={l('更新说明', 'Release notes')}>
                {release.notes}
              </div>
            )}
          </>
        )}
        {status === 'downloading' && (
          <>
            <div
              className="progress"
              role="progressbar"
              aria-label={l('下载进度', 'Download progress')}
              aria-valuemin={0}
              aria-valuemax={100}
              aria-valuenow={progress}
            >
              <span style={{ width: `${progress}%` }} />
            </div>
            <p>
              {l('正在下载', 'Downloading')} {progress}%
            </p>
          </>
        )}
        {status === 'downloaded' && (
          <>
            {line(l('下载完成，校验通过。', 'Download complete and verified.'))}
            <p>{l(...(installerHints[installerMode] ?? installerHints.installer))}</p>
          </>
        )}
        {status === 'opening' && line(l('正在保存草稿并打开安装包…', 'Saving drafts and opening installer…'))}
        {problem && (
          <p className="banner tone-error" role="alert">
            {problem}
          </p>
        )}
      </div>
    </Dialog>
  );
}

/**
 * Only the installer entry is required, because it is the fallback for a mode without its own
 * hint; such a mode still compiles. The pairs are tuples, Chinese first, since they are spread
 * into the two arguments of l. Standing below the component is fine, as the constant is read only
 * when the dialog renders.
 */
const installerHints: { installer: [string, string] } & Partial<
  Record<UpdateState['installerMode'], [string, string]>
> = {
  'disk-image': [
    '打开 DMG 后，将 Corvelane 拖入应用程序或你选择的位置完成更新。',
    'Open the DMG and drag Corvelane into Applications or your chosen location.',
  ],
  portable: [
    '便携版请手动运行下载的安装包，并选择安装位置。',
    'For portable use, run the downloaded setup manually and choose a location.',
  ],
  installer: [
    '安装向导支持选择安装目录。保存草稿后打开安装程序，由你确认关闭应用及完成安装。',
    'Choose a directory in the setup wizard. Drafts are saved before opening it; you decide when to close the app and install.',
  ],
};
