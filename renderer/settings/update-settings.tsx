/*
 * Draws the update section from the state that `useUpdates` supplies and sends the user's choices
 * back through `act`. An unsupported installer gets a single row without controls. Otherwise the
 * check button is there even before the state has arrived, while the automatic checkbox waits for
 * it.
 */
import { useId } from 'react';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';
import { useLabels } from '../ui/i18n.tsx';
import { useUpdates } from '../ui/use-updates.ts';

/** Updates in the general settings. */
export function UpdateSettings() {
  const { l } = useLabels();
  // The checkbox is bound to `state.automatic`, so a click only asks for the change and the tick
  // follows the state.
  const { state, act, failed } = useUpdates();
  const id = useId();
  // Until the state arrives no version is known, and the application's name stands in as the row's
  // title.
  const version = state ? `${l('当前版本', 'Current version')} ${state.currentVersion}` : 'Corvelane';
  const title = l('软件更新', 'Software updates');
  // Must stay below the hooks: the state can arrive after the first render, and returning earlier
  // would change how many hooks run. A missing state goes on to the full section.
  if (state?.installerMode === 'unsupported')
    return (
      <SettingsGroup title={title}>
        <SettingsRow
          title={version}
          description={l(
            '此版本不会自行更新，请从获取它的地方更新。',
            'This copy does not update itself. Get new versions from where you got it.',
          )}
        />
      </SettingsGroup>
    );

  const automatic = l('自动检查更新', 'Automatically check for updates');
  return (
    <SettingsGroup title={title}>
      <SettingsRow
        title={version}
        description={l(
          '定期检查新版本，由你决定下载和安装。',
          'Check periodically; you decide when to download and install.',
        )}
      >
        <button type="button" className="button" onClick={() => act('check')}>
          {l('检查更新', 'Check for updates')}
        </button>
      </SettingsRow>
      {state && (
        <SettingsRow
          title={automatic}
          description={l('启动后检查，之后每 4 小时检查一次。', 'Check after launch and every 4 hours.')}
          controlId={id}
        >
          <input
            id={id}
            type="checkbox"
            aria-label={automatic}
            checked={state.automatic}
            onChange={(event) => act(event.target.checked ? 'enable' : 'disable')}
          />
        </SettingsRow>
      )}
      {state?.status === 'downloading' && (
        <p className="settings-row" role="status">
          {l('正在下载更新', 'Downloading update')} {state.progress ?? 0}%
        </p>
      )}
      {state?.status === 'downloaded' && (
        <p className="settings-row" role="status">
          {l('更新已下载，可检查更新后打开安装包。', 'Update downloaded. Check for updates to open the installer.')}
        </p>
      )}
      {failed && (
        <p className="settings-row error-text" role="alert">
          {l('更新服务暂不可用。', 'Update service is unavailable.')}
        </p>
      )}
    </SettingsGroup>
  );
}
