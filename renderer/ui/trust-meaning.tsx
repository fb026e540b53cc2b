/*
 * Shows one fixed warning in Chinese or English, without props or state, so that a question about
 * trust can carry it as its explanation.
 */
import { useLabels } from './i18n.tsx';

/** Stands at every button that trusts a project. */
export function TrustMeaning() {
  const { l } = useLabels();
  return l(
    '信任后，此文件夹中的设置、说明（AGENTS.md）、技能、提示词和扩展会影响 Agent 的工作，Git 记录和扩展可在本机运行程序。请只信任来源可靠的文件夹。',
    'Once trusted, the settings, instructions (AGENTS.md), skills, prompts and extensions in this folder change how the agent works, and its Git records and extensions can run programs on this computer. Trust only folders whose origin you know.',
  );
}
