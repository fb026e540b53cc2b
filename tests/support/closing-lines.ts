import type { Reporter, TestCase, TestModule } from 'vitest/node';

/** Ends a run with what isn't seen among its dots, and with the line that other programs read. */
export default class ClosingLines implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], unhandledErrors: readonly unknown[] = []): void {
    const lines = closingLines(modules, unhandledErrors.length);
    // After all that others have to say.
    setImmediate(() => console.log(lines.join('\n')));
  }
}

function closingLines(modules: readonly TestModule[], unhandledErrors: number): string[] {
  const tests = modules.flatMap((module) => [...module.children.allTests()]);
  const count = { passed: 0, failed: 0, skipped: 0, pending: 0 };
  for (const test of tests) count[test.result().state]++;
  const notRun = modules.filter(couldNotRun).map(({ relativeModuleId }) => `Could not run: ${relativeModuleId}`);
  const failed = count.failed + notRun.length + unhandledErrors;
  return [
    ...tests.filter((test) => test.diagnostic()?.flaky).flatMap(describeFurtherTry),
    ...notRun,
    `${count.passed} passed, ${failed} failed, ${count.skipped + count.pending} skipped`,
  ];
}

/** It failed, and none of its tests did: they were never reached. */
function couldNotRun(module: TestModule): boolean {
  const state = module.state();
  const isUnfinished = state === 'queued' || state === 'pending';
  return isUnfinished || (state === 'failed' && module.children.allTests('failed').next().done === true);
}

/** A machine that is busy elsewhere fails no unattended run, but such a test has a fault, and here it shows. */
function describeFurtherTry(test: TestCase): string[] {
  const [error] = test.result().errors ?? [];
  const tries = (test.diagnostic()?.retryCount ?? 0) + 1;
  return [
    `Passed at try ${tries} only: ${test.module.relativeModuleId} > ${test.fullName}`,
    ...(error ? [`  ${error.message.split('\n')[0]}`] : []),
  ];
}
