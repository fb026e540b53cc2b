/*
 * Shows how far the case graph is switched on and offers the next step: enabling it, restarting to
 * finish, or checking again. The hook supplies the status, the running operation, the last error
 * and both handlers; nothing is stored here. Labels and button states are derived anew on each
 * render, so they follow the hook. A caller that passes a placeholder sees it until there is
 * something to act on or report.
 */
import type { ReactNode } from 'react';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { SettingsRow } from './settings-group.tsx';
import { useGraphActivation } from './use-graph-activation.ts';

interface GraphActivationProps {
  /** Stands under a heading of its own. */
  compact?: boolean;
  /** Shown as long as there is nothing to switch on: in place of a graph that is still being read. */
  waiting?: ReactNode;
}

/** Where the case graph of the account is switched on. */
export function GraphActivation({ compact = false, waiting }: GraphActivationProps) {
  const { l } = useLabels();
  const { t } = useI18n();
  const { status, isEnabled, error, busy, enable, refresh } = useGraphActivation();
  // Null counts as a given placeholder and renders nothing; only undefined turns this exit off. An
  // error gets past it even without a status, otherwise the alert and the button for checking
  // again would stay hidden behind the placeholder.
  if (waiting !== undefined && !error && (!status || isEnabled)) return waiting;
  const needsRestart = status?.needsRestart === true;
  // The order matters: a missing status is tested first, and being enabled wins over a pending
  // restart.
  const state = !status
    ? l('正在检查启用状态…', 'Checking case graph status…')
    : isEnabled
      ? l('已启用', 'Enabled')
      : needsRestart
        ? l('已准备好，重启后生效', 'Ready to restart')
        : l('尚未启用', 'Not enabled');
  // A running operation takes precedence over the resting labels, so a click is answered at once
  // by the text on the button.
  const action =
    busy === 'enabling'
      ? l('正在准备启用…', 'Preparing case graph…')
      : busy === 'restarting'
        ? l('正在保存草稿并重启…', 'Saving drafts and restarting…')
        : needsRestart
          ? l('重启以完成启用', 'Restart to finish enabling')
          : l('启用并重启', 'Enable and restart');
  // A prepared graph may be restarted even when canEnable is false, but a blocked reason overrules
  // both. With canEnable false, needsRestart true, no blocked reason and nothing running, the
  // button works; add a blocked reason and it is disabled.
  const canEnable = status !== undefined && (status.canEnable || needsRestart) && !status.blockedReason && !busy;
  return (
    <section className="graph-activation" aria-label={l('办理图启用状态', 'Case graph setup')}>
      {!compact && <h2>{l('办理图', 'Case graph')}</h2>}
      <SettingsRow title={state}>
        {!isEnabled && (
          <button type="button" className="button is-primary" disabled={!canEnable} onClick={enable}>
            {action}
          </button>
        )}
        <button type="button" className="button" disabled={busy !== undefined} onClick={refresh}>
          {l('重新检查', 'Check again')}
        </button>
      </SettingsRow>
      <div className="settings-row">
        <div className="settings-row-text">
          {isEnabled ? (
            <small>
              {l(
                '可从工作台的「办理图」查看和组织当前案件。案件数据继续使用已启用的图数据库。',
                'Open Case graph in the workbench to view and organize a case. Existing graph data continues to use the enabled database.',
              )}
            </small>
          ) : (
            <>
              <small>
                {l(
                  '将办理阶段、任务、成果和证据组织到同一张图中。',
                  'Organize case stages, tasks, results and evidence in one graph.',
                )}
              </small>
              <small>
                {l(
                  '启用前会完整备份当前账号的已有案件数据。项目原文件、会话历史和未发送的草稿会保留；启用需要重启应用。',
                  'Existing case data in the current account is backed up before activation. Original project files, conversation history and unsent drafts are preserved. Enabling requires an app restart.',
                )}
              </small>
            </>
          )}
        </div>
        {status?.blockedReason && <p className="banner">{t(status.blockedReason)}</p>}
        {error && (
          <p className="banner tone-error" role="alert">
            {t(error)}
          </p>
        )}
      </div>
      {status?.backupPath && (
        <details className="disclosure">
          <summary>{l('查看保留的备份位置', 'Retained backup location')}</summary>
          <code>{status.backupPath}</code>
        </details>
      )}
    </section>
  );
}
