import { useEffect, useRef, useState } from 'react';
import type { ProbeFailure, ProviderProbeInput } from '../../common/runtime.ts';
import { useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { isValidHttpBaseUrl } from './provider-address.ts';

/** Without a reason when the question never got out. */
export interface ProbeRefusal {
  error: string;
  reason?: ProbeFailure;
}

interface Probe {
  pending?: boolean;
  /** The models of the server that was asked last. */
  models: readonly string[];
  failure?: ProbeRefusal;
}

const nothing: Probe = { models: [] };

/** Asks a server for its models. An answer that comes after the address or the key has changed counts no more. */
export function useModelProbe(onFound: (models: readonly string[]) => void) {
  const { app } = useRequests();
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
    const refuse = (failure: ProbeRefusal) => setProbe({ models: [], failure });
    if (!isValidHttpBaseUrl(input.baseUrl)) return refuse({ error: 'Base URL must start with http:// or https://' });
    const own = ++newest.current;
    setProbe(({ models }) => ({ pending: true, models }));
    const answer = await app
      .probeCustomProviderModels(input)
      .catch((failure: unknown) => ({ ok: false, error: failureMessage(failure) }) as const);
    if (own !== newest.current) return;
    if (!answer.ok) return refuse(answer);
    setProbe({ models: answer.models });
    found(answer.models);
  };

  const invalidate = () => {
    newest.current++;
    setProbe(nothing);
  };

  return { ...probe, start, invalidate };
}
