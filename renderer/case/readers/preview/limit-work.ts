/**
 * A file made to keep its reader busy for ever ends here. The slowest honest scans take a few seconds, and many times that on
 * a computer that is busy with other work.
 */
const patience = 60;

/** Ends work that takes too long. Answers what takes the limit away. */
export function limitWork(end: () => void): () => void {
  let seconds = 0;
  const timer = setInterval(() => {
    // Nothing is drawn in a window that nobody sees, so that time doesn't count.
    if (!document.hidden) seconds++;
    if (seconds < patience) return;
    clearInterval(timer);
    end();
  }, 1000);
  return () => clearInterval(timer);
}
