import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Matter } from '../../../common/case.ts';
import type { TaskSessionOptions } from '../../../runtime-driver/src/task-session.ts';
import { loadEffectiveModelSettingsForWorkspace, sessionOptionsOf } from '../../store/model-settings.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import { folderIdentities } from '../files/available-path.ts';
import { caseFiles } from '../files/case-files.ts';
import { writeAllOwed } from '../files/write-owed.ts';
import type { CaseGraphOperations } from '../record/case-graph.ts';
import { MatterStore, type ReportMatter } from '../record/matter-store.ts';
import type { CaseSide } from './case-side.ts';
import { casesAbove } from './cases-above.ts';
import { publishActivation } from './graph-activation.ts';
import { databasePath } from '../graph/database-path.ts';
import { graphOwnerRoot, type OwnerCaseContext } from './owner-context.ts';
import { AgentExecutionPolicyService } from '../agent/policy/execution-policy.ts';
import { LegalWorkflow } from '../agent/runs/legal-workflow.ts';

/** What takes longer to be written into the cases' folders goes on beside everything else. */
const LONGEST_WRITING_MS = 2000;

/** Opens the cases of an owner, and first the case graph that was asked for before the program started. */
export async function openOwnerContext(side: CaseSide, ownerId: string, startupAt: string): Promise<OwnerCaseContext> {
  const root = graphOwnerRoot(side.root, ownerId);
  const tell = () => publishActivation(side);
  // The windows would go on asking for the restart that has just been.
  const onBegin = () => void tell().catch(console.error);
  await side.graphs?.prepareGraphActivation(root, ownerId, { startupAt, onBegin });
  await tell();
  const graph = await openGraph(side, root, ownerId);
  try {
    const store = new MatterStore(root, graph);
    const interrupted = await store.initialize();
    if (graph) await takeBackRights(graph, interrupted, ownerId);
    store.identifyFolders(folderIdentities).catch(console.error);
    // A drive that doesn't answer keeps no case shut.
    await Promise.race([writeAllOwed(store), delay(LONGEST_WRITING_MS, undefined, { ref: false })]);
    const publish: ReportMatter = (matter) => side.publish('onChanged', matter);
    const files = caseFiles(store, publish);
    files.projectEntryMoved = (matter, fromPath, toPath) => {
      if (side.account.ownerId !== ownerId) return;
      for (const { id: workspaceId, path } of side.application.state.workspaces) {
        if (resolve(path) !== matter.projectPath) continue;
        side.publish('onProjectEntryMoved', { workspaceId, matterId: matter.id, fromPath, toPath });
      }
    };
    side.watchers.keepWriting(files);
    const policy = new AgentExecutionPolicyService(store, publish, (id) => casesAbove(side.application, store, id));
    const { account, driver } = side;
    const selection = (matter: Matter) => modelOf(side.application, matter);
    const workflow = new LegalWorkflow({ store, graph, driver, account, policy, publish, selection });
    return { ownerId, store, files, policy, graph, workflow };
  } catch (error) {
    // The next attempt opens it anew, which it would refuse while this one is there.
    if (graph) {
      await graph.close().catch(() => undefined);
      side.openGraphs.delete(graph);
    }
    throw error;
  }
}

/** A run takes back at its end what it was allowed; one that was killed with the program could not. */
async function takeBackRights(
  graph: CaseGraphOperations,
  interrupted: readonly string[],
  accountId: string,
): Promise<void> {
  for (const id of interrupted) {
    try {
      const ofRuns = (await graph.grants(id)).filter(({ agentId }) => agentId !== undefined);
      for (const grant of ofRuns) await graph.revoke(id, grant.id, { kind: 'human', id: grant.createdBy, accountId });
    } catch (error) {
      console.error(`[case-graph] the rights of an interrupted run could not be taken back in the case ${id}`, error);
    }
  }
}

async function openGraph(side: CaseSide, root: string, ownerId: string): Promise<CaseGraphOperations | undefined> {
  if (!(await side.graphs?.caseGraphEnabled(root))) return undefined;
  const restored = (from: Date) => {
    const when = from.toLocaleString('sv').slice(0, 'yyyy-mm-dd hh:mm'.length);
    const message = `The database of your cases was damaged. Your cases are as they were at ${when}; do again what came after. The damaged file is kept: ${databasePath(root)}.damaged`;
    side.application.addDiagnostics([{ scope: 'application', message }]);
  };
  const graph = side.graphs!.open(root, ownerId, () => side.account.ownerId === ownerId, restored);
  side.openGraphs.add(graph);
  return graph;
}

/** The model that the settings of the case's own project name: a firm may keep a case to a model in the house. */
async function modelOf(
  application: DesktopAppStore,
  { projectPath }: Matter,
): Promise<Pick<TaskSessionOptions, 'model' | 'thinkingLevel'>> {
  const own = application.state.workspaces.find(({ path }) => resolve(path) === projectPath);
  // Without a project the user's own settings count, and never those of another one.
  const settings = own && (await loadEffectiveModelSettingsForWorkspace(application, own.id));
  if (settings?.noDefaultBecause) throw new Error(settings.noDefaultBecause);
  const options = settings && sessionOptionsOf(settings);
  return {
    ...(options?.initialModel && { model: options.initialModel }),
    ...(options?.initialThinkingLevel && { thinkingLevel: options.initialThinkingLevel }),
  };
}
