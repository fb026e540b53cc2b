/*
 * Starts the program once with a large generated case graph and takes four figures in its window:
 * opening, selecting, searching and dragging. The graph is made as a list of changes, which the
 * page sends off in parts. All measurements share that window, so their order counts: the full
 * canvas is dragged before the search is measured, and the last search leaves the canvas empty for
 * the second drag, the baseline of the first.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { CaseGraphChange } from '../common/graph-records.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { startApp } from '../tests/support/app.ts';
import { offerUntilPainted } from './until-painted.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

export interface GraphViewTimes {
  /** From the press on the tab to the painted cards, for a graph that was seen before. */
  open: number;
  /** Late frames while the fullest page is dragged about, less those of an empty canvas, in percent. */
  slowFrames: number;
  /** From the last key in the search field to the painted result. */
  filter: number;
  /** From the press on a card to its details. */
  select: number;
}

let measured: Promise<GraphViewTimes> | undefined;

/** Taken once for all figures, since making the case takes longer than measuring it. */
export function graphViewTimes(): Promise<GraphViewTimes> {
  // Keeps the promise and not its result, so callers that come while the measurement runs share
  // it. A failure is kept as well: later calls in the same process get the same rejection.
  return (measured ??= measureView());
}

/**
 * 2,000 nodes with 4,000 relations. The first page is the fullest there can be: a hundred tasks, each in a stage of its
 * own, with a thousand relations among them.
 */
function largeCase(): CaseGraphChange[] {
  // Nodes come before relations in this list, because it is sent in parts and a relation names its
  // two ends by id.
  const changes: CaseGraphChange[] = [];
  const hundred = Array.from({ length: 100 }, (_, index) => index);
  const join = (kind: 'contains' | 'dependsOn' | 'relatedTo', from: string, to: string) =>
    changes.push({ op: 'createRelation', kind, from, to });
  for (const index of hundred) {
    const data = { title: `核对第 ${index + 1} 批设备的验收与付款`, status: 'active' } as const;
    changes.push({ op: 'createNode', kind: 'task', id: `task-${index}`, data });
  }
  for (const index of hundred) {
    changes.push({ op: 'createNode', kind: 'stage', id: `stage-${index}`, data: { title: `第 ${index + 1} 批设备` } });
  }
  for (let index = 0; index < 1799; index++) {
    const data = { title: `第 ${index + 1} 台设备于三月交付`, origin: 'record' } as const;
    changes.push({ op: 'createNode', kind: 'fact', id: `fact-${index}`, data });
  }
  for (const index of hundred) {
    join('contains', `stage-${index}`, `task-${index}`);
    // The check keeps ids from going below zero. Links run only to lower numbers, so they form no
    // circle: task 4 depends on 3, 2 and 1, task 8 also on 0. That makes 99 + 98 + 97 + 95 + 92 =
    // 481.
    for (const step of [1, 2, 3, 5, 8]) if (index >= step) join('dependsOn', `task-${index}`, `task-${index - step}`);
    // Wraps round at the end: stage 99 is related to tasks 0 to 3. No stage meets its own task
    // here, which it already contains.
    for (const step of [1, 2, 3, 4]) join('relatedTo', `stage-${index}`, `task-${(index + step) % 100}`);
  }
  // Counts changes, not relations: 1,999 of them make nodes. The loop above added 100 + 481 + 400
  // = 981 relations, so 3,019 more follow here, all between facts, which keeps them off the lines
  // among tasks and stages.
  for (let index = 0; changes.length < 1999 + 4000; index++) {
    join('relatedTo', `fact-${index % 1799}`, `fact-${(index * 7 + 1) % 1799}`);
  }
  return changes;
}

