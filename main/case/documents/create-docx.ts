import { isForOthers, type ArtifactRecord, type Matter } from '../../../common/case.ts';
import { documentJobs } from './document-jobs.ts';
import { resultWords } from './result-words.ts';

/** A result as a Word document. */
export async function createDocx(matter: Matter, artifact: ArtifactRecord): Promise<Uint8Array> {
  // With the reader of Markdown, for which no start should wait.
  const { readableBody } = await import('./readable-body.ts');
  return documentJobs.buildDocx({
    title: artifact.title,
    subtitle: isForOthers(artifact) ? '' : resultWords(artifact).subtitle(matter),
    body: readableBody(matter, artifact),
    platform: process.platform,
  });
}
