import { join } from 'node:path';
import type { Matter } from '../../common/case.ts';
import { createLocalAccount } from '../../main/case/account/case-account.ts';
import { AgentExecutionPolicyService } from '../../main/case/agent/policy/execution-policy.ts';
import { LegalWorkflow } from '../../main/case/agent/runs/legal-workflow.ts';
import { caseFiles } from '../../main/case/files/case-files.ts';
import { MatterStore } from '../../main/case/record/matter-store.ts';
import { createTestDriver, partsFor } from '../../runtime-driver/src/testing/test-driver.ts';

/** The cases under `root` with a model that works on them, as after a start of the program. */
export async function openRuns(root: string, baseUrl: string, publish: (matter: Matter) => void = () => undefined) {
  const store = new MatterStore(join(root, 'store'));
  await store.initialize();
  const files = caseFiles(store, publish);
  const { driver, end } = await createTestDriver(partsFor({ origin: baseUrl, baseUrl }, 'chat'));
  const workflow = new LegalWorkflow({
    store,
    driver,
    publish,
    graph: undefined,
    account: createLocalAccount(),
    policy: new AgentExecutionPolicyService(store, publish),
    selection: async () => ({}),
  });
  return { store, files, workflow, end };
}

/** Has one result after the other written until the process is killed. `kept` hears of each once it may be relied on. */
export async function runWithoutEnd(root: string, id: string, baseUrl: string, kept: (artifactId: string) => void) {
  const { store, workflow } = await openRuns(root, baseUrl, ({ artifacts }) => {
    for (const artifact of artifacts) kept(artifact.id);
  });
  for (;;) {
    await workflow.start(id, 'draft', '起草意见');
    while ((await store.get(id)).runs.at(-1)?.status === 'running' || workflow.busy) {
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }
}
