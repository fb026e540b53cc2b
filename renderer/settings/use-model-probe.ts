import { useEffect, useRef, useState } from 'react';
import type { ProviderProbeInput } from '../../common/runtime.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { isValidHttpBaseUrl } from './provider-address.ts';

interface Probe {
  pending?: boolean;
  /** The models of the server that was asked last. */
  models: readonly string[];
  error?: string;
}

const nothing: Probe = { models: [] };

/** Asks a server for its models. An answer that comes after the address or the key has changed counts no more. */
export function useModelProbe() {
  const [probe, setProbe] = useState(nothing);
  const newest = useRef(0);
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
    if (own === newest.current) setProbe(answer.ok ? { models: answer.models } : { models: [], error: answer.error });
  };

  const invalidate = () => {
    newest.current++;
    setProbe(nothing);
  };

  return { ...probe, start, invalidate };
}
