/** Rejects when the work takes longer than `seconds`: an extension that hangs must not hang a window or a run. */
export async function withinTime<Value>(work: Promise<Value>, seconds: number, deed: string): Promise<Value> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(`It did not ${deed} within ${seconds} seconds.`)), seconds * 1000);
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}
