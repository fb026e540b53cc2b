/*
 * Turns the raw values of the user's configuration into fields of the app state and lays them over
 * the current state, together with the revision they came from.
 */
import { isRecord } from '../../common/read-json.ts';
import { readPreferences } from '../../common/preferences.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import type { DesktopAppStore } from './store.ts';
import { present, text, texts } from './value-readers.ts';

/** Takes what the user's configuration says into the state; the caller publishes. */
export function followPreferences(store: DesktopAppStore): void {
  const { driver, defaultLanguage, state } = store;
  const { values, revision } = driver.configStore.read();
  // A `model` that is missing or isn't a table is read as an empty one, so a malformed file gives
  // unset defaults and an empty pattern list instead of an exception.
  const model = isRecord(values['model']) ? values['model'] : {};
  const configured: Partial<DesktopAppState> = {
    ...readPreferences(values, defaultLanguage),
    globalModelSettings: present({
      defaultProvider: text(model['default_provider']),
      defaultModelId: text(model['default_model']),
      defaultThinkingLevel: text(model['thinking']),
      enabledModelPatterns: texts(model['enabled_patterns']) ?? [],
    }),
    configurationRevision: revision,
  };
  // The configured fields are spread last and so win over those in the state.
  store.state = { ...state, ...reuseUnchanged(state, configured) };
}
