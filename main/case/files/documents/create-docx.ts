import type { ArtifactRecord, Matter } from '../../../../common/case.ts';
import { documentThreads } from './document-threads.ts';
import { readableBody } from './readable-body.ts';

/** A result as a Word document. */
export async function createDocx(matter: Matter, artifact: ArtifactRecord): Promise<Uint8Array> {
  return documentThreads.buildDocx({
    title: artifact.title,
    subtitle: `${matter.name} · ${matter.position}`,
    body: readableBody(matter, artifact),
    platform: process.platform,
  });
}
