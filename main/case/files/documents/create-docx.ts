/*
 * Gathers title, subtitle and cited body of a result and has them built into a Word file by the
 * process kept for waiting users, apart from imports.
 */
import type { ArtifactRecord, Matter } from '../../../../common/case.ts';
import { documentJobs } from './document-jobs.ts';
import { readableBody } from './readable-body.ts';
import { resultWords } from './result-words.ts';

/** A result as a Word document. */
export async function createDocx(matter: Matter, artifact: ArtifactRecord): Promise<Uint8Array> {
  return documentJobs.buildDocx({
    title: artifact.title,
    subtitle: resultWords(artifact).subtitle(matter),
    body: readableBody(matter, artifact),
    platform: process.platform,
  });
}
