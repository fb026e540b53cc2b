/*
 * Floods the terminal panel for three seconds, presses Ctrl+C and waits for the echoed `^C`, five
 * times over, and returns the median in milliseconds.
 */
import { pressWithControl } from '../tests/support/start-thread.ts';
import { openTerminal, waitForText } from './open-terminal.ts';

const ROUNDS = 5;

/** From Ctrl+C under an endless `yes` to the `^C` in the panel. */
export async function measure(): Promise<number> {
  const { page, run, end } = await openTerminal();
  try {
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // The typed line holds no `42`, so seeing it proves that `yes` is already printing.
      await run('clear; yes $((40 + 2))', '42');
      await new Promise((resolve) => setTimeout(resolve, 3000));
      const start = performance.now();
      await pressWithControl(page, 'c');
      await waitForText(page, '^C');
      times.push(performance.now() - start);
    }
    console.error(`terminal-stop-ms: ${times.map((time) => time.toFixed(0)).join(', ')}`);
    return times.toSorted((one, other) => one - other)[ROUNDS >> 1]!;
  } finally {
    await end();
  }
}
