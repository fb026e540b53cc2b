/*
 * Finds settings by the words a user types. The entries are written by hand; when the module
 * loads, each is translated into both languages and folded into one normalized text. A search
 * normalizes the query in the same way, keeps the entries that hold all its words and puts matches
 * in the title first. The view later looks for the element to focus by the title of the chosen
 * entry, so a title has to be the same text that its section shows.
 */
import { createTranslator, type Translate } from '../ui/i18n.tsx';
import { themePresets } from '../ui/themes.ts';
import { sectionTitle, type SettingsSectionId } from './sections.ts';

export interface SettingsSearchEntry {
  section: SettingsSectionId;
  /** As the section gives it to the translator: its translation names the element that the result leads to. */
  title: string;
  /**
   * Searched in both languages, like the title and the keywords. The list of results shows just
   * the title and the section.
   */
  description: string;
  /** What else a user may call it, in both languages. */
  keywords: string;
  /** Offered only where the firm's service chooses the models, or only where it doesn't. */
  mode?: 'managed' | 'standalone';
}

/**
 * Results that score the same keep this order. The result list uses the title as its React key, so
 * two entries offered in the same mode must not share one. A setting without an entry here cannot
 * be found.
 */
export const entries: readonly SettingsSearchEntry[] = [
  {
    section: 'skills',
    title: 'Skills',
    description: 'From the chosen project and your own skills folder.',
    keywords: '技能 skills skill slash commands',
  },
  {
    section: 'extensions',
    title: 'Extensions',
    description: 'From the chosen project and your own extensions folder.',
    keywords: '扩展 插件 extensions extension plugin plugins',
  },
  {
    section: 'appearance',
    title: 'Theme preset',
    description: 'Choose a preset palette and light, dark, or automatic system mode.',
    keywords: `配色 颜色 color palette ${themePresets.map(({ name }) => name).join(' ')}`,
  },
  {
    section: 'appearance',
    title: 'Theme',
    description: 'Follow your OS appearance setting',
    keywords: '深色 浅色 暗色 自动 dark light system mode',
  },
  {
    section: 'general',
    title: 'Firm account',
    mode: 'managed',
    description: 'Manage your identity and access on this device.',
    keywords:
      '账号 帐号 登录 登出 退出 切换 邮箱 律所 额度 授权 管理后台 模型 account login logout switch email firm credits quota oauth authorization model',
  },
  {
    section: 'general',
    title: 'Language',
    description: 'Choose the language used throughout Corvelane.',
    keywords: '中文 英文 中英 简体 Chinese English locale',
  },
  {
    section: 'general',
    title: 'Case graph',
    description: 'Enable case stages, tasks and evidence graphs while preserving existing project data.',
    keywords: '办理图 案件图 图谱 启用 重启 备份 graph workflow enable restart backup',
  },
  {
    section: 'general',
    title: 'Connected providers',
    mode: 'standalone',
    description: 'The services that answer you, and their keys.',
    keywords: '连接 认证 api key',
  },
  {
    section: 'general',
    title: 'Skills found',
    description: 'Skills found',
    keywords: '技能 skill',
  },
  {
    section: 'general',
    title: 'Where the default model applies',
    mode: 'standalone',
    description: 'One for everything, or one for each project.',
    keywords: '全局 案件 范围 global project workspace',
  },
  {
    section: 'general',
    title: 'Enable skill slash commands',
    description: 'Keep skill slash commands available in the composer.',
    keywords: '技能 斜杠 命令 slash skills',
  },
  {
    section: 'general',
    title: 'Shell of integrated terminal',
    description: 'Leave blank to use your default shell.',
    keywords: '终端 命令行 terminal shell bash zsh powershell cmd',
  },
  {
    section: 'general',
    title: 'Shortcuts',
    description: 'Shortcuts',
    keywords: '快捷键 热键 键盘 新建 对话 keyboard hotkey shortcut enter send message new conversation tab 发送 换行',
  },
  {
    section: 'notifications',
    title: 'System notifications',
    description: 'macOS decides whether Corvelane can show desktop notifications at all.',
    keywords: '通知 权限 permission desktop',
  },
  {
    section: 'notifications',
    title: 'Background completion',
    description: 'Notify when an answer is ready in a conversation you are not viewing.',
    keywords: '完成 通知 completion',
  },
  {
    section: 'notifications',
    title: 'Background failures',
    description: 'Notify when a conversation you are not viewing fails.',
    keywords: '失败 错误 通知 error failure',
  },
  {
    section: 'notifications',
    title: 'Needs input or approval',
    description: 'Notify when input is needed to continue.',
    keywords: '审批 输入 确认 通知 approval attention',
  },
  {
    section: 'providers',
    title: 'Connect a model',
    mode: 'standalone',
    description: 'Connect a model',
    keywords: '密钥 接口 大模型 连接 api key token openai deepseek qwen ollama lm studio setup',
  },
  {
    section: 'providers',
    title: 'Connected',
    mode: 'standalone',
    description: 'Their models are offered first.',
    keywords: '已连接 服务提供商 connected providers',
  },
  {
    section: 'providers',
    title: 'Sign in',
    mode: 'standalone',
    description: 'These let you sign in with the browser instead of a key.',
    keywords: '授权 登录 oauth login',
  },
  {
    section: 'providers',
    title: 'Your own endpoints',
    mode: 'standalone',
    description: 'Your own endpoints',
    keywords: '接口 端点 自定义 密钥 地址 本地 模型 api key base url openai compatible ollama vllm',
  },
  {
    section: 'providers',
    title: 'All providers',
    mode: 'standalone',
    description: 'Every provider that Corvelane supports.',
    keywords: '服务商 provider',
  },
  {
    section: 'models',
    title: 'Default model',
    mode: 'standalone',
    description: 'For new conversations.',
    keywords: '默认 模型 default model',
  },
  {
    section: 'models',
    title: 'Reasoning',
    mode: 'standalone',
    description: 'How much the model thinks in new conversations.',
    keywords: '思考 推理 强度 thinking effort high',
  },
  {
    section: 'models',
    title: 'Enabled models',
    mode: 'standalone',
    description: 'Which models can be chosen.',
    keywords: '启用 可用 模型 enabled available',
  },
  {
    section: 'models',
    title: 'All models',
    mode: 'standalone',
    description: 'Everything your providers offer. Enable a model above to use it.',
    keywords: '模型 目录 catalog',
  },
];

