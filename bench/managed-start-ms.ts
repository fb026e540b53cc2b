import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CredentialStore } from '../runtime-driver/src/config.ts';
import { startManagedService } from '../tests/support/managed-service.ts';
import { assertDisplay, launch } from './launch.ts';
import { median } from './median.ts';

const rounds = 9;

/** How much later the first page is painted when the firm's service accepts connections and never answers. */
export async function measure(): Promise<number> {
  assertDisplay();
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const service = await startManagedService();
  await service.goAway('hang');
  const times: Record<'with' | 'without', number[]> = { with: [], without: [] };
  try {
    // The first round of each fills its profile and doesn't count.
    for (let round = 0; round <= rounds; round++) {
      for (const kind of ['with', 'without'] as const) {
        const home = join(folder, kind, 'home');
        // Written by another program, so the service has to be asked whose it is.
        new CredentialStore(home).transaction((data) => {
          data.accounts[service.url] = { lin: { accessToken: `${round}`, refreshToken: `${round}` } };
        });
        const time = await launch('npm', ['start'], join(folder, kind, 'data'), {
          CORVELANE_USER_DATA_DIR: join(folder, kind, 'data'),
          CORVELANE_HOME: home,
          CORVELANE_TEST_MODE: 'foreground',
          CORVELANE_SERVICE_URL: kind === 'with' ? service.url : '',
        });
        if (round > 0) times[kind].push(time);
      }
    }
  } finally {
    await service.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  console.error(`managed-start-ms: ${median(times.with).toFixed(0)} ms against ${median(times.without).toFixed(0)} ms`);
  return median(times.with) - median(times.without);
}
