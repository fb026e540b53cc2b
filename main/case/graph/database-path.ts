import { join } from 'node:path';

/** The file that holds all cases of one owner, in the folder of his cases. */
export const databasePath = (ownerRoot: string) => join(ownerRoot, 'graph', 'cases.lbug');
