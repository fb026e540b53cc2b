import type { ArtifactRecord, Matter } from '../../../common/case.ts';
import { documentJobs } from './document-jobs.ts';
import { resultWords } from './result-words.ts';

/** A result as a Word document. */
export async function createDocx(matter: Matter, artifact: ArtifactRecord): Promise<Uint8Array> {
  const { subtitle, sources } = resultWords(artifact);
  // With the reader of Markdown, for which no start should wait.
  const { readableBody } = await import('./readable-body.ts');
  return documentJobs.buildDocx({
    title: artifact.title,
    subtitle: subtitle(matter),
    body: readableBody(matter, artifact),
    // What goes to a court ends with its signature.
    ...(artifact.kind === 'draft' && { appendix: sources }),
    platform: process.platform,
  });
}
