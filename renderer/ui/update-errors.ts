import type { AppLanguage } from '../../common/state.ts';
import type { UpdateState } from '../../common/services.ts';

/** What the update dialog says about each way in which an update can fail. */
export const errors: Readonly<Record<NonNullable<UpdateState['error']>, Readonly<Record<AppLanguage, string>>>> = {
  'check-failed': {
    'zh-CN': '暂时无法检查更新，请稍后重试。',
    en: 'Cannot check for updates. Please try again later.',
  },
  'download-failed': { 'zh-CN': '下载未完成，请重试。', en: 'Download failed. Please retry.' },
  'integrity-failed': {
    'zh-CN': '安装包校验失败，已阻止打开。请重新下载。',
    en: 'Installer verification failed. Download it again.',
  },
  'install-failed': {
    'zh-CN': '无法打开安装包或保存草稿。应用保持运行，请重试。',
    en: 'Could not save drafts or open the installer. The app is still running.',
  },
  busy: {
    'zh-CN': '请先等待材料处理和 Agent 任务完成，再打开安装包。',
    en: 'Wait for document processing and agent tasks to finish before installing.',
  },
  'preferences-failed': {
    'zh-CN': '无法保存更新偏好，请重试。',
    en: 'Could not save update preferences. Please retry.',
  },
};
