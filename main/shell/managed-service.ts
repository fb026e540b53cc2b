import type { ConfigurationStore } from '../../runtime-driver/src/types.ts';

const DEVELOPMENT_SERVICE_URL = 'http://localhost:3000';

/** Used when neither the environment nor the configuration names a service. */
export function defaultServiceUrl(
  build: { packaged: boolean; serviceUrl: string },
  env: NodeJS.ProcessEnv = process.env,
): string {
  return env['CORVELANE_DEFAULT_SERVICE_URL'] ?? (build.packaged ? build.serviceUrl : DEVELOPMENT_SERVICE_URL);
}

/**
 * Settles which managed service the application uses, in `CORVELANE_SERVICE_URL`, where everything else reads it. An
 * empty value is an answer too: the firm's users choose their models themselves. An address that came from the
 * environment or the build is kept in the user's configuration.
 */
export function settleManagedServiceUrl(
  configStore: ConfigurationStore,
  defaultUrl: string,
  env: NodeJS.ProcessEnv = process.env,
): void {
  const service = configStore.read().values['service'] as { url?: unknown } | undefined;
  const configured = typeof service?.url === 'string' ? service.url : undefined;
  const address = env['CORVELANE_SERVICE_URL'] ?? configured ?? defaultUrl;
  env['CORVELANE_SERVICE_URL'] = address;
  if (address === '' || address === configured) return;
  // Read anew: a file that can't be read whole must not be written.
  if (configStore.read().diagnostics.some(({ severity }) => severity === 'error')) return;
  configStore.patch('user', { service: { url: address } });
}
