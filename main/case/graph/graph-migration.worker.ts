import { serveRequests } from '../../../base/serve-requests.ts';
import { migrateCases, type MigrationOrder } from './migrate-cases.ts';

// Reading, comparing and seeding many cases keeps a processor busy for minutes.
serveRequests((_, order) => migrateCases(order as MigrationOrder));
