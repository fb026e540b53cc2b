/**
 * Takes a place for this window until its page is gone, however that ends. False when another window has it: what lies
 * there is still being written.
 */
export function holdForWindow(place: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(place, { ifAvailable: true }, (lock) => {
        resolve(lock !== null);
        return lock && new Promise(() => {});
      })
      .catch(reject);
  });
}
