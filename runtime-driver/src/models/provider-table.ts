/*
 * Holds the fixed knowledge about model providers: the types that describe a provider and its
 * models, and the table of those offered from the start. The catalog lays the user's settings and
 * keys over these rows, so the rows are shared data and must not be changed at run time. A row
 * with models is complete in itself; one with an empty list gets them from the server, which takes
 * a key unless the row is `local`. The `model` helper writes the entries of the table in a short
 * form.
 */
import type { Thinking } from './thinking.ts';

/** What a request looks like on the wire. */
export type WireForm = 'chat' | 'responses' | 'messages';

/**
 * The same shape serves the table, the lists of servers and the user's settings, which are merged
 * by spreading. A missing optional field has a meaning of its own, so leave it out rather than
 * setting it to undefined.
 */
export interface KnownModel {
  /**
   * The name that the user's settings and the lists of servers are matched by, letter for letter.
   */
  id: string;
  label: string;
  /**
   * Counted in tokens. The catalog takes the value of `unknownModel` where a registration gives
   * none.
   */
  contextWindow: number;
  /** Whether it sees pictures. Absent: nobody knows, so it is shown them. */
  images?: boolean;
  /**
   * How its thinking is controlled and which levels it offers. The Kimi and MiniMax entries have
   * none, so a registered model of the same id that reasons gets the defaults of its form.
   */
  thinking?: Thinking;
  /** What one answer may ask for at most. Absent: unknown, so nothing is asked for where the form allows that. */
  maxOutputTokens?: number;
}

/**
 * Empty `keyVariables` mean that just a saved key can connect the provider, as with the
 * international rows of Kimi and MiniMax; a local one needs neither.
 */
export interface ProviderRow {
  /**
   * Also the name under `[providers.<id>]` and the one that saved keys are filed under. Changing
   * it cuts a user's settings and key off from the row, and the settings would then count as a
   * provider of their own.
   */
  id: string;
  name: string;
  baseUrl: string;
  form: WireForm;
  /** Environment variables that may hold its key. */
  keyVariables: readonly string[];
  /** Without models the provider is asked for its list. */
  models: readonly KnownModel[];
  /** What to append to the address for that list. */
  listPath?: string;
  /** A server on this computer: needs no key, and is there whenever it answers. */
  local?: boolean;
  /** A key can be had by signing in with the browser. */
  signIn?: boolean;
}

const MILLION = 1_000_000;
/**
 * The `maxOutputTokens` of every model made by `model()`, whatever its window: Claude Haiku 4.5
 * with 200,000 tokens gets the same 32,000 as those with a million.
 */
const ANSWER = 32_000;

/**
 * Without a `control` the entry gets no `thinking` at all, and levels can't be given, since they
 * follow it. With `'effort', 'low', 'high', 'max'` it becomes a control of `effort` with those
 * three levels, in that order.
 */
function model(
  id: string,
  label: string,
  contextWindow: number,
  sees: 'text' | 'images',
  control?: Thinking['control'],
  ...levels: string[]
): KnownModel {
  const thinking = control ? { thinking: { control, levels } } : {};
  // `images` is true or false here and never absent, so a model of the table doesn't count as one
  // whose sight is unknown.
  return { id, label, contextWindow, images: sees === 'images', maxOutputTokens: ANSWER, ...thinking };
}

/**
 * Shared by the rows of both addresses, so a change here reaches both.
 */
const KIMI = [model('kimi-k3', 'Kimi K3', MILLION, 'images'), model('kimi-k2.6', 'Kimi K2.6', 262_000, 'images')];
const MINIMAX = [model('MiniMax-M3', 'MiniMax M3', MILLION, 'images')];

