/*
 * Builds the general page of the settings: account and updates, preferences, the case graph and a
 * table of keyboard shortcuts. Language, model scope and terminal shell are read from the app
 * state, and a change is sent through onSetPreferences; the page keeps no copy. The skill commands
 * row is different, since its value depends on the edited layer and it shows the requested value
 * while its request runs. The rows about connected providers and the default model are left out
 * when managedModels is set.
 */
import { useId, useState } from 'react';
import type { RuntimeSnapshot } from '../../common/runtime.ts';
import { UpdateSettings } from './update-settings.tsx';
import { useAppState, useRequests } from '../ui/app-state.tsx';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { GraphActivation } from './graph-activation.tsx';
import { ManagedAccountSettings } from './managed-account-settings.tsx';
import type { SettingHandlers } from './setting-handlers.ts';
import { SettingsGroup, SettingsInfoRow, SettingsRow } from './settings-group.tsx';
import { TerminalShellRow } from './terminal-shell-row.tsx';

export interface SkillCommandsProps {
  /** The value of the edited layer. */
  skillCommandsValue: boolean | undefined;
  skillCommandsDescription?: string | undefined;
  skillCommandsDisabled: boolean;
  onToggleSkillCommands: (enabled: boolean) => Promise<string | undefined>;
  /** Absent when the layer has no value of its own. */
  onResetSkillCommands?: (() => Promise<string | undefined>) | undefined;
}

interface SettingsGeneralSectionProps extends SkillCommandsProps, Pick<SettingHandlers, 'onSetPreferences'> {
  runtime: RuntimeSnapshot | undefined;
}

export function SettingsGeneralSection(props: SettingsGeneralSectionProps) {
  const { runtime, onSetPreferences } = props;
  const language = useAppState((state) => state.language);
  const modelSettingsScopeMode = useAppState((state) => state.modelSettingsScopeMode);
  const shell = useAppState((state) => state.integratedTerminalShell);
  const { t } = useI18n();
  // l takes the Chinese and the English wording on the spot, where t is given the English text
  // alone.
  const { l } = useLabels();
  const { platform, managedModels } = useRequests().app;
  // Goes into the shortcut labels and binds no key: the row for a new window reads Cmd+N on macOS
  // and Ctrl+N elsewhere.
  const modifier = platform === 'darwin' ? 'Cmd' : 'Ctrl';
  // Without a runtime the whole chain gives undefined and the count is 0, shown as None; the
  // skills row shows 0 in that case.
  const connected = runtime?.providers.filter(({ hasAuth }) => hasAuth).length ?? 0;
  return (
    <>
      <ManagedAccountSettings />
      <UpdateSettings />
      <SettingsGroup title={t('General')}>
        <SettingsRow title={t('Language')} description={t('Choose the language used throughout Corvelane.')}>
          <Choice
            label={t('Language')}
            options={[
              ['en', t('English')],
              ['zh-CN', t('Simplified Chinese')],
            ]}
            chosen={language}
            onChoose={(chosen) => onSetPreferences({ language: chosen })}
          />
        </SettingsRow>
        {!managedModels && (
          <SettingsInfoRow label={t('Connected providers')} value={connected > 0 ? String(connected) : t('None')} />
        )}
        <SettingsInfoRow label={t('Skills found')} value={String(runtime?.skills.length ?? 0)} />
        {!managedModels && (
          <SettingsRow
            title={t('Where the default model applies')}
            description={t('One for everything, or one for each project.')}
          >
            <Choice
              label={t('Where the default model applies')}
              options={[
                ['app-global', t('Everywhere')],
                ['per-repo', t('Each project')],
              ]}
              chosen={modelSettingsScopeMode}
              onChoose={(chosen) => onSetPreferences({ modelSettingsScopeMode: chosen })}
            />
          </SettingsRow>
        )}
        <SkillCommandsRow
          {...props}
          skillCommandsValue={props.skillCommandsValue ?? runtime?.settings.enableSkillCommands}
        />
        <TerminalShellRow
          shell={shell}
          platform={platform}
          onSave={(integratedTerminalShell) => onSetPreferences({ integratedTerminalShell })}
        />
      </SettingsGroup>
      <SettingsGroup title={t('Case graph')}>
        <GraphActivation compact />
      </SettingsGroup>
      <SettingsGroup title={t('Shortcuts')}>
        <SettingsInfoRow label={t('Send message')} value="Enter" />
        <SettingsInfoRow label={t('New line')} value="Shift+Enter" />
        <SettingsInfoRow label={l('引导正在进行的回答', 'Steer the running answer')} value={`${modifier}+Enter`} />
        <SettingsInfoRow label={t('New conversation')} value={`${modifier}+Shift+O`} />
        <SettingsInfoRow label={l('重命名对话', 'Rename the conversation')} value={`${modifier}+Shift+R`} />
        <SettingsInfoRow label={l('在对话中查找', 'Find in the conversation')} value={`${modifier}+F`} />
        <SettingsInfoRow label={l('在文件中选取段落', 'Mark a passage of a document')} value="Shift+↓" />
        <SettingsInfoRow label={l('从文件回到回答', 'Back from a document to the answer')} value="Esc" />
        <SettingsInfoRow label={l('新建窗口', 'New window')} value={`${modifier}+N`} />
        <SettingsInfoRow label={l('打开案件文件夹', 'Open a project folder')} value={`${modifier}+O`} />
        <SettingsInfoRow label={t('Show or hide the sidebar')} value={`${modifier}+B`} />
        <SettingsInfoRow label={l('显示或隐藏变更', 'Show or hide changes')} value={`${modifier}+D`} />
        <SettingsInfoRow label={t('Show or hide the terminal')} value={`${modifier}+J`} />
        <SettingsInfoRow label={t('New terminal tab')} value={`${modifier}+T`} />
        <SettingsInfoRow label={t('Open settings')} value={`${modifier}+,`} />
      </SettingsGroup>
    </>
  );
}

