/*
 * Lays out the ways to a first model: a provider's key, an own endpoint, or a server on this
 * computer. Everything shown is derived from the providers on each render, and only the choice in
 * the select is kept here. The work itself is left to the parent's callbacks; when the providers
 * come back changed, the rows follow, and the way back appears as soon as one of them has access.
 */
import { useState } from 'react';
import type { RuntimeProvider } from '../../common/runtime.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';

interface ConnectModelGroupProps {
  providers: readonly RuntimeProvider[];
  onEnterKey: (providerId: string) => void;
  onAddEndpoint: () => void;
  /** Asks the model servers of this computer again. */
  onLookAgain: () => void;
  /** Back to where a model was missed. */
  onDone: () => void;
}

/** The three ways to a first model, and the way back once there is one. */
export function ConnectModelGroup({ providers, onDone, ...on }: ConnectModelGroupProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  // May name a provider that has left the list since, so the code below uses providerId instead.
  const [chosen, setChosen] = useState('');
  // A provider stays in the select only while it has no credential. Once its authSource is
  // something else, it drops out.
  const withKey = providers.filter(
    ({ authSource, apiKeySetupSupported }) => authSource === 'none' && apiKeySetupSupported,
  );
  // With a and b on offer and b chosen, this is b. When b drops out, it falls back to a, the first
  // one left. An empty list gives an empty id, which disables the button for entering a key.
  const providerId = withKey.some(({ id }) => id === chosen) ? chosen : (withKey[0]?.id ?? '');
  // A provider that needs no key but has access counts as running. One name reads "is running",
  // while two are joined with "and" and read "are running".
  const running = providers
    .filter(({ authType, hasAuth }) => authType === 'none' && hasAuth)
    .map(({ name }) => t(name));
  // Access by any of the ways is enough. It also takes the primary look from the key button, so
  // that the button back to the conversation stands out.
  const isReady = providers.some(({ hasAuth }) => hasAuth);

  return (
    <SettingsGroup
      title={t('Connect a model')}
      description={l('三种方式，任选其一。', 'There are three ways. One is enough.')}
    >
      <SettingsRow
        title={l('服务商的密钥', 'A provider’s key')}
        description={l('选择服务商，粘贴密钥。', 'Choose the provider and paste the key.')}
      >
        <select
          className="field"
          aria-label={l('服务商', 'Provider')}
          value={providerId}
          onChange={(event) => setChosen(event.target.value)}
        >
          {withKey.map(({ id, name }) => (
            <option key={id} value={id}>
              {t(name)}
            </option>
          ))}
        </select>
        <button
          type="button"
          className={isReady ? 'button' : 'button is-primary'}
          disabled={!providerId}
          onClick={() => on.onEnterKey(providerId)}
        >
          {l('填写密钥', 'Enter key')}
        </button>
      </SettingsRow>
      <SettingsRow
        title={l('自己的接口', 'Your own endpoint')}
        description={l(
          '任何兼容 OpenAI 对话格式的地址，模型会自动找到。',
          'Any address that uses the OpenAI chat format. Its models are found automatically.',
        )}
      >
        <button type="button" className="button" onClick={on.onAddEndpoint}>
          {l('填写地址', 'Enter address')}
        </button>
      </SettingsRow>
      <SettingsRow
        title={l('本机上的模型', 'A model on this computer')}
        description={
          running.length > 0
            ? l(
                `${running.join('、')}正在运行。`,
                `${running.join(' and ')} ${running.length > 1 ? 'are' : 'is'} running.`,
              )
            : l(
                'Ollama 和 LM Studio 运行时会自动出现，材料不会离开本机。',
                'Ollama and LM Studio appear here while they are running. Nothing leaves this computer then.',
              )
        }
      >
        <button type="button" className="button" onClick={on.onLookAgain}>
          {l('重新查找', 'Look again')}
        </button>
      </SettingsRow>
      {isReady && (
        <SettingsRow
          title={l('可以开始了', 'Ready')}
          description={l(
            '模型显示在输入框下方；有多个时，在那里选择。',
            'The model stands below the message box. If there are several, choose one there.',
          )}
        >
          <button type="button" className="button is-primary" onClick={onDone}>
            {l('回到对话', 'Back to the conversation')}
          </button>
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}
