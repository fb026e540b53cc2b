import type { JSONObject } from '@ai-sdk/provider';

/** Every level a user can choose, least first. */
const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;

/** How a provider wants to be told how long a model may think. */
export type ThinkingControl =
  /** `reasoning_effort` with the level's name, "none" for off. */
  | 'effort'
  /** The same, but off is a switch of its own. */
  | 'effort-or-disabled'
  /** The same, and nothing at all for off: for servers of which little is known. */
  | 'effort-or-nothing'
  /** `enable_thinking` and a number of tokens. */
  | 'enable-budget'
  /** A `reasoning` object with the effort in it. */
  | 'reasoning-object'
  /** The messages form: the model decides, within an effort. */
  | 'adaptive'
  /** The messages form of older models: a number of tokens. */
  | 'budget';

export interface Thinking {
  control: ThinkingControl;
  /** The levels the model takes; providers answer others with an error. */
  levels: readonly string[];
}

/** The nearest level that the model takes, of two equally near ones the higher. Off only when it is asked for. */
export function nearestLevel(wanted: string, levels: readonly string[]): string | undefined {
  const rank = (level: string) => THINKING_LEVELS.findIndex((known) => known === level);
  const asked = rank(wanted);
  if (asked < 0) return undefined;
  const thinking = levels.filter((level) => level !== 'off');
  const candidates = levels.includes(wanted) || thinking.length === 0 ? levels : thinking;
  return candidates.toSorted((a, b) => Math.abs(rank(a) - asked) - Math.abs(rank(b) - asked) || rank(b) - rank(a))[0];
}

const BUDGETS: Readonly<Record<string, number>> = {
  minimal: 1024,
  low: 4096,
  medium: 10_000,
  high: 20_000,
  xhigh: 28_000,
  max: 32_000,
};

/** The request options for a level that the model takes. */
export function thinkingOptions(control: ThinkingControl, level: string): JSONObject {
  const off = level === 'off';
  const budget = BUDGETS[level] ?? 4096;
  switch (control) {
    case 'effort':
      return { reasoningEffort: off ? 'none' : level };
    case 'effort-or-disabled':
      return off ? { thinking: { type: 'disabled' } } : { reasoningEffort: level };
    case 'effort-or-nothing':
      return off ? {} : { reasoningEffort: level };
    case 'enable-budget':
      return off ? { enable_thinking: false } : { enable_thinking: true, thinking_budget: budget };
    case 'reasoning-object':
      return { reasoning: { effort: off ? 'none' : level } };
    case 'adaptive':
      return off ? { thinking: { type: 'disabled' } } : { thinking: { type: 'adaptive' }, effort: level };
    case 'budget':
      return off ? {} : { thinking: { type: 'enabled', budgetTokens: budget } };
  }
}
