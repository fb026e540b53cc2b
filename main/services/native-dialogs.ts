let openDialogs = 0;

/** Runs what shows a file dialog. While one is open, nothing that restarts the application may begin. */
export async function withNativeDialog<Result>(operation: () => Promise<Result>): Promise<Result> {
  openDialogs++;
  try {
    return await operation();
  } finally {
    openDialogs--;
  }
}

export function hasNativeDialog(): boolean {
  return openDialogs > 0;
}
