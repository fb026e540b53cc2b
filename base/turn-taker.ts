const maxTurnMs = 8;

export type TakeTurns = () => Promise<void> | undefined;

/** Lets everybody else have a turn whenever the work between two calls has added up to a while. */
export function turnTaker(): TakeTurns {
  let start = performance.now();
  return () => {
    if (performance.now() - start < maxTurnMs) return undefined;
    return new Promise((resolve) =>
      setImmediate(() => {
        start = performance.now();
        resolve();
      }),
    );
  };
}

/** Runs work that stops after every small step, and lets others have a turn in between. */
export async function inTurns<Result>(steps: Generator<undefined, Result>): Promise<Result> {
  const takeTurns = turnTaker();
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    await takeTurns();
  }
}
