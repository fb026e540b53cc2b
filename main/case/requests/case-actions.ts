/*
 * Maps case requests onto the owner's store, files, workflow and policy, or onto helpers that also
 * need the side. The owner is read from the request at hand, not captured when the table is built.
 * Changes that others should hear of pass their promise through telling, which hands it to
 * publishing with the request and the case id. Plain reads go straight back to whoever asked.
 */
import { listFileApplications, openFileApplication } from '../../services/file-applications.ts';
import { parseDocument } from '../documents/parse-document.ts';
import type { Recognise, TellPage } from '../documents/recognise-pages.ts';
import type { DocumentParser } from '../record/matter-store.ts';
import { ScanNotice } from '../files/scan-folder.ts';
import { type CaseRequest, type CaseSide, publishing } from '../owners/case-side.ts';
import { createDemo } from '../owners/demo-case.ts';
import { citedSource } from './cited-source.ts';
import { resolveConversationFile } from './conversation-file.ts';
import { copyFile, exportArtifact, exportHandoff, printVersion } from './exports.ts';
import { graphActions } from './graph-actions.ts';
import { importFiles, whileImporting } from './import-materials.ts';
import { caseOfProject, linkProject, listCases, updateProject } from './project-actions.ts';
import type { CaseActions } from './case-action-types.ts';

/** What answers each request about the cases of one owner. */
export function caseActions(side: CaseSide): CaseActions {
  const { shell } = side;
  // Takes a promise, not a function: the work has already begun when publishing gets it.
  const telling = <Result>(request: CaseRequest, id: string, work: Promise<Result>) =>
    publishing(side, request, id, work);

  // The graph handlers are spread in first, so a key of the same name further down would replace
  // theirs.
  return {
    ...graphActions(side),

    list: ({ owner }) => listCases(owner),
    get: ({ owner }, id) => owner.store.get(id),
    create: ({ owner }, input) => owner.store.create(input),

    project: ({ owner }, workspaceId) => caseOfProject(side, owner, workspaceId),
    linkProject: (request, ...args) => linkProject(side, request, ...args),
    updateProject: (request, ...args) => updateProject(side, request, ...args),
    async mutateProjectEntry({ owner }, workspaceId, mutation) {
      // The request names a workspace while the files work by case id, so the case is looked up
      // first; if that fails, nothing is mutated.
      const { id } = await caseOfProject(side, owner, workspaceId);
      return owner.files.mutateProjectEntry(id, mutation, (path) => shell.moveToTrash(path));
    },

    async syncFiles({ owner }, id) {
      const { files } = owner;
      try {
        const matter = await files.sync(id);
        // Watches the matter that sync returned, not one read before it, so that the watch starts
        // from the folder as just scanned.
        side.watchers.watch(matter, files);
        return matter;
      } catch (error) {
        // The folder was read all the same; only who asked is told what the matter is.
        if (error instanceof ScanNotice) side.watchers.watch(error.matter, files);
        // Thrown on in both cases: a notice reaches the asker after the watch is set, and another
        // error leaves the watchers as they were.
        throw error;
      }
    },
    importFiles: (request, ...args) => importFiles(side, request, ...args),
    retryDocument: (request, id, documentId) =>
      whileImporting(side, () => {
        const { store, workflow, files } = request.owner;
        // Progress is published but not stored. The matter is read anew for each call, so changes
        // made during a long recognition are not hidden behind an old copy, and only the document
        // being retried gets the recognising value.
        const tell: TellPage = async (recognising) => {
          const matter = await store.get(id);
          const documents = matter.documents.map((one) => (one.id === documentId ? { ...one, recognising } : one));
          files.publish({ ...matter, documents });
        };
        const read: Recognise = (image, mimeType) => workflow.ocr(id, image, mimeType);
        // Ties the pieces together: the store is given parse, which passes read for the pictures
        // and tell for the progress on to parseDocument.
        const parse: DocumentParser = (path, document) => parseDocument(path, document, read, tell);
        return telling(request, id, store.retryDocument(id, documentId, parse, files.publish));
      }),

    resolveFile: (request, ...args) => resolveConversationFile(side, request, ...args),
    resolveHistoricalReference: ({ owner }, id, reference) => owner.files.resolveHistoricalReference(id, reference),
    source: ({ owner }, ...args) => citedSource(owner, ...args),
    previewFile: ({ owner }, id, ref) => owner.files.preview(id, ref),

    fileHistory: ({ owner }, id, filter) => owner.files.history(id, filter),
    previewFileRestore: ({ owner }, id, ref) => owner.files.previewRestore(id, ref),
    previewOrganizationUndo: ({ owner }, id, taskId) => owner.files.previewUndo(id, taskId),
    applyFileRestore: (request, id, token, fileIds) =>
      telling(request, id, request.owner.files.applyRestore(id, token, fileIds)),

    // A single edit travels as a list of one, because editAll takes a list. Without a passage the
    // key is left out altogether instead of being set to undefined.
    editFile: (request, id, ref, quote, replacement, passage) =>
      telling(
        request,
        id,
        request.owner.files.editAll(id, ref, [{ quote, replacement, ...(passage !== undefined && { passage }) }]),
      ),
    applyWaiting: (request, id, ref) => telling(request, id, request.owner.files.applyWaiting(id, ref)),
    updateFile: (request, id, fileId, details) => telling(request, id, request.owner.files.update(id, fileId, details)),
    reviewFile: (request, id, ref, action) => telling(request, id, request.owner.files.review(id, ref, action)),
    saveWorkpaper: (request, id, input) => telling(request, id, request.owner.files.saveWorkpaper(id, input)),
    categorizeDocument: (request, id, documentId, category) =>
      telling(request, id, request.owner.store.categorizeDocument(id, documentId, category)),
    updateFact: (request, id, factId, text, kind) =>
      telling(request, id, request.owner.store.updateFact(id, factId, text, kind)),
    saveArtifact: (request, id, artifactId, body, reviewed) =>
      telling(request, id, request.owner.store.saveArtifact(id, artifactId, body, reviewed)),

    // The working path is awaited before the shell is involved, so a reference that cannot be
    // resolved opens nothing.
    openFile: async ({ owner }, id, ref, applicationId) =>
      openFileApplication(shell, await owner.files.workingPath(id, ref), applicationId),
    async fileApplications({ owner }, id, ref) {
      // Awaited only for its failure: the list does not depend on the file, but a reference that
      // cannot be located must not get one.
      await owner.files.locate(id, ref);
      return listFileApplications();
    },
    revealFile: async ({ owner }, id, ref) => shell.revealInFolder(await owner.files.workingPath(id, ref)),
    copyFile: (request, ...args) => copyFile(side, request, ...args),
    exportHandoff: (request, ...args) => exportHandoff(side, request, ...args),
    exportArtifact: (request, ...args) => exportArtifact(side, request, ...args),
    printVersion: (request, ...args) => printVersion(side, request, ...args),

    run: ({ owner }, id, kind, instruction) => owner.workflow.start(id, kind, instruction),
    cancel: ({ owner }, id) => owner.workflow.cancel(id),
    rewrite: ({ owner }, id, ...selection) => owner.workflow.rewrite(id, ...selection),
    demo: ({ owner }, variant) => createDemo(owner.store, variant),

    setExecutionPolicy: ({ owner }, id, policy) => owner.policy.update(id, policy),
    approveExecutionStage: ({ owner }, id, stageId) => owner.policy.approveStage(id, stageId),
  };
}
