/** Asks the program, which answers for this dialog only. */
export async function ask(operation: string, input?: unknown): Promise<unknown> {
  const response = await fetch(`${location.pathname}/${operation}`, {
    method: 'POST',
    body: JSON.stringify(input ?? null),
  });
  if (!response.ok) throw new Error(`The dialog could not ask: ${operation}`);
  return response.json();
}

/** Starts work that nobody waits for; the program hears of its failure. */
export const run = (work: Promise<unknown>) => void work.catch(reportError);
