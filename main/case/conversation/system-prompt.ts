import { executionPolicy } from '../../../common/case.ts';
import { currentDocuments } from '../agent/current-documents.ts';
import type { ProjectCaseContext } from '../owners/owner-context.ts';
import { CASE_CONTEXT_LABEL, EXECUTION_INSTRUCTIONS, LEGAL_SYSTEM } from '../agent/policy/instructions.ts';
import { graphCapabilityContext } from '../agent/tools/graph-capability.ts';
import type { GraphView } from './graph-view.ts';

/** With some thousand names more, many models would have no room left for the question. */
const mostDocuments = 1000;
const mostFacts = 60;
const mostArtifacts = 20;
const mostOtherFiles = 50;

/** What the agent is told when it has no case to work on: the reason, so that it can tell the lawyer. */
export function promptWithoutCase(systemPrompt: string, unavailable: string): string {
  const state = { graph: graphCapabilityContext(false), unavailable };
  return `${systemPrompt}\n${LEGAL_SYSTEM}\n${JSON.stringify(state)}`;
}

export function promptWithCase(
  systemPrompt: string,
  { snapshot, notice, otherFiles }: ProjectCaseContext,
  graphView: GraphView | undefined,
): string {
  const { name, parties, position, objective } = snapshot;
  const documents = currentDocuments(snapshot);
  const earlier = documents.length - mostDocuments;
  const facts = snapshot.facts.filter(({ kind, history }) => kind === 'confirmed' || history.length > 0);
  const state = {
    executionPolicy: executionPolicy(snapshot),
    name,
    parties,
    position,
    objective,
    graph: graphView?.description ?? graphCapabilityContext(false),
    // What can be searched, and what can't be read: a version that was replaced would be a second document.
    documents: documents.slice(-mostDocuments).map(({ document, name, category }) => ({
      name,
      status: document.status,
      category,
    })),
    earlierDocuments:
      earlier > 0
        ? `另有 ${earlier} 份较早的文件未在此列出：case_search 同样查得到，read_case_file 可逐页列出。`
        : undefined,
    facts: facts.slice(-mostFacts),
    artifacts: snapshot.artifacts.slice(-mostArtifacts).map(({ id, kind, title }) => ({ id, kind, title })),
    folderNotice: notice,
    otherFiles: otherFiles?.length ? otherFiles.slice(0, mostOtherFiles) : undefined,
  };
  return `${systemPrompt}\n\n${LEGAL_SYSTEM}\n${EXECUTION_INSTRUCTIONS}\n${CASE_CONTEXT_LABEL}\n${JSON.stringify(state)}`;
}
