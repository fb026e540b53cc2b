import { useEffect, useRef, useState } from 'react';
import type { ProviderProbeInput } from '../../common/runtime.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { isValidHttpBaseUrl } from './provider-address.ts';

interface Probe {
  pending?: boolean;
  /** The models of the server that was asked last. */
  models: readonly string[];
  error?: string;
}

const nothing: Probe = { models: [] };

/** Asks a server for its models. An answer that comes after the address or the key has changed counts no more. */
export function useModelProbe(onFound: (models: readonly string[]) => void) {
  const [probe, setProbe] = useState(nothing);
  const newest = useRef(0);
  const found = useStableCallback(onFound);
  useEffect(
    () => () => {
      newest.current++;
    },
    [],
  );

  const start = async (input: ProviderProbeInput) => {
    const api = window.corvelaneApp;
    if (!api) return setProbe({ models: [], error: 'Desktop bridge is not available.' });
    if (!isValidHttpBaseUrl(input.baseUrl))
      return setProbe({ models: [], error: 'Base URL must start with http:// or https://' });
    const own = ++newest.current;
    setProbe(({ models }) => ({ pending: true, models }));
    const answer = await api
      .probeCustomProviderModels(input)
      .catch((failure: unknown) => ({ ok: false, error: failureMessage(failure) }) as const);
    if (own !== newest.current) return;
    setProbe(answer.ok ? { models: answer.models } : { models: [], error: answer.error });
    if (answer.ok) found(answer.models);
  };

  const invalidate = () => {
    newest.current++;
    setProbe(nothing);
  };

  return { ...probe, start, invalidate };
}