/**
 * Value is inferred from what the caller passes, so that onChoose gets one of the literal ids,
 * such as 'app-global' or 'per-repo', and not just a string.
 */
interface ChoiceProps<Value extends string> {
  label: string;
  options: readonly (readonly [value: Value, label: string])[];
  chosen: Value;
  onChoose: (value: Value) => void;
}

/**
 * Holds no state: the pressed button follows chosen, so a click shows once the new value has come
 * back through the props. The value is the key and must be unique among the options.
 */
function Choice<Value extends string>({ label, options, chosen, onChoose }: ChoiceProps<Value>) {
  return (
    <div className="segments" role="group" aria-label={label}>
      {options.map(([value, name]) => (
        <button key={value} type="button" aria-pressed={value === chosen} onClick={() => onChoose(value)}>
          {name}
        </button>
      ))}
    </div>
  );
}

/**
 * The value shown is the first one present of three: the edited layer's, the runtime's, which the
 * section above fills in, and true. A layer without a value over a runtime set to false gives an
 * empty box; with neither set, the box is ticked.
 */
function SkillCommandsRow(props: SkillCommandsProps) {
  const { skillCommandsValue = true, skillCommandsDescription, onToggleSkillCommands, onResetSkillCommands } = props;
  const { t } = useI18n();
  const id = useId();
  /** What the user asked for, shown until the answer comes. */
  const [asked, setAsked] = useState<{ value: boolean }>();
  // The object around the value tells "asked for false" from "nothing asked", so the row stays
  // locked while a request to switch off runs.
  const disabled = asked !== undefined || props.skillCommandsDisabled;

  // Shows the requested value, waits, then goes back to the value from the props. A change that
  // was refused thus undoes itself on screen, and a call made meanwhile is dropped. The reset
  // passes the present value, so the box stays still while its request runs.
  const change = async (value: boolean, request: () => Promise<string | undefined>) => {
    if (asked) return;
    setAsked({ value });
    await request();
    setAsked(undefined);
  };

  return (
    <SettingsRow
      title={t('Enable skill slash commands')}
      description={t(skillCommandsDescription ?? 'Keep skill slash commands available in the composer.')}
      controlId={id}
    >
      {onResetSkillCommands && (
        <button
          type="button"
          className="button"
          disabled={disabled}
          onClick={() => change(skillCommandsValue, onResetSkillCommands)}
        >
          {t('Use inherited value')}
        </button>
      )}
      <input
        id={id}
        type="checkbox"
        aria-label={t('Enable skill slash commands')}
        checked={asked?.value ?? skillCommandsValue}
        disabled={disabled}
        onChange={(event) => {
          // The browser has already flipped the box, so this is the new state: unticking gives
          // false. It is read once, for both the display and the request.
          const enabled = event.target.checked;
          return change(enabled, () => onToggleSkillCommands(enabled));
        }}
      />
    </SettingsRow>
  );
}
