import { join, posix } from 'node:path';
import { currentVersion, executionPolicy, type Matter } from '../../../common/case.ts';
import { fileLink } from '../../../common/links.ts';
import { replacedSources } from '../../../common/paper-sources.ts';
import { withoutSpareCopies } from '../../../common/spare-copies.ts';
import { waitingVersions } from '../../../common/waiting-changes.ts';
import { describeFact } from '../agent/tools/reading-tools.ts';
import { resolveCorvelaneHome } from '../../../runtime-driver/src/config.ts';
import { shortName } from '../files/notice-of-files.ts';
import { newestResults } from '../record/case-results.ts';
import { type CurrentDocument, currentDocuments } from '../agent/current-documents.ts';
import type { ProjectCaseContext } from '../owners/owner-context.ts';
import {
  CASE_CONTEXT_LABEL,
  CASE_RULES,
  EXECUTION_INSTRUCTIONS,
  LEGAL_SYSTEM,
  SAVE_OR_ANSWER,
} from '../agent/policy/instructions.ts';
import { graphCapabilityContext } from '../agent/tools/graph-capability.ts';
import type { GraphView } from './graph-view.ts';

/** With some thousand names more, many models would have no room left for the question. */
const mostDocuments = 1000;
const mostFacts = 60;
const mostArtifacts = 20;
const mostOtherFiles = 50;
/** Windows opens no longer ones. Whoever sent the folder could fill the whole question with them. */
const longestPath = 260;
const shown = (path: string) => shortName(path, longestPath);

/** What the agent is told when it has no case to work on: the reason, so that it can tell the lawyer. */
export function promptWithoutCase(systemPrompt: string, unavailable: string): string {
  const state = { graph: graphCapabilityContext(false), unavailable };
  return `${systemPrompt}\n${LEGAL_SYSTEM}\n${JSON.stringify(state)}`;
}

export function promptWithCase(
  systemPrompt: string,
  { snapshot, notice, notInCopy = [], otherFiles }: ProjectCaseContext,
  graphView: GraphView | undefined,
): string {
  const { name, parties, position, objective } = snapshot;
  const documents = currentDocuments(snapshot);
  const facts = snapshot.facts.filter(
    ({ kind, history, archived }) => !archived && (kind === 'confirmed' || history.length > 0),
  );
  const removed = withoutSpareCopies(snapshot.files ?? []).flatMap(({ role, missing, name }) =>
    role === 'material' && missing ? name : [],
  );
  // What isn't named here would pass for what isn't there.
  const lists = [
    [documents, mostDocuments, '份较早的文件未在此列出：case_search 同样查得到，read_case_file 可逐页列出'],
    [notInCopy, mostOtherFiles, '份 notInCopy 中的文件未在此列出'],
    [otherFiles ?? [], mostOtherFiles, '份 otherFiles 未在此列出：用 find 查找'],
    [facts, mostFacts, '条较早的事实未在此列出：用 case_search 查找，scope 为 facts'],
    [removed, mostOtherFiles, '份较早移走的材料未在此列出'],
  ] as const;
  const notListed = lists.flatMap(([all, most, what]) =>
    all.length > most ? `另有 ${all.length - most} ${what}` : [],
  );
  const state = {
    executionPolicy: executionPolicy(snapshot),
    name,
    parties,
    position,
    objective,
    graph: graphView?.description ?? graphCapabilityContext(false),
    // What can be searched, and what can't be read: a version that was replaced would be a second document.
    documents: documents.slice(-mostDocuments).map((paper) => describe(snapshot, paper)),
    notListed: notListed.length > 0 ? notListed : undefined,
    facts: facts.slice(-mostFacts).map((fact) => describeFact(snapshot, fact)),
    artifacts: newestResults(snapshot)
      .slice(-mostArtifacts)
      .map(({ id, kind, title }) => ({ id, kind, title })),
    folderNotice: notice,
    notInCopy:
      notInCopy.length > 0 ? { meaning: NOT_IN_COPY, files: notInCopy.slice(0, mostOtherFiles).map(shown) } : undefined,
    removed: removed.length > 0 ? removed.slice(-mostOtherFiles) : undefined,
    otherFiles: otherFiles?.length ? otherFiles.slice(0, mostOtherFiles).map(shown) : undefined,
  };
  return `${systemPrompt}\n\n${rules.join('\n')}\n${CASE_CONTEXT_LABEL}\n${JSON.stringify(state)}`;
}

/** Else old papers would pass for those of today. */
const NOT_IN_COPY =
  '本文件夹是工作副本，文件为案件上次提交时的版本。以下文件在案件主目录中此后有改动或新增，此处没有其现状。回答涉及这些文件时，须告知律师所依据的是较早的版本，或此处没有该文件。';

const rules = [LEGAL_SYSTEM, SAVE_OR_ANSWER, CASE_RULES, placeOfSkills(), EXECUTION_INSTRUCTIONS];

/** Without it a new skill ends up among the case's papers, where nobody finds it again. */
function placeOfSkills(): string {
  const place = join(resolveCorvelaneHome(), 'skills');
  return `律师要新建或修改技能时，写成 ${place} 下的“<技能名>/SKILL.md”，开头是 name 和 description；只用于本项目的，放在案件文件夹的 .corvelane/skills 下。技能不是案件材料，也不用 save_result 保存。`;
}

function describe(matter: Matter, { document, file, name, category, copies }: CurrentDocument) {
  const version = file && currentVersion(file);
  const folder = posix.dirname(file?.relativePath ?? '.');
  return {
    name,
    fileId: file?.id,
    ...(folder !== '.' && { folder: shown(folder) }),
    status: document.status,
    // Of a scan that waits, the status says all; its sentence is for the lawyer.
    error: document.status === 'failed' ? document.error : undefined,
    pictures: document.pictures,
    category,
    ...(version?.reviewedAt && { reviewed: true }),
    ...(version?.deliveredAt && { delivered: true }),
    ...(file && waitingVersions(matter, file).length > 0 && { changesWaiting: true }),
    // With a new one the agent also learns that somebody has changed the paper: what it read before may no longer hold.
    ...(version && file.role !== 'material' && { url: fileLink({ fileId: file.id, versionId: version.id }) }),
    ...(version && file.role === 'material' && version !== file.versions[0] && { versionId: version.id }),
    ...(copies.length > 0 && { copies }),
    ...(version && replacedSources(matter, file, version).size > 0 && { outdated: true }),
  };
}
