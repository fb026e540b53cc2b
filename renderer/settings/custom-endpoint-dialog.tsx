/*
 * Collects an OpenAI-compatible endpoint, new or existing, and hands it to onSave once the checks
 * pass. The id in use, its problem and the key to send are derived from the fields on each render.
 * A probe asks for the server's models with the current address and credential, and a change to
 * either invalidates it, since the result belongs to what was asked. The saving itself, with its
 * error and pending state, runs through useDialogSave.
 */
import { useState, type ReactNode } from 'react';
import type { CredentialAction, CustomProviderEntry, CustomProviderInput } from '../../common/runtime.ts';
import { Dialog } from '../ui/dialog.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { ModelChecklist } from './model-checklist.tsx';
import { adviceForProbeFailure } from './probe-failure.ts';
import { isValidHttpBaseUrl, suggestedProviderId, validateProviderId } from './provider-address.ts';
import { useDialogSave } from './use-dialog-save.ts';
import { type ProbeRefusal, useModelProbe } from './use-model-probe.ts';

/**
 * Both addresses serve as examples in the hint and the placeholder; neither is filled in as a
 * value.
 */
const ollamaAddress = 'http://127.0.0.1:11434/v1';
const vllmAddress = 'http://127.0.0.1:8000/v1';

export type CustomEndpointMode = { kind: 'create' } | { kind: 'edit'; original: CustomProviderEntry };

interface CustomEndpointDialogProps {
  mode: CustomEndpointMode;
  existingProviderIds: readonly string[];
  onClose: () => void;
  /** Resolves to what went wrong, if anything did. */
  onSave: (provider: CustomProviderInput) => Promise<string | undefined>;
}