/** The providers that are known from the start, in the order in which they are offered. */
export const PROVIDERS: readonly ProviderRow[] = [
  {
    id: 'deepseek',
    name: 'DeepSeek',
    baseUrl: 'https://api.deepseek.com',
    form: 'chat',
    keyVariables: ['DEEPSEEK_API_KEY'],
    models: [
      model('deepseek-v4-pro', 'DeepSeek V4 Pro', MILLION, 'text', 'effort-or-disabled', 'off', 'low', 'high', 'max'),
      model('deepseek-flash', 'DeepSeek Flash', MILLION, 'images', 'effort-or-disabled', 'off', 'low', 'high', 'max'),
    ],
  },
  {
    id: 'dashscope',
    name: '阿里云百炼 (Qwen)',
    baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    form: 'chat',
    keyVariables: ['DASHSCOPE_API_KEY'],
    models: [model('qwen3.8-max', 'Qwen 3.8 Max', MILLION, 'images', 'enable-budget', 'off', 'low', 'medium', 'high')],
  },
  {
    id: 'zhipu',
    name: '智谱 GLM',
    baseUrl: 'https://open.bigmodel.cn/api/paas/v4',
    form: 'chat',
    keyVariables: ['ZHIPUAI_API_KEY'],
    models: [
      model('glm-5.3', 'GLM 5.3', MILLION, 'text', 'effort', 'low', 'high', 'max'),
      model('glm-5.3-flash', 'GLM 5.3 Flash', MILLION, 'images', 'effort', 'low', 'high', 'max'),
    ],
  },
  {
    id: 'moonshot',
    name: 'Kimi (moonshot.cn)',
    baseUrl: 'https://api.moonshot.cn/v1',
    form: 'chat',
    keyVariables: ['MOONSHOT_API_KEY'],
    models: KIMI,
  },
  {
    id: 'moonshot-international',
    name: 'Kimi (moonshot.ai)',
    baseUrl: 'https://api.moonshot.ai/v1',
    form: 'chat',
    keyVariables: [],
    models: KIMI,
  },
  {
    id: 'volcengine',
    name: '火山方舟 (Doubao)',
    baseUrl: 'https://ark.cn-beijing.volces.com/api/v3',
    form: 'chat',
    keyVariables: ['ARK_API_KEY'],
    models: [],
  },
  {
    id: 'qianfan',
    name: '百度千帆',
    baseUrl: 'https://qianfan.baidubce.com/v2',
    form: 'chat',
    keyVariables: ['QIANFAN_API_KEY'],
    models: [],
  },
  {
    id: 'siliconflow',
    name: '硅基流动',
    baseUrl: 'https://api.siliconflow.cn/v1',
    form: 'chat',
    keyVariables: ['SILICONFLOW_API_KEY'],
    models: [],
    listPath: '/models?sub_type=chat',
  },
  {
    id: 'minimax',
    name: 'MiniMax (minimaxi.com)',
    baseUrl: 'https://api.minimaxi.com/anthropic',
    form: 'messages',
    keyVariables: ['MINIMAX_API_KEY'],
    models: MINIMAX,
  },
  {
    id: 'minimax-international',
    name: 'MiniMax (minimax.io)',
    baseUrl: 'https://api.minimax.io/anthropic',
    form: 'messages',
    keyVariables: [],
    models: MINIMAX,
  },
  {
    id: 'tencent',
    name: '腾讯云 TokenHub',
    baseUrl: 'https://tokenhub.tencentcloudmaas.com/v1',
    form: 'chat',
    keyVariables: [],
    models: [],
  },
  {
    id: 'anthropic',
    name: 'Anthropic',
    baseUrl: 'https://api.anthropic.com',
    form: 'messages',
    keyVariables: ['ANTHROPIC_API_KEY'],
    models: [
      model(
        'claude-opus-5-5',
        'Claude Opus 5.5',
        MILLION,
        'images',
        'adaptive',
        'low',
        'medium',
        'high',
        'xhigh',
        'max',
      ),
      model(
        'claude-sonnet-5',
        'Claude Sonnet 5',
        MILLION,
        'images',
        'adaptive',
        'off',
        'low',
        'medium',
        'high',
        'xhigh',
        'max',
      ),
      model('claude-haiku-4-5', 'Claude Haiku 4.5', 200_000, 'images', 'budget', 'off', 'low', 'medium', 'high'),
    ],
  },
  {
    id: 'openai',
    name: 'OpenAI',
    baseUrl: 'https://api.openai.com/v1',
    form: 'responses',
    keyVariables: ['OPENAI_API_KEY'],
    models: [
      model('gpt-6-sol', 'GPT-6 Sol', 1_050_000, 'images', 'effort', 'low', 'medium', 'high', 'xhigh', 'max'),
      model(
        'gpt-5.6-terra',
        'GPT-5.6 Terra',
        1_050_000,
        'images',
        'effort',
        'off',
        'low',
        'medium',
        'high',
        'xhigh',
        'max',
      ),
    ],
  },
  {
    id: 'google',
    name: 'Google Gemini',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
    form: 'chat',
    keyVariables: ['GEMINI_API_KEY'],
    models: [model('gemini-3.8-flash', 'Gemini 3.8 Flash', MILLION, 'images', 'effort', 'low', 'medium', 'high')],
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    baseUrl: 'https://openrouter.ai/api/v1',
    form: 'chat',
    keyVariables: ['OPENROUTER_API_KEY'],
    models: [],
    signIn: true,
  },
  {
    id: 'ollama',
    name: 'Ollama',
    baseUrl: 'http://127.0.0.1:11434/v1',
    form: 'chat',
    keyVariables: [],
    models: [],
    local: true,
  },
  {
    id: 'lmstudio',
    name: 'LM Studio',
    baseUrl: 'http://127.0.0.1:1234/v1',
    form: 'chat',
    keyVariables: [],
    models: [],
    local: true,
  },
];