async function measureView(): Promise<GraphViewTimes> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const folder = join(root, 'case');
  await mkdir(folder);
  const app = await startApp({
    userDataDir: join(root, 'data'),
    home: join(root, 'home'),
    workspaces: [folder],
    env: { CORVELANE_LANGUAGE: 'zh-CN', CORVELANE_CASE_GRAPH_ENABLED: '1' },
  });
  try {
    const page = await app.page();
    await page.setViewport({ width: 1480, height: 980 });
    await page.evaluate(async (changes) => {
      const { workspaces } = await corvelaneApp.getState();
      const { id } = await legalApp.project(workspaces[0]!.id);
      // The 5,999 changes go out as 2,000, 2,000 and 1,999. The first part holds all nodes and one
      // relation, so both ends of a relation are there when it arrives.
      for (let start = 0; start < changes.length; start += 2000) {
        // Read again for each part, since the part before has changed the case and this one must
        // name the commit it builds on.
        const { commit: expectedCaseCommit } = await legalApp.graphSnapshot(id);
        const part = changes.slice(start, start + 2000);
        await legalApp.graphChange(id, { expectedCaseCommit, reason: '批量', changes: part });
      }
      await corvelaneApp.createSession({ workspaceId: workspaces[0]!.id });
    }, largeCase());
    // Has to come before the measurements, which call `window.untilPainted` in the page.
    await offerUntilPainted(page);
    await page.locator('::-p-xpath(//button[.="工作台"])').click();
    await page.locator('::-p-xpath(//*[@role="tab"][.="办理图"])').click();
    // Tasks and stages have 981 relations among them, so this waits until nearly all of their
    // lines are drawn.
    await page.waitForFunction(() => document.querySelectorAll('.react-flow__edge').length > 900);
    await pause(1000);
    const lines = await page.$$eval('.react-flow__edge', ({ length }) => length);
    const cards = await page.$$eval('.node', ({ length }) => length);
    console.error(`The fullest page: ${cards} cards, ${lines} lines`);
    // The awaits in the list run in order, so the two never overlap. Selecting ends with a press
    // on the graph's tab, which the drag needs.
    const [open, select] = [await measureOpen(page), await measureSelect(page)];
    const full = await lateWhileDragged(page);
    const filter = await measureFilter(page);
    const empty = await lateWhileDragged(page);
    console.error(`Late frames: ${full} % against ${empty} %`);
    // A difference in percentage points: 12 % against 2 % gives 10. It can fall below zero when
    // the empty canvas happens to do worse.
    return { open, select, filter, slowFrames: full - empty };
  } finally {
    await app.stop();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * Of five times the third smallest; of an even number the upper of the two in the middle, so also
 * the third of four. The list must not be empty.
 */
const middle = (times: readonly number[]) => times.toSorted((one, other) => one - other)[times.length >> 1]!;

async function measureOpen(page: Page): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    await page.locator('::-p-xpath(//*[@role="tab"][.="材料"])').click();
    await pause(300);
    times.push(
      await page.evaluate(() => {
        // Found before `untilPainted` is called, so that the lookup is no part of the press.
        const tab = [...document.querySelectorAll<HTMLElement>('[role=tab]')].find(
          (one) => one.innerText === '办理图',
        )!;
        return window.untilPainted(
          () => tab.click(),
          () => document.querySelector('.node')?.checkVisibility() ?? false,
        );
      }),
    );
    await pause(500);
  }
  return middle(times);
}

async function measureSelect(page: Page): Promise<number> {
  const times: number[] = [];
  // Nine different cards, since a second press on the same one would find its title in the
  // inspector already.
  for (let index = 10; index < 19; index++) {
    times.push(
      await page.evaluate((id) => {
        const card = document.querySelector<HTMLElement>(`.react-flow__node[data-id="${id}"]`)!;
        const title = card.querySelector('h3')!.textContent;
        return window.untilPainted(
          () => card.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 })),
          () => document.querySelector('.inspector h2')?.textContent === title,
        );
      }, `task-${index}`),
    );
    await pause(1000);
  }
  // What the cards opened takes half of the canvas.
  await page.locator('::-p-xpath(//*[@role="tab"][.="办理图"])').click();
  return middle(times);
}

async function measureFilter(page: Page): Promise<number> {
  const times: number[] = [];
  for (const [search, isFound] of [
    ['第 12 台', true],
    ['第 3', true],
    ['验收', true],
    ['第 40', true],
    ['没有这样的词', false],
  ] as const) {
    times.push(
      await page.evaluate(
        (search, isFound) => {
          const field = document.querySelector<HTMLInputElement>('.graph [type=search]')!;
          return window.untilPainted(
            () => {
              // React keeps its own record of what was assigned to `value`, and after a plain
              // assignment it would take the event below for no change and drop it. `setRangeText`
              // goes around that record.
              field.setRangeText(search, 0, field.value.length);
              field.dispatchEvent(new Event('input', { bubbles: true }));
            },
            () => {
              const titles = [...document.querySelectorAll('.node h3')].map((title) => title.textContent);
              // 200 cards are the page without a search, 100 tasks and 100 stages, and must not
              // pass for a result.
              return isFound
                ? titles.some((title) => title.includes(search)) && titles.length !== 200
                : titles.length === 0;
            },
          );
        },
        search,
        isFound,
      ),
    );
    await pause(600);
  }
  // Leaves out the search without a result: it is there to empty the canvas for the drag that
  // follows.
  return middle(times.slice(0, -1));
}

/** The share of frames, in percent, that come later than the screen could have shown them while the canvas is moved. */
async function lateWhileDragged(page: Page): Promise<number> {
  const box = await (await page.$('.react-flow__pane'))!.boundingBox();
  const [x, y] = [box!.x + 8, box!.y + 8];
  // Not awaited here: the page counts its frames while the mouse is moved below, and the caller
  // gets the result at the end.
  const late = page.evaluate(async () => {
    const frame = () => new Promise<number>(requestAnimationFrame);
    const start = await frame();
    let [before, frames, late] = [start, 0, 0];
    while (before - start < 4000) {
      const now = await frame();
      frames++;
      // At 60 frames a second the gap is 16.7 ms and passes. A gap of 33 ms counts as one late
      // frame, and so does one of 100 ms: the length of a delay doesn't show in the share.
      if (now - before > 17.5) late++;
      before = now;
    }
    return (late / frames) * 100;
  });
  await page.mouse.move(x, y);
  await page.mouse.down();
  const end = Date.now() + 4000;
  for (let step = 0; Date.now() < end; step++) {
    // An ellipse within 300 by 200 pixels, to the right of and below the corner where the button
    // went down. One turn takes about 126 steps, at 8 ms or more each, so the canvas keeps moving
    // for as long as frames are counted.
    await page.mouse.move(x + 150 + 150 * Math.sin(step / 20), y + 100 + 100 * Math.cos(step / 20));
    await pause(8);
  }
  await page.mouse.up();
  return late;
}
