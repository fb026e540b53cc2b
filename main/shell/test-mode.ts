/** On when tests drive the program; "background" keeps it from showing anything. */
export function readAppTestMode(env: NodeJS.ProcessEnv = process.env): 'foreground' | 'background' | undefined {
  const mode = env['CORVELANE_TEST_MODE'];
  return mode === 'foreground' || mode === 'background' ? mode : undefined;
}

/** Automation that must not disturb whoever sits at the machine. */
export function hidesAutomatedWindows(environment: NodeJS.ProcessEnv = process.env): boolean {
  return environment['CORVELANE_TEST_HIDE_UI'] === '1' || environment['CORVELANE_TEST_MODE'] === 'background';
}
