/**
 * Runs in a frame without an origin and draws Word documents there. Whoever wrote them chose all that is read here: the
 * window takes a finished page only when it was laid out once without harm.
 */
import { Unreadable } from './unreadable.ts';
import { buildWordDocument } from './word-document.ts';
import type { DrawRequest, Drawn } from './word-frame.ts';
import { layOutInTurns } from './word-turns.ts';

addEventListener('message', ({ ports: [window] }) => {
  if (!window) return;
  let page = '';
  const tell = (answer: Drawn | string) => window.postMessage(answer);
  const draw = async ({ bytes, undrawn, isPrinted = false }: DrawRequest) => {
    page = await buildWordDocument(bytes, undrawn, { isPrinted });
    const slowest = isPrinted ? 0 : layOut(page);
    tell({ length: page.replaceAll(/data:[^"')]*/g, '').length, slowest });
  };
  window.onmessage = ({ data }: MessageEvent<DrawRequest | 'page'>) => {
    if (data === 'page') {
      tell(page);
      page = '';
    } else {
      draw(data).catch((failure: unknown) =>
        tell(failure instanceof Unreadable ? { reason: failure.reason } : { message: String(failure) }),
      );
    }
  };
});

/** As the window will do it. Answers the longest time for which that will hold it up, in milliseconds. */
function layOut(html: string): number {
  const page = new DOMParser().parseFromString(html, 'text/html');
  page.body.dataset['fitted'] = 'true';
  const times = [performance.now()];
  document.documentElement.replaceChildren(...page.documentElement.childNodes);
  document.body.getBoundingClientRect();
  times.push(performance.now());
  for (const _ of layOutInTurns(document)) times.push(performance.now());
  document.documentElement.replaceChildren();
  return Math.max(...times.slice(1).map((time, index) => time - times[index]!));
}