export function CustomEndpointDialog({ mode, existingProviderIds, onClose, onSave }: CustomEndpointDialogProps) {
  const { t } = useI18n();
  // Also tells the modes apart below: undefined means that a new endpoint is being added.
  const original = mode.kind === 'edit' ? mode.original : undefined;
  // The fields take their first values from the entry on mount only, so another entry needs a
  // newly mounted dialog.
  const [providerId, setProviderId] = useState(original?.providerId ?? '');
  const [baseUrl, setBaseUrl] = useState(original?.baseUrl ?? '');
  const [apiKey, setApiKey] = useState('');
  // An existing endpoint keeps its key unless the user decides otherwise. A new one has none to
  // keep and starts with "replace", which brings up the key field.
  const [credentialAction, setCredentialAction] = useState<CredentialAction>(original ? 'keep' : 'replace');
  const [models, setModels] = useState(original?.models ?? []);
  const { error, setError, pending: saving, save, close } = useDialogSave(onClose);
  const [hasTried, setHasTried] = useState(false);
  // Without a selection, all found ids are taken: a and b found means both are checked.
  const probe = useModelProbe((found) => {
    // Whoever has chosen already knows better.
    if (models.length === 0) setModels(found.map((id) => ({ id })));
  });
  const suggestedId = suggestedProviderId(baseUrl, existingProviderIds);
  // A typed id wins, and a blank one gives way to the suggestion made from the address. In edit
  // mode the field is locked, so the original id stays in use.
  const usedId = providerId.trim() || suggestedId;
  const idProblem = validateProviderId(usedId, existingProviderIds, original?.providerId, t);
  // Held back until the user has typed an id or tried to save, or an untouched form could open
  // with an error.
  const idError = hasTried || providerId !== '' ? idProblem : undefined;
  // Text in the key field counts only while the action is "replace"; otherwise no key leaves the
  // form.
  const key = credentialAction === 'replace' ? apiKey.trim() : '';

  const has = (id: string) => models.some((model) => model.id === id);
  // Matches by id alone, and a model that is added holds nothing but its id.
  const toggle = (id: string) => setModels(has(id) ? models.filter((model) => model.id !== id) : [...models, { id }]);

  // Gives the first problem only, in this order. A blank key is a problem just when a saved key is
  // to be replaced, since a new endpoint may do without one.
  const findProblem = () => {
    if (idProblem) return idProblem;
    if (!isValidHttpBaseUrl(baseUrl)) return 'Base URL must start with http:// or https://';
    if (models.length === 0) return 'Select at least one model.';
    return original && credentialAction === 'replace' && !key ? 'Enter a replacement API key.' : undefined;
  };
  const submit = async () => {
    // From here on a problem with the id also shows at its field, even if nothing was typed there.
    setHasTried(true);
    const problem = findProblem();
    if (problem) return setError(problem);
    // Spreading an empty key adds no property, so apiKey is either filled or absent. A new
    // endpoint with a key sends "replace", one without a key sends "remove", and an edited one
    // sends what was chosen.
    await save(() =>
      onSave({
        providerId: usedId,
        baseUrl: baseUrl.trim(),
        ...(key && { apiKey: key }),
        credentialAction: original || key ? credentialAction : 'remove',
        models,
      }),
    );
  };

  // Detection sends the trimmed address and key just as saving does. In edit mode it adds the id
  // of the stored provider, because with "keep" the request itself carries no key.
  return (
    <Dialog
      className="settings-dialog"
      title={t(original ? 'Edit custom endpoint' : 'Add custom endpoint')}
      description={t('Configure an OpenAI-compatible server. Saved credentials are never displayed here.')}
      onEscape={close}
      actions={
        <>
          <button type="button" className="button" disabled={saving} onClick={onClose}>
            {t('Cancel')}
          </button>
          <button type="button" className="button is-primary" disabled={saving} onClick={submit}>
            {t(original ? 'Save changes' : 'Add endpoint')}
          </button>
        </>
      }
    >
      <Field
        label={t('Provider ID')}
        hint={t('Lowercase letters, digits, and dashes. Cannot be changed later.')}
        error={idError}
      >
        <input
          className="field"
          aria-label={t('Provider ID')}
          aria-invalid={idError !== undefined}
          placeholder={suggestedId || 'ollama-local'}
          spellCheck={false}
          value={providerId}
          disabled={saving || original !== undefined}
          onChange={(event) => setProviderId(event.target.value)}
        />
      </Field>
      <Field
        label={t('Base URL')}
        hint={t('Include the /v1 suffix. Ollama: {ollama}. vLLM: {vllm}.', {
          ollama: ollamaAddress,
          vllm: vllmAddress,
        })}
      >
        <input
          className="field"
          aria-label={t('Base URL')}
          placeholder={ollamaAddress}
          spellCheck={false}
          value={baseUrl}
          disabled={saving}
          onChange={(event) => {
            setBaseUrl(event.target.value);
            probe.invalidate();
          }}
        />
      </Field>
      {original && (
        <Field label={t('Saved credential')}>
          <select
            className="field"
            aria-label={t('Saved credential')}
            value={credentialAction}
            disabled={saving}
            onChange={(event) => {
              setCredentialAction(event.target.value as CredentialAction);
              // A typed key does not outlast a change of the action: going from "replace" to
              // "keep" and back starts with an empty field.
              setApiKey('');
              probe.invalidate();
            }}
          >
            <option value="keep">{t('Keep saved key')}</option>
            <option value="replace">{t('Replace saved key')}</option>
            <option value="remove">{t('Remove saved key')}</option>
          </select>
        </Field>
      )}
      {credentialAction === 'replace' && (
        <Field label={t('API key')} hint={t('Leave blank only when the server does not require authentication.')}>
          <input
            type="password"
            className="field"
            aria-label={t('API key')}
            placeholder={t('vLLM: pass through; Ollama: leave blank')}
            autoComplete="off"
            value={apiKey}
            disabled={saving}
            onChange={(event) => {
              setApiKey(event.target.value);
              probe.invalidate();
            }}
          />
        </Field>
      )}
      <section className="settings-dialog-models" aria-label={t('Models')}>
        <header>
          <h3>{t('Models')}</h3>
          <button
            type="button"
            className="button is-small"
            disabled={saving || probe.pending}
            onClick={() =>
              probe.start({
                baseUrl: baseUrl.trim(),
                ...(key && { apiKey: key }),
                ...(original && { providerId: original.providerId }),
                credentialAction,
              })
            }
          >
            {t(probe.pending ? 'Detecting…' : 'Detect models')}
          </button>
        </header>
        {probe.failure && <ProbeFailure {...probe.failure} />}
        <ModelChecklist
          probed={probe.models}
          selected={models}
          disabled={saving}
          onToggle={toggle}
          onManualAdd={(text) => {
            const id = text.trim();
            // Without the check for has, entering the id of a selected model by hand would remove
            // it, as toggle works both ways. Blank input is ignored.
            if (id && !has(id)) toggle(id);
          }}
        />
        <p className="hint">
          {t('Tool calling is required. Smaller models (< 7B) often do not emit OpenAI-style function calls cleanly.')}
        </p>
      </section>
      {error && (
        <p className="error-text" role="alert">
          {t(error)}
        </p>
      )}
    </Dialog>
  );
}

interface FieldProps {
  label: string;
  /** Gives way to an error. */
  hint?: string;
  error?: string | undefined;
  children: ReactNode;
}

/**
 * The label wraps its control, so a click on the text reaches the field without an id. Texts are
 * shown as they come and have to be translated by the caller.
 */
function Field({ label, hint, error, children }: FieldProps) {
  return (
    <label className="label">
      {label}
      {children}
      {error ? <small className="error-text">{error}</small> : hint && <small className="hint">{hint}</small>}
    </label>
  );
}

function ProbeFailure({ error, reason }: ProbeRefusal) {
  const { t } = useI18n();
  // If the reason has advice, that becomes the main line and the error moves below it as a hint.
  // Without a reason or advice, the error stands alone.
  const advice = reason && adviceForProbeFailure[reason];
  return (
    <div role="alert">
      <p className="error-text">{t(advice ?? error)}</p>
      {advice && <p className="hint">{t(error)}</p>}
    </div>
  );
}
