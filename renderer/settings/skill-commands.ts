import type { ConfigurationSnapshot, ConfigurationValues } from '../../common/configuration.ts';
import type { RuntimeSnapshot } from '../../common/runtime.ts';

interface SkillCommandsSetting {
  value: boolean | undefined;
  description: string;
  disabled: boolean;
  /** The edited layer has a value of its own, which can be taken back. */
  isSet: boolean;
}

/** The switch for skill commands as the edited layer of the configuration has it. */
export function skillCommandsSetting(
  configuration: ConfigurationSnapshot | undefined,
  isEditingProject: boolean,
  runtime: RuntimeSnapshot | undefined,
): SkillCommandsSetting {
  const ofUser = configuredSkillCommands(configuration?.userValues);
  const ofProject = configuredSkillCommands(configuration?.projectValues);
  const own = isEditingProject ? ofProject : ofUser;
  const disabled = isEditingProject && !configuration?.projectTrusted;
  return {
    value: configuration ? (own ?? ofUser ?? true) : runtime?.settings.enableSkillCommands,
    description: disabled
      ? 'Trust this project before editing its settings.'
      : describeLayer(isEditingProject, ofProject !== undefined),
    disabled,
    isSet: own !== undefined,
  };
}

function describeLayer(isEditingProject: boolean, isSetInProject: boolean): string {
  if (isEditingProject)
    return isSetInProject
      ? 'Set in project configuration. Reset to inherit the user value.'
      : 'Inherited from user configuration. Changes apply only to this project.';
  return isSetInProject
    ? 'This project overrides the user value. Edit the project layer to change its effective value.'
    : 'Offer skills as commands when you type /.';
}

/** Undefined when the layer leaves the choice to another one. */
function configuredSkillCommands(values: ConfigurationValues | undefined): boolean | undefined {
  const runtime = values?.['runtime'];
  if (typeof runtime !== 'object' || runtime === null) return undefined;
  const enabled = (runtime as ConfigurationValues)['enable_skill_commands'];
  return typeof enabled === 'boolean' ? enabled : undefined;
}
