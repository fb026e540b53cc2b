/*
 * Checks the status text and the offered action of a provider together, one table row per
 * combination of facts. Each row is laid over a base provider that has no credential, and the
 * result goes through `describeProviderStatus` and `resolveProviderAction` without rendering
 * anything.
 */
import { expect, test } from 'vitest';
import type { RuntimeProvider } from '../../common/runtime.ts';
import { describeProviderStatus, resolveProviderAction } from './provider-row.tsx';

/**
 * Stands in for the translator and returns its input, so the expectations can be written as the
 * English source strings.
 */
const asWritten = (text: string) => text;
/**
 * The callbacks do nothing because the test compares labels and the disabled state and never
 * clicks.
 */
const operations = { onLoginProvider: () => {}, onLogoutProvider: () => {}, onConfigureApiKey: () => {} };

// A row gives the facts that differ from the base, the status and the action, where `undefined`
// means that no action is offered. The second row supports both OAuth and a key and expects "Sign
// in", which pins down that signing in takes precedence.
test.each<[Partial<RuntimeProvider>, status: string, action: string | undefined]>([
  [{ authSource: 'oauth', hasAuth: true, apiKeySetupSupported: true }, 'Signed in', 'Sign out'],
  [{ oauthSupported: true, apiKeySetupSupported: true }, 'OAuth', 'Sign in'],
  [{ apiKeySetupSupported: true }, 'API key', 'Set API key'],
  [{ authSource: 'auth_file', hasAuth: true, apiKeySetupSupported: true }, 'Key saved', 'Manage'],
  [{ authSource: 'env', hasAuth: true, oauthSupported: true }, 'Key from an environment variable', undefined],
  [{ authSource: 'external', hasAuth: true, authType: 'none' }, 'Running on this computer', undefined],
  [{ authSource: 'external', authType: 'none' }, 'Not running', undefined],
  [
    { authSource: 'external', hasAuth: true, apiKeySetupSupported: true },
    'Your own endpoint, without a key',
    undefined,
  ],
  [{ authSource: 'auth_file', hasAuth: true }, 'Key saved', 'Configure externally (disabled)'],
  [{ authType: 'api_key' }, 'API key', 'Configure externally (disabled)'],
  [{ authType: 'none' }, 'Built in', 'Configure externally (disabled)'],
])('a provider with %j reads "%s" and offers %s', (facts, status, expected) => {
  // `facts` is spread last so that it overrides the defaults. A row that omits `authType`
  // therefore runs with `oauth`, as the row for an endpoint without a key does.
  const provider: RuntimeProvider = {
    id: 'lumen',
    name: 'Lumen',
    authType: 'oauth',
    hasAuth: false,
    authSource: 'none',
    oauthSupported: false,
    apiKeySetupSupported: false,
    ...facts,
  };
  const action = resolveProviderAction(provider, operations, asWritten);
  expect(describeProviderStatus(provider, asWritten)).toBe(status);
  // An undefined action passes through as it is; otherwise a disabled one gains the suffix "
  // (disabled)", so one string covers both properties.
  expect(action && action.label + (action.disabled ? ' (disabled)' : '')).toBe(expected);
});
