import type { ArtifactRecord, Matter } from '../../../../common/case.ts';
import { documentJobs } from './document-jobs.ts';
import { readableBody } from './readable-body.ts';

/** A result as a Word document. */
export async function createDocx(matter: Matter, artifact: ArtifactRecord): Promise<Uint8Array> {
  return documentJobs.buildDocx({
    title: artifact.title,
    subtitle: `${matter.name} · ${matter.position}`,
    body: readableBody(matter, artifact),
    platform: process.platform,
  });
}
