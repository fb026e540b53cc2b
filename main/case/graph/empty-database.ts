import { existsSync } from 'node:fs';
import { mkdir, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { syncDirectory } from '../../../base/atomic-json.ts';
import { patiently } from '../../../base/patiently.ts';
import { databasePath } from './database-path.ts';
import { GraphWorkerClient } from './graph-worker-client.ts';
import { hasLegacyCases } from './legacy-cases.ts';

/**
 * A program that ends between making the database and storing the first case leaves one that holds nothing. It would
 * count as the owner's graph, and his cases from before could neither be changed nor moved into it. So it goes into the
 * folder `place`; one that holds anything, or can't be looked into, stays.
 */
export async function setEmptyDatabaseAside(ownerRoot: string, place: string): Promise<void> {
  const path = databasePath(ownerRoot);
  if (!existsSync(path)) return;
  try {
    if (!(await hasLegacyCases(ownerRoot)) || !(await isEmpty(path))) return;
    await mkdir(place, { recursive: true });
    const target = join(place, 'graph');
    await patiently(() => rename(dirname(path), target));
    await syncDirectory(dirname(path));
    console.warn(`[case-graph] a database without any case was set aside: ${target}`);
  } catch (error) {
    console.error('[case-graph] it could not be found out whether the database is empty; it stays', error);
  }
}

async function isEmpty(path: string): Promise<boolean> {
  const client = new GraphWorkerClient(path);
  try {
    return await client.call('isEmpty', []);
  } finally {
    await client.close();
  }
}