/** The heading under which a result is found. */
export function resultSection({ section }: SettingsSearchEntry, t: Translate): string {
  // The settings view draws no rows for these two, and their entries are titled like the sections
  // themselves. Their results therefore stand under 'Settings' instead of showing 'Skills' twice.
  return section === 'skills' || section === 'extensions' ? t('Settings') : sectionTitle(section, t);
}

/** Full-width letters and capitals mean the same as plain ones. */
function normalize(text: string): string {
  // NFKC turns full-width letters into plain ones, so ＴＨＥＭＥ ends as theme. The index and the query
  // must both pass through here: text folded in one way would not contain a query folded in
  // another.
  return text.normalize('NFKC').toLocaleLowerCase().trim();
}

/** Both languages, whichever the interface speaks: people search by the word they know. */
const translators = [createTranslator('en'), createTranslator('zh-CN')];

/**
 * Built once, when the module loads, so that a search only compares strings. The titles are kept
 * apart from the full text because they alone decide the order, while the text decides what is
 * found.
 */
const index = entries.map((entry) => ({
  entry,
  titles: translators.map((t) => normalize(t(entry.title))),
  text: normalize(
    [
      entry.keywords,
      ...translators.flatMap((t) => [t(entry.title), t(entry.description, { workspace: '' }), resultSection(entry, t)]),
    ].join(' '),
  ),
}));

/** The settings whose texts hold every word of the query, those it names first. */
export function searchSettings(query: string, managed: boolean): readonly SettingsSearchEntry[] {
  const sought = normalize(query);
  // Splitting an empty text gives one empty term, which every text includes, so without this line
  // a blank query would return all entries of the mode.
  if (!sought) return [];
  // Each word is looked for by itself and may be part of a longer one, so neither order nor
  // endings matter: 'fail background' finds Background failures.
  const terms = sought.split(/\s+/);
  // The mode to leave out. Entries without a mode differ from both values and are offered in
  // either case.
  const unavailable = managed ? 'standalone' : 'managed';
  // Compares the whole query, not its single words, with the title in both languages. For 'theme',
  // Theme gets 2 and Theme preset gets 1; for 'model' no title begins with the word, so all
  // matches get 0 and stay in the order of the entries.
  const score = (titles: readonly string[]) => {
    if (titles.includes(sought)) return 2;
    return titles.some((title) => title.startsWith(sought)) ? 1 : 0;
  };
  // The higher score comes first. The sort is stable, which is what keeps equal scores in the
  // order of the entries.
  return index
    .filter(({ entry, text }) => entry.mode !== unavailable && terms.every((term) => text.includes(term)))
    .toSorted((left, right) => score(right.titles) - score(left.titles))
    .map(({ entry }) => entry);
}
