/** A listener that fails must keep neither the others from the news nor the action from its end. */
export function tell(what: string, deliver: () => void): void {
  try {
    deliver();
  } catch (error) {
    console.error(`[app-store] ${what} listener failed`, error);
  }
}

export function deliverFirst(what: string, deliver: () => Promise<void>): void {
  deliver().catch((error: unknown) => {
    console.error(`[app-store] first delivery to a ${what} listener failed`, error);
  });
}
