import { useState } from 'react';
import type { RuntimeModel, RuntimeSnapshot } from '../../common/runtime.ts';
import { isModelEnabled } from './models/model-options.ts';

/** How the list of enabled models names a model. */
export function modelPattern({ providerId, modelId }: Pick<RuntimeModel, 'providerId' | 'modelId'>): string {
  return `${providerId}/${modelId}`;
}

export interface EnabledModels {
  /** Whatever the connected providers offer. */
  available: readonly RuntimeModel[];
  /** Those of them that can be chosen throughout the application. */
  enabled: readonly RuntimeModel[];
  toggle: (model: RuntimeModel, enable: boolean) => Promise<void>;
}

/** The models that the user has enabled, and the switch for each. */
export function useEnabledModels(
  runtime: RuntimeSnapshot | undefined,
  save: (patterns: readonly string[]) => Promise<unknown>,
): EnabledModels {
  // Each change sends the whole list. Until every answer is there the list sent last counts, not the published one:
  // a second change would otherwise undo the first.
  const [sent, setSent] = useState<{ patterns: readonly string[]; unanswered: number }>({
    patterns: [],
    unanswered: 0,
  });
  const available = runtime?.models.filter((model) => model.available) ?? [];
  const enabled = available.filter((model) =>
    sent.unanswered > 0
      ? sent.patterns.includes(modelPattern(model))
      : runtime && isModelEnabled(model, runtime.settings),
  );

  return {
    available,
    enabled,
    toggle: async (model, enable) => {
      const others = enabled.filter((one) => one !== model).map(modelPattern);
      const patterns = enable ? [...others, modelPattern(model)] : others;
      if (patterns.length === 0) return;
      setSent(({ unanswered }) => ({ patterns, unanswered: unanswered + 1 }));
      await save(patterns);
      setSent(({ unanswered, ...rest }) => ({ ...rest, unanswered: unanswered - 1 }));
    },
  };
}
