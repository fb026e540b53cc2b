/*
 * Draws the two policy choices and the stage banners from `matter`, and sends changes to the
 * program. Both kinds of request go through `ask`, which tracks progress and errors by case id and
 * hands the answered case to `onMatter`. The choices have no local copy, so a select shows a new
 * value only once the parent passes the answered case back down.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { type ExecutionPolicy, executionPolicy, type Matter } from '../../common/case.ts';
import { getSelectedSession } from '../../common/state.ts';
import { useAppState, useRequests } from '../ui/app-state.tsx';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { useShownPast } from './shown-past.ts';

interface ExecutionPolicyControlsProps {
  matter: Matter;
  /** The case as it is after a change made here. */
  onMatter: (matter: Matter) => void;
  /** A stage was released, and the lawyer's next message goes on with it. */
  onReleased: () => void;
}

type Choices = Pick<ExecutionPolicy, 'mode' | 'commandPermission'>;

/** How the agent may work on this case. It holds for every thread of the project. */
export function ExecutionPolicyControls({ matter, onMatter, onReleased }: ExecutionPolicyControlsProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { legal } = useRequests();
  const { mode, commandPermission, pendingStage } = executionPolicy(matter);
  // Carries its case id, so the notice isn't drawn under another case.
  const [released, setReleased] = useState<{ caseId: string; title: string }>();
  const isWorking = useAppState((state) => getSelectedSession(state)?.status === 'running');
  // Set while rendering, so React renders again before the outdated notice is painted. The check
  // on `released` ends the repetition.
  if (released && isWorking) setReleased(undefined);
  const past = useShownPast(matter.id);
  // A ref, because a request that is still waiting sees only the `matter` of the render that
  // started it.
  const shownCase = useRef('');
  const [status, setStatus] = useState({ caseId: matter.id, busy: false, error: '' });
  // A status left by another case counts as idle here: its request doesn't disable these controls,
  // nor does its error appear.
  const { busy, error } = status.caseId === matter.id ? status : { busy: false, error: '' };

  // Emptied on cleanup, so an answer that arrives after unmounting matches no case and is dropped.
  useLayoutEffect(() => {
    shownCase.current = matter.id;
    return () => {
      shownCase.current = '';
    };
  }, [matter.id]);

  // The caller has already started `request`; this only waits for it. `finish` runs after a
  // success alone, once the new case has been handed over.
  const ask = async (request: Promise<Matter>, failure: string, finish = () => undefined as void) => {
    const caseId = matter.id;
    // Another case may be shown when the answer comes.
    const whileShown = (act: () => void) => {
      // Compares ids only: whoever leaves for another case and returns before the answer still
      // gets it.
      if (shownCase.current === caseId) act();
    };
    // Also clears the error of the previous attempt.
    setStatus({ caseId, busy: true, error: '' });
    try {
      const answered = await request;
      whileShown(() => onMatter(answered));
      whileShown(() => setStatus({ caseId, busy: false, error: '' }));
      whileShown(finish);
    } catch (reason) {
      // `failure` stands in when something other than an `Error` was thrown, or an `Error` with an
      // empty message.
      const message = (reason instanceof Error && reason.message) || failure;
      whileShown(() => setStatus({ caseId, busy: false, error: message }));
    }
  };
  // Sends both choices each time, the untouched one as `matter` has it. With `yolo` and `any` in
  // force, picking `read-only` sends `yolo` and `read-only`.
  const change = (changed: Partial<Choices>) =>
    ask(
      legal.setExecutionPolicy(matter.id, { mode, commandPermission, ...changed }),
      l('执行策略保存失败', 'The choice could not be saved.'),
    );

  // The id names the stage that was on screen when the button was pressed. Its title is kept
  // because the answered case may no longer have it as pending.
  const release = ({ id, title }: NonNullable<ExecutionPolicy['pendingStage']>) =>
    ask(legal.approveExecutionStage(matter.id, id), l('阶段放行失败', 'The stage could not be released.'), () => {
      setReleased({ caseId: matter.id, title });
      onReleased();
    });

  return (
    <>
      <span className="execution-policy" title={`${l('项目共享设置：', 'Shared project settings: ')}${matter.name}`}>
        <select
          className="field is-quiet"
          aria-label={l('案件执行方式', 'How the agent works on this case')}
          title={l(
            '执行方式：YOLO 连续执行；协作模式逐阶段确认。',
            'Execution: YOLO runs continuously; collaborative mode confirms each stage.',
          )}
          value={mode}
          disabled={busy}
          onChange={(event) => change({ mode: event.target.value as Choices['mode'] })}
        >
          <option value="yolo">YOLO</option>
          <option value="collaborative">{l('协作', 'Collaborative')}</option>
        </select>
        <select
          className="field is-quiet"
          aria-label={l('案件命令权限', 'What the agent may do in this case')}
          title={l(
            '项目命令权限：任意命令使用当前操作系统用户权限；只读限制写入。',
            'Project command permissions: any command runs with your operating-system permissions; read only restricts writes.',
          )}
          value={commandPermission}
          disabled={busy}
          onChange={(event) => change({ commandPermission: event.target.value as Choices['commandPermission'] })}
        >
          <option value="any">{l('任意命令', 'Any command')}</option>
          <option value="read-only">{l('只读', 'Read only')}</option>
        </select>
      </span>
      {past && (
        <span className="banner" role="status">
          {l(
            '案件图正显示过去的状态，Agent 此时只能读取。',
            'The case graph shows the past, so the agent can only read now.',
          )}{' '}
          <button type="button" className="button is-small" onClick={past.leave}>
            {l('回到当前版本', 'Back to the present')}
          </button>
        </span>
      )}
      {pendingStage && (
        <span className="banner" role="status">
          {l('待确认阶段：', 'Stage confirmation required: ')}
          {pendingStage.title}{' '}
          <button type="button" className="button is-small" disabled={busy} onClick={() => release(pendingStage)}>
            {l('放行阶段', 'Approve stage')}
          </button>
          <small>
            {l(
              '放行后在对话中继续；文书仍须另行复核。',
              'Continue in the conversation after approval. Document review remains separate.',
            )}
          </small>
        </span>
      )}
      {!pendingStage && released?.caseId === matter.id && (
        <span className="banner" role="status">
          {l('已放行：', 'Approved: ')}
          {released.title}
          <small>{l('发送下一条消息，助手就接着办。', 'Send your next message, and the agent goes on.')}</small>
        </span>
      )}
      {error && (
        <span className="error-text" role="alert">
          {t(error)}
        </span>
      )}
    </>
  );
}
