import { onTestFinished } from 'vitest';
import { openCasesWith, temporaryFolder } from '../testing/open-case.ts';
import { CaseGraphService } from './case-graph-service.ts';

// Everything that the case files promise holds with a graph too.
openCasesWith(async () => {
  const graph = new CaseGraphService(await temporaryFolder(), 'local');
  onTestFinished(() => graph.close());
  return graph;
});
await import('../files/case-files.test.ts');
