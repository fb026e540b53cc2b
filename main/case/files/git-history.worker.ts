/*
 * Answers four kinds of request on a version repository by handing each input to the matching
 * function. The casts check nothing at run time, so the sender must pair each method with its
 * input shape.
 */
import {
  type GitCheckpointInput,
  type GitVersionsInput,
  laterHead,
  publishHead,
  storeVersions,
  writeCheckpoint,
} from './history/checkpoints.ts';
import { serveRequests } from '../../../base/serve-requests.ts';

serveRequests((method, input) => {
  switch (method) {
    case 'checkpoint':
      return writeCheckpoint(input as GitCheckpointInput);
    case 'store':
      return storeVersions(input as GitVersionsInput);
    case 'later':
      return laterHead(input as { gitdir: string; oid: string | undefined });
    case 'publish':
      return publishHead(input as { gitdir: string; oid: string });
    default:
      throw new Error('无效的版本操作');
  }
});
