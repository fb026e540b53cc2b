/*
 * Drives the case graph in a real browser and compares what the user sees with what reaches the
 * fake bridges. A test mounts the graph alone with `showGraph` or the whole page with `showPage`,
 * acts through roles and Chinese labels, and polls wherever the result arrives asynchronously.
 * Tests swap methods on `bridges.legal` after mounting to make an answer fail, wait or differ,
 * which works because the page looks a method up when it calls it. The `asked` log holds the
 * page's own calls, so a test can tell them from changes it makes directly on `legal`.
 */
import axe from 'axe-core';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type {
  CaseGraphChangeRequest,
  CaseGraphLayout,
  CaseGraphQuery,
  CaseGraphDiff,
  CaseGraphSnapshot,
} from '../../common/graph-records.ts';
import type { FakeBridges } from '../testing/fake-bridges.ts';
import { sampleDesk } from '../testing/sample-cases.ts';
import { largeGraph, sampleGraph } from '../testing/sample-graph.ts';
import { showPage } from '../testing/show.tsx';
import { showGraph } from './testing.tsx';

/**
 * `exact` matters because some labels contain others: 关闭 is also the start of 关闭节点详情, and 编辑 of
 * 编辑关系. It has no effect on a regular expression.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const card = (title: string) => page.getByRole('heading', { name: title, level: 3 });
const details = (title: string) => page.getByRole('region', { name: title });
/**
 * Calls that a test makes straight on `bridges.legal` do not turn up here; the test with two
 * people at one node relies on that when it expects an empty list after two outside changes.
 */
const requests = ({ asked }: FakeBridges, name: string) => asked.filter((one) => one.name === name);
/**
 * The first argument is the case id, so the request sits at index 1. Before the page has sent a
 * change the result is undefined, which lets a test poll this.
 */
const lastChange = (bridges: FakeBridges) =>
  requests(bridges, 'graphChange').at(-1)?.args[1] as CaseGraphChangeRequest | undefined;
/** Holds an answer back until it is opened. */
const gate = () => {
  // A promise runs its executor at once, so `open` is assigned before `gate` returns; the `!` only
  // tells the compiler so. Opening twice does no harm, as a promise settles once.
  let open!: () => void;
  const opened = new Promise<void>((done) => (open = done));
  return { open, opened };
};
/** Changes a node as another window would. */
const changeElsewhere = ({ legal }: FakeBridges, nodeId: string, title: string) => {
  // The commit is read immediately before the change, so that the request names the current state
  // and is not refused as out of date.
  const { commit } = legal.graphSnapshot!('case') as CaseGraphSnapshot;
  return legal.graphChange!('case', {
    expectedCaseCommit: commit,
    reason: '另一窗口',
    changes: [{ op: 'updateNode', nodeId, data: { title } }],
  });
};

test('a pressed card tells what it rests on, and opens beside the graph; the second press keeps it open', async () => {
  const { bridges, host } = await showGraph();
  await card('起草答辩状').dblClick();
  await expect.element(details('起草答辩状')).toHaveTextContent('第 9.2 条的三十日期限');
  // The poll looks at the last call, because a double click may report the node more than once;
  // what counts is that it ends pinned.
  await expect
    .poll(() => host.onPreviewNode.mock.calls.map(([node, options]) => [node.id, options.pin]).at(-1))
    .toEqual(['draft', true]);
  // The selection is stored together with the revision that was seen, not just the node id, and
  // the store is polled since saving follows the click.
  await expect
    .poll(() => bridges.legal.graphGetLayout!('case'))
    .toMatchObject({ selectedNodeId: 'draft', selectedNodeRevisionId: 'draft-r24', selectedReadonly: false });
  await button('交给 Agent').click();
  // The prompt must have exactly three lines: the title, the node's own text, and an instruction
  // on sources, of which only the beginning is fixed here.
  expect(host.onPrompt.mock.lastCall?.[0].split('\n')).toEqual([
    '请办理这个事项: 起草答辩状',
    '围绕第 9.2 条的三十日期限展开，引用付款凭证。',
    expect.stringMatching(/^请依据本案材料/),
  ]);
});

test('a double click at the right edge pins the passage beside the graph, which stays', async () => {
  await showPage({ desk: sampleDesk('zh-CN'), graph: sampleGraph(true), width: 2100 });
  await button('工作台').click();
  await page.getByRole('tab', { name: '办理图' }).click();
  await card('租赁合同 第 9.3 条').dblClick();
  const tabs = () => [...document.querySelectorAll('.document-tab')].map((tab) => [tab.textContent, tab.className]);
  // One entry proves that the two presses of a double click did not open two tabs, and a class
  // without `is-preview` that the tab is pinned.
  await expect
    .poll(tabs)
    .toEqual([[expect.stringContaining('租赁合同.docx'), expect.not.stringContaining('is-preview')]]);
  await expect.element(details('租赁合同 第 9.3 条')).toBeVisible();
  // Opening the passage takes width from the graph, so a card at the right edge could end up
  // outside. A positive gap between the two right edges means that the selected card still ends
  // inside the canvas.
  const right = (selector: string) => document.querySelector(selector)!.getBoundingClientRect().right;
  await expect.poll(() => right('.react-flow') - right('.node.is-selected')).toBeGreaterThan(0);
  await expect.element(page.getByRole('tab', { name: '办理图' })).toHaveAttribute('aria-selected', 'true');
});

test('a node that is open beside the graph keeps up with the case', async () => {
  await showPage({ desk: sampleDesk('zh-CN'), graph: sampleGraph(true), width: 2100 });
  await button('工作台').click();
  await page.getByRole('tab', { name: '办理图' }).click();
  await card('起草答辩状').click();
  await expect.element(page.getByText('律师复核: 待复核')).toBeVisible();
  // The node stays open during this press: the review state beside the graph must follow the
  // change without the card being pressed again.
  await button('确认复核').click();
  await expect.element(page.getByText('律师复核: 已复核')).toBeVisible();
});

test('in a narrow window a click covers nothing; a double click gives a document all the room until it is closed', async () => {
  await showPage({ desk: sampleDesk('zh-CN'), graph: sampleGraph(true), width: 1000, height: 700 });
  await button('工作台').click();
  await page.getByRole('tab', { name: '办理图' }).click();
  const graph = () => document.querySelector<HTMLElement>('.graph-canvas')!;
  await card('起草答辩状').click();
  await expect.element(details('起草答辩状')).toBeVisible();
  await card('答辩状（初稿）').click();
  await expect.element(details('答辩状（初稿）')).toBeVisible();
  // Being in the document is not enough here, since the details could reach below the 700 pixels
  // of the window and leave the button out of reach.
  await expect.element(button('确认复核')).toBeInViewport();
  expect(document.querySelectorAll('.document-tab')).toHaveLength(0);
  await card('答辩状（初稿）').dblClick();
  // Without `visibilityProperty`, `checkVisibility` ignores `visibility: hidden`. The graph has to
  // be hidden and not removed: with no element, `graph()` gives null and the poll would fail.
  await expect.poll(() => graph().checkVisibility({ visibilityProperty: true })).toBe(false);
  expect(document.querySelectorAll('.document-tab')).toHaveLength(1);
  await button('返回办理图').click();
  // The selection outlives the time the graph was hidden, so the lawyer returns to the same node.
  await expect.element(details('答辩状（初稿）')).toBeVisible();
});

test('a circle is told by titles, and only by what lies on it', async () => {
  const { bridges } = await showGraph();
  // The error names ids along the path by which the circle was found. In notice → draft → paid →
  // draft the first id to come twice is draft, so notice merely leads there and must be dropped;
  // the remaining ids are replaced by titles.
  bridges.legal.graphChange = () => {
    throw new Error('办理前置依赖形成循环：notice → draft → paid → draft');
  };
  await card('起草答辩状').click();
  await button('确认复核').click();
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('形成循环：起草答辩状 → 二月租金于 3 月 12 日付清，逾期二十六日 → 起草答辩状');
});

test.each([
  ['the past version that was open is shown again', 20, '历史只读视图 · r20'],
  ['one that can not be read is given up, or every start would fail', 99, '该历史提交不存在'],
])('after a restart %s', async (_, selectedCaseCommit, shown) => {
  const graph = sampleGraph(true);
  const layout = { ...graph.layout, selectedCaseCommit, selectedReadonly: true };
  const { bridges } = await showGraph({ graph: { ...graph, layout } }, false);
  await expect.element(page.getByText(shown)).toBeVisible();
  const isKept = selectedCaseCommit === 20;
  // A commit that was read stays in the saved layout. The unreadable 99 must be cleared from it,
  // otherwise the next start would ask for it again.
  await expect
    .poll(() => (bridges.legal.graphGetLayout!('case') as CaseGraphLayout).selectedCaseCommit)
    .toBe(isKept ? 20 : undefined);
  await button(isKept ? '回到当前' : '读取当前版本').click();
  await expect.element(page.getByText('版本 24')).toBeVisible();
});

test('by keyboard: to a card, into its details, through the editor and back; nothing serious for axe', async () => {
  const { bridges } = await showGraph();
  // The element is looked up afresh on each call, because an edit may make the page render the
  // card anew.
  const node = () => document.querySelector<HTMLElement>('.react-flow__node[data-id="draft"]')!;
  node().focus();
  // The label carries kind, title, progress and review state, so a screen reader user learns
  // without opening the card what its colours and marks tell others.
  expect(node().ariaLabel).toBe('任务，起草答辩状，◷ 办理中，◴ 待复核');
  await userEvent.keyboard('{Enter}');
  await expect.element(details('起草答辩状')).toHaveFocus();
  const { violations } = await axe.run(document.querySelector('.graph')!, { resultTypes: ['violations'] });
  // Findings of minor or moderate impact do not fail the test.
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([]);
  // Two Tabs from the details region lead to its edit button. This fixes the focus order: another
  // control placed before that button would break the sequence.
  await userEvent.keyboard('{Tab}{Tab}{Enter}');
  await expect.element(page.getByRole('textbox', { name: '名称' })).toHaveFocus();
  // End puts the caret behind the existing title, so the text is appended, and Enter saves from
  // within the field.
  await userEvent.keyboard('{End}（二稿）{Enter}');
  await expect.element(details('起草答辩状（二稿）')).toBeVisible();
  await button('关闭节点详情').click();
  expect(document.activeElement).toBe(node());
  await userEvent.keyboard('{Enter}');
  await expect.element(details('起草答辩状（二稿）')).toHaveFocus();
  // The previous Enter moved the focus into the details, so it has to return to the card before an
  // arrow key can move that card. The new position must then reach the saved layout.
  node().focus();
  await userEvent.keyboard('{ArrowRight}');
  await expect
    .poll(() => bridges.legal.graphGetLayout!('case'))
    .toMatchObject({ positions: { draft: { x: 313, y: 280 } } });
});

test('a list of a bar closes with Escape, which leads back to its button, and with a press beside it', async () => {
  await showGraph();
  const list = page.getByText('复核状态');
  const open = () => document.querySelectorAll('.filter[open]').length;
  await list.click();
  expect(open()).toBe(1);
  // Tab first moves the focus into the list, so Escape is pressed from inside it and the return to
  // the button is a real move.
  await userEvent.keyboard('{Tab}{Escape}');
  expect(open()).toBe(0);
  expect(document.activeElement).toBe(list.element());
  await list.click();
  await card('起草答辩状').click();
  expect(open()).toBe(0);
});

test('in a narrow panel each filter that the keyboard reaches comes into view whole', async () => {
  await showGraph();
  await page.viewport(540, 800);
  (page.getByRole('searchbox').element() as HTMLElement).focus();
  // Measured after the viewport was narrowed, since the strip's edges depend on it. It stays put
  // while its content scrolls, so one measurement serves all seven steps.
  const strip = document.querySelector('.graph-bar.is-strip')!.getBoundingClientRect();
  for (let step = 0; step < 7; step++) {
    await userEvent.keyboard('{Tab}');
    const { left, right } = document.activeElement!.getBoundingClientRect();
    // Guards the two checks below: if the focus had already left the strip, they would be
    // measuring some other control.
    expect(document.activeElement!.closest('.is-strip')).not.toBeNull();
    expect(left).toBeGreaterThanOrEqual(strip.left);
    expect(right).toBeLessThanOrEqual(strip.right);
  }
});

test('a card that the keyboard reaches is in sight whole, and below no button', async () => {
  await showGraph();
  await button('适应窗口').click();
  await page.viewport(540, 800);
  const box = (selector: string) => document.querySelector(selector)!.getBoundingClientRect();
  (document.querySelector('.react-flow__node') as HTMLElement).focus();
  // The first card got its focus from a script. Leaving it with Tab and coming back with Shift+Tab
  // makes the keyboard reach it as well, like the cards that follow.
  await userEvent.keyboard('{Tab}{Shift>}{Tab}{/Shift}');
  for (let step = 0; step < 8; step++) {
    const isCard = document.activeElement!.matches('.react-flow__node');
    // Both boxes are read again at each poll, because the canvas may still be moving towards the
    // focused card.
    const place = () => {
      const { left, top, right, bottom } = document.activeElement!.getBoundingClientRect();
      const canvas = box('.react-flow');
      const isInside = left >= canvas.left && top >= canvas.top && bottom <= canvas.bottom;
      // The right limit is the left edge of the buttons and not that of the canvas: the buttons
      // lie over the canvas, and a card beneath them would count as inside although it is covered.
      return isInside && right <= box('.canvas-buttons').left;
    };
    if (isCard) await expect.poll(place).toBe(true);
    await userEvent.keyboard('{Tab}');
  }
});

test('correcting a title keeps the date in words, and whatever else the form can not hold', async () => {
  const { bridges } = await showGraph();
  await card('二月租金于 3 月 12 日付清，逾期二十六日').click();
  await button('编辑').click();
  await expect.element(page.getByText('现有日期: 2025 年 3 月前后')).toBeVisible();
  await page.getByRole('textbox', { name: '名称' }).fill('二月租金已付清');
  await button('保存版本').click();
  await expect.element(card('二月租金已付清')).toBeVisible();
  expect(lastChange(bridges)).toMatchObject({ expectedNodeRevisionId: 'paid-r9' });
  // `toEqual` admits no further key with a value, so this shows that the form sends no date at
  // all. An update that leaves the date out keeps “2025 年 3 月前后”, which the form could not have
  // expressed.
  expect(lastChange(bridges)?.changes).toEqual([
    {
      op: 'updateNode',
      nodeId: 'paid',
      data: { title: '二月租金已付清', notes: '', workTags: [], body: '', origin: 'record' },
    },
  ]);
});

test('a cited text is edited with the numbers that it is read with, and keeps its sources', async () => {
  const graph = sampleGraph(true);
  const [first, second] = ['2e6824c4-13ca-4a1a-8698-e717b069389f-10', '00000003-0000-4000-8000-000000000000-2'];
  // The first source is cited twice on purpose. Numbers go by source in order of first appearance,
  // so the text reads 1, 2, 1 and not 1, 2, 3.
  const body = `到货[[${first}]]，付款[[${second}]]，签收[[${first}]]。`;
  const nodes = graph.nodes.map((node) =>
    node.id === 'breach' ? { ...node, revision: { ...node.revision, data: { ...node.revision.data, body } } } : node,
  );
  const { bridges } = await showGraph({ graph: { ...graph, nodes } });
  await card('断电五日是否构成根本违约').click();
  await button('编辑').click();
  const text = page.getByRole('textbox', { name: '内容与要求' });
  await expect.element(text).toHaveValue('到货[[1]]，付款[[2]]，签收[[1]]。');
  // The numbers keep the meaning they had when the editor opened, even if their order in the text
  // changes: 2 goes back to the second id and 1 to the first. No source has the number 7, so
  // `[[7]]` is saved as typed.
  await text.fill('付款[[2]]在先，到货[[1]]在后[[7]]。');
  await button('保存版本').click();
  await expect
    .poll(() => lastChange(bridges)?.changes[0])
    .toMatchObject({
      data: { body: `付款[[${second}]]在先，到货[[${first}]]在后[[7]]。` },
    });
});

test('two people at one node: typed text stays, the newer one stands beside it, nothing is overwritten', async () => {
  const { bridges } = await showGraph();
  await card('起草答辩状').click();
  await button('编辑').click();
  const title = page.getByRole('textbox', { name: '名称' });
  await title.fill('我的标题');
  // A change to another node raises the case version to 25 but must not block this editor. What
  // decides is whether the edited node itself has a newer revision, as happens with the next
  // change.
  await changeElsewhere(bridges, 'notice', '别的任务');
  await expect.element(page.getByText('版本 25')).toBeInTheDocument();
  await expect.element(button('保存版本')).toBeEnabled();
  await changeElsewhere(bridges, 'draft', '对方的标题');
  await expect.element(page.getByRole('alert')).toHaveTextContent('此节点已有新版本');
  await expect.element(page.getByRole('alert')).toHaveTextContent('对方的标题');
  await expect.element(title).toHaveValue('我的标题');
  await expect.element(button('保存版本')).toBeDisabled();
  await button('打开最新版本（放弃本次未保存编辑）').click();
  await expect.element(title).toHaveValue('对方的标题');
  // The page never tried to save: both changes above were made directly on `legal` and are not in
  // the log.
  expect(requests(bridges, 'graphChange')).toEqual([]);
});

test('a card that is half-written when the sign-in ends goes on after the next one, until it is saved or cancelled', async () => {
  const { bridges } = await showGraph();
  // Locators search anew at each use, so the same two serve the editor of the existing card and
  // later the dialog for a new one.
  const [title, text] = ['名称', '内容与要求'].map((name) => page.getByRole('textbox', { name }));
  await card('起草答辩状').click();
  await button('编辑').click();
  await text!.fill('写了二十分钟的分析');
  // Meanwhile somebody else has saved it: what was typed still belongs to the version that it was typed over.
  await changeElsewhere(bridges, 'draft', '对方的标题');
  bridges.push('onAccountChanged', { ownerChanged: true });
  await expect.element(text!).toHaveValue('写了二十分钟的分析');
  await expect.element(page.getByRole('alert')).toHaveTextContent('对方的标题');
  // Cancelling drops the kept text. Otherwise it would still be waiting when the next editor
  // opens.
  await button('取消').click();

  await button('添加节点').click();
  await title!.fill('核实交货日期');
  await page.getByRole('combobox', { name: '节点类型' }).selectOptions('事实');
  bridges.push('onAccountChanged', { ownerChanged: true });
  await expect.element(title!).toHaveValue('核实交货日期');
  await button('保存版本').click();
  await expect.element(title!).not.toBeInTheDocument();
  // The type chosen before the interruption has to survive too, not just the typed title.
  expect(JSON.stringify(requests(bridges, 'graphChange'))).toContain('"kind":"fact"');
  // Once saved, the kept draft must be gone, so the next new node starts empty.
  await button('添加节点').click();
  await expect.element(title!).toHaveValue('');
});

test('to whom and when a paper was filed is told by the history', async () => {
  const { bridges } = await showGraph();
  await card('起草答辩状').click();
  await page.getByText('办理与授权').click();
  await page.getByRole('combobox', { name: '实际办理记录' }).selectOptions('已提交');
  await page.getByRole('textbox', { name: '对象、时间与说明' }).fill('案管中心，1月4日 9:30');
  await button('记录').click();
  // The chosen milestone and the free text travel in the reason of the change, which is what the
  // history shows.
  await expect.poll(() => lastChange(bridges)?.reason).toBe('记录办理里程碑: 已提交 · 案管中心，1月4日 9:30');
});

test('what a lawyer saves is not told as the newer version of somebody else', async () => {
  const { bridges } = await showGraph();
  await card('起草答辩状').click();
  await button('编辑').click();
  const title = page.getByRole('textbox', { name: '名称' });
  await title.fill('我的标题');
  // What is read after the save takes its time.
  const { graphGrants } = bridges.legal;
  // Holding back `graphGrants` stretches the moment between the stored save and the end of the
  // reading that follows it. In that moment the graph already has the new revision, and the editor
  // could mistake it for somebody else's.
  const { open, opened } = gate();
  bridges.legal.graphGrants = async (id) => {
    await opened;
    return graphGrants!(id);
  };
  await button('保存版本').click();
  await expect.element(page.getByText('版本 25')).toBeInTheDocument();
  await expect.poll(() => document.querySelector('.react-flow__node[aria-label*="我的标题"]')).not.toBeNull();
  // Checked before the gate opens; afterwards the editor closes and an alert that was shown
  // wrongly would be gone with it.
  expect(document.querySelector('[role=alert]')).toBeNull();
  open();
  await expect.element(title).not.toBeInTheDocument();
});

test('a refused save says why in the dialog, and a change that came between is tried once more', async () => {
  const { bridges } = await showGraph();
  const save = bridges.legal.graphChange!;
  bridges.legal.graphChange = () => {
    throw new Error('GraphValidationError: 节点名称不能为空且不得超过500字。');
  };
  await button('添加节点').click();
  await page.getByRole('textbox', { name: '名称' }).fill('询问证人');
  await button('保存版本').click();
  const dialog = page.getByRole('dialog', { name: '添加节点' });
  // The pattern is anchored at both ends, so the technical prefix “GraphValidationError: ” must
  // have been removed and nothing else added.
  await expect.element(dialog.getByRole('alert')).toHaveTextContent(/^节点名称不能为空且不得超过500字。$/);
  // Just the first attempt meets a conflict. The single press of the button below must therefore
  // lead to two calls, the second of which goes through to the real fake.
  let isFirst = true;
  bridges.legal.graphChange = (id, request) => {
    if (isFirst) {
      isFirst = false;
      throw new Error('GraphConflictError: 案件已在其他操作中更新；本次候选修改未覆盖当前数据。');
    }
    return save(id, request);
  };
  await button('保存版本').click();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(details('询问证人')).toBeVisible();
});

test('among 2,000 nodes a word finds the right one; a line far behind the first page opens and can be changed', async () => {
  const { bridges } = await showGraph({ graph: largeGraph() });
  // The count covers all matches while the list shows pages of a hundred, so the next page runs
  // from 101 to 200.
  await expect.element(page.getByText('匹配: 1340 · 显示 1–100')).toBeVisible();
  await button('下一页').click();
  await expect.element(page.getByText('显示 101–200', { exact: false })).toBeVisible();
  await page.getByRole('searchbox').fill('第 65');
  const line = () => document.querySelector('.react-flow__edge[aria-label^="产出: 核对第 655"]');
  await expect.poll(line).not.toBeNull();
  // A line is a thin path, and the middle of its box need not lie on it, so the event goes
  // straight to the element. It has to bubble, because React listens at the root.
  line()!.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  await expect.element(details('产出')).toHaveTextContent('核对第 655 批设备的验收 → 第 655 批设备验收意见');
  await button('编辑关系').click();
  await page.getByRole('textbox', { name: '关系说明' }).fill('已签收');
  await button('保存关系').click();
  await expect.poll(() => lastChange(bridges)?.changes).toMatchObject([{ op: 'updateRelation', note: '已签收' }]);
});

test('typing a word asks once and saves twice; an empty result says what to do; a hidden graph asks nothing', async () => {
  const { bridges, setActive } = await showGraph();
  await expect.element(page.getByText('11 项')).toBeVisible();
  // Lets the queries of the start run out, so that the count taken below is a firm base for “one
  // more”.
  await new Promise((done) => setTimeout(done, 200));
  const queries = () =>
    requests(bridges, 'graphSnapshot').flatMap(({ args }) => (args[3] ? [(args[3] as CaseGraphQuery).filters] : []));
  const asked = queries().length;
  const field = page.getByRole('searchbox').element() as HTMLInputElement;
  // The value is set through the prototype's setter because React watches the one on the element
  // itself; a plain assignment would make the following event look like no change, and it would be
  // ignored.
  for (const text of ['没', '没有', '没有这', '没有这个']) {
    // As a person types: the page hears each letter, and no answer comes between.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
  await expect.element(page.getByRole('heading', { name: '没有匹配结果' })).toBeVisible();
  // Four inputs in quick succession lead to one query with the last text; the three before it are
  // never asked.
  expect(queries().slice(asked)).toEqual([{ search: '没有这个' }]);
  // The canvas saves what is in view by itself.
  const saved = requests(bridges, 'graphSaveLayout').map(({ args }) => (args[1] as CaseGraphLayout).filters?.search);
  // The first input is saved at once and the last one when typing rests; the two between are
  // skipped. A set is compared, since saving the same search again is harmless.
  expect(new Set(saved.filter(Boolean))).toEqual(new Set(['没', '没有这个']));
  // No card was moved: another window may have moved some.
  expect(requests(bridges, 'graphSaveLayout').at(-1)!.args[2]).toEqual([]);
  expect(bridges.legal.graphGetLayout!('case')).toMatchObject({ filters: { search: '没有这个' } });

  setActive(false);
  await changeElsewhere(bridges, 'draft', '隐藏时的更改');
  await new Promise((done) => setTimeout(done, 300));
  // The one query more is the search above. The change made while the graph was hidden has caused
  // none, although 300 ms were given for it.
  expect(queries()).toHaveLength(asked + 1);
  setActive(true);
  await button('清空筛选').click();
  await expect.element(card('隐藏时的更改')).toBeVisible();
});

test('what a search found is spoken once, and nothing while somebody else saves', async () => {
  const { bridges } = await showGraph();
  await expect.element(page.getByText('11 项')).toBeVisible();
  const region = document.querySelector('.graph-count + [role=status]')!;
  const spoken: (string | null)[] = [];
  // Keeps every text the live region takes on, since a short-lived one would also be read aloud
  // and a look at the end would miss it.
  const observer = new MutationObserver(() => spoken.push(region.textContent));
  observer.observe(region, { childList: true, characterData: true, subtree: true });
  for (const title of ['一稿', '二稿']) {
    await changeElsewhere(bridges, 'draft', title);
    // Waiting for the card makes sure that the change has been shown, and so had its chance to be
    // spoken.
    await expect.element(card(title)).toBeVisible();
  }
  expect(spoken).toEqual([]);
  await page.getByRole('searchbox').fill('二稿');
  await expect.poll(() => spoken.at(-1)).toMatch(/^\d+ 项$/);
  // Two different texts are allowed, the progress and the final count. The count of an earlier,
  // outdated result would be a third and fail here.
  expect(new Set(spoken)).toEqual(new Set(['搜索中…', region.textContent]));
  observer.disconnect();
});

test('back in time: a node comes back with its evidence, and the way home is open while the past still loads', async () => {
  const { bridges } = await showGraph();
  await changeElsewhere(bridges, 'draft', '改错了的标题');
  await card('改错了的标题').click();
  await button('历史').click();
  const chooser = page.getByRole('combobox', { name: '查看案件版本' });
  // The choices load after the press; selecting before they are there would find no entry for 24.
  await expect.poll(() => document.querySelectorAll('.graph-history option').length).toBe(27);
  await chooser.selectOptions('24');
  await expect.element(details('起草答辩状')).toBeVisible();
  await expect.element(button('添加节点')).toBeDisabled();
  expect(bridges.legal.graphGetLayout!('case')).toMatchObject({ selectedCaseCommit: 24, selectedReadonly: true });
  // The client has sent another lease since.
  const { graphDiff: compare, graphSnapshot } = bridges.legal;
  // Adds a material to the comparison whose before and after differ just in the file's
  // `versionId`. Such a difference is no edit by a person, so that entry must come unticked while
  // the changed title comes ticked.
  bridges.legal.graphDiff = async (...args) => {
    const diff = (await compare!(...args)) as CaseGraphDiff;
    const { nodes } = graphSnapshot!('case') as CaseGraphSnapshot;
    const { id, kind, revision } = nodes.find((node) => node.kind === 'material')!;
    const file = { fileId: id, versionId: 'new' };
    const after = { ...revision, id: 'later', data: { ...revision.data, file } };
    return { ...diff, nodes: [...diff.nodes, { nodeId: id, kind, before: revision, after }] };
  };
  await button('与当前比较').click();
  await expect.element(page.getByRole('checkbox', { name: /^起草答辩状/ })).toBeChecked();
  await expect.element(page.getByRole('checkbox', { name: /^租赁合同/ })).not.toBeChecked();
  await page.getByRole('textbox', { name: '恢复理由' }).fill('标题改错了');
  await button('创建恢复版本').click();
  await expect.element(page.getByText('已创建恢复版本')).toBeVisible();
  await expect.element(details('起草答辩状')).toBeVisible();

  const read = bridges.legal.graphSnapshot!;
  const late = gate();
  // Commit 3 alone is held back, so 20 loads normally and the wait begins with the second choice.
  bridges.legal.graphSnapshot = async (id, commit, ...rest) => {
    if (commit === 3) await late.opened;
    return read(id, commit, ...rest);
  };
  await chooser.selectOptions('20');
  await expect.element(page.getByText('历史只读视图 · r20')).toBeVisible();
  await chooser.selectOptions('3');
  await expect.element(chooser).toBeDisabled();
  await button('回到当前').click();
  await expect.element(chooser).toBeEnabled();
  late.open();
  // The late answer for commit 3 gets time to arrive and must not replace the present. That is
  // version 26: 24 at the start, 25 after the wrong title and 26 after the restore.
  await new Promise((done) => setTimeout(done, 100));
  await expect.element(page.getByText('版本 26')).toBeVisible();
});

test('a double click keeps a card open whose place the message above leaves to the others', async () => {
  const { host } = await showGraph();
  await button('Agent 生成流程').click();
  await page.getByRole('textbox', { name: '办案目标与要求' }).fill('准备反诉');
  await button('生成可编辑流程').click();
  const notice = page.getByText('流程已生成，可编辑后逐项交给 Agent。');
  await expect.element(notice).toBeVisible();
  await expect.element(card('准备反诉')).toBeVisible();
  const whole = card('准备反诉').element().closest('.react-flow__node')!;
  // The canvas comes to rest on the whole flow.
  let before = 0;
  // The left operand is read before the assignment in the brackets, so each call returns the
  // distance moved since the last one. The first call compares with 0 and says nothing about rest.
  const moved = () => Math.abs(before - (before = whole.getBoundingClientRect().top));
  await expect.poll(moved, { interval: 300 }).toBeLessThan(0.1);
  // Four pixels above the lower edge. When the notice goes, the cards shift up, and the second
  // press at this same point can miss the card that took the first.
  const lowest = { x: 20, y: whole.getBoundingClientRect().height - 4 };
  // `force` skips the wait for a steady, uncovered target, so the two presses follow each other
  // even if the page shifts between them.
  await userEvent.dblClick(whole, { position: lowest, force: true });
  await expect.element(notice).not.toBeInTheDocument();
  await expect.poll(() => host.onPreviewNode.mock.lastCall?.[1].pin).toBe(true);
  await expect.element(details('准备反诉')).toBeVisible();
});

test('while the agent draws the flow, the page around stays in use; a managed question changes nothing', async () => {
  const { bridges } = await showGraph();
  const answer = gate();
  const generateFlow = bridges.legal.graphGenerateFlow!;
  bridges.legal.graphGenerateFlow = async (id, instruction) => {
    await answer.opened;
    return generateFlow(id, instruction);
  };
  // Stands for a field outside the graph. It takes and keeps the focus only if the waiting dialog
  // neither traps it nor draws it back when the page renders again.
  const composer = document.createElement('textarea');
  document.body.append(composer);
  await button('Agent 生成流程').click();
  await page.getByRole('textbox', { name: '办案目标与要求' }).fill('准备反诉');
  await button('生成可编辑流程').click();
  await expect.element(button('生成中…')).toBeDisabled();
  composer.focus();
  bridges.push('onAccountChanged', { ownerChanged: false });
  await changeElsewhere(bridges, 'notice', '期间的更改');
  await expect.element(page.getByText('版本 25')).toBeInTheDocument();
  expect(document.activeElement).toBe(composer);
  answer.open();
  await expect.element(page.getByText('流程已生成，可编辑后逐项交给 Agent。')).toBeVisible();
  await expect.element(card('准备反诉')).toBeVisible();
  expect(document.activeElement).toBe(composer);
  // It was added to the body by hand, so unmounting the graph would not remove it and later tests
  // would find it.
  composer.remove();
});

test.each<[string, () => Promise<unknown>]>([
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['“Cancel”', () => button('取消').click()],
  ['“Close”', () => button('关闭').click()],
])('a flow that is never drawn is given up by %s, and the graph is there again', async (_way, giveUp) => {
  const { bridges } = await showGraph();
  // Does nothing until a flow is requested; from then on it rejects that request. The promise has
  // no other way to settle, like an agent that never answers.
  let stop = () => {};
  bridges.legal.graphGenerateFlow = () => new Promise((_, reject) => (stop = () => reject(new Error('任务已取消'))));
  bridges.legal.cancel = (id) => {
    stop();
    return bridges.legal.get!(id);
  };
  const dialog = page.getByRole('dialog');
  await button('Agent 生成流程').click();
  await page.getByRole('textbox', { name: '办案目标与要求' }).fill('准备反诉');
  // Until the agent is at work, it would take the words away.
  await userEvent.keyboard('{Escape}');
  await button('生成可编辑流程').click();
  await expect.element(button('生成中…')).toBeDisabled();
  await giveUp();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(button('Agent 生成流程')).toBeEnabled();
  // The request ends with the error “任务已取消”, but the user asked for that, so it must not be shown
  // as a failure.
  expect(page.getByRole('alert').elements()).toEqual([]);
});

test('another owner’s case replaces what is shown; what was asked before never appears', async () => {
  const { bridges } = await showGraph();
  const read = bridges.legal.graphSnapshot!;
  const late = gate();
  bridges.legal.graphSnapshot = async (...args) => {
    await late.opened;
    return read(...args);
  };
  // A read set off by this change waits at the gate and belongs to the previous owner. The method
  // is then replaced, so the read after the account change fails at once instead of waiting too.
  bridges.push('onChanged', bridges.legal.project!('jiangbei') as never);
  bridges.legal.graphSnapshot = () => {
    throw new Error('案件图暂未启用，现有案件和历史保持可用');
  };
  bridges.push('onAccountChanged', { ownerChanged: true });
  await expect.element(page.getByRole('alert')).toHaveTextContent('案件图暂未启用，现有案件和历史保持可用');
  late.open();
  await new Promise((done) => setTimeout(done, 50));
  // The old answer has arrived by now. Any card here would be the previous owner's case shown to
  // the next one.
  expect(document.querySelectorAll('.node')).toHaveLength(0);
  bridges.legal.graphSnapshot = read;
  await button('读取当前版本').click();
  await expect.element(card('起草答辩状')).toBeVisible();
});

test('only while the past is in view the agent reads, the composer says so, and there is a way back', async () => {
  const graph = sampleGraph(true);
  const layout = { ...graph.layout, selectedCaseCommit: 20, selectedReadonly: true };
  const { bridges, setActive } = await showGraph({ graph: { ...graph, layout } }, false);
  // Looks at the stored layout and not at the screen, because the notice and the stored flag must
  // change together.
  const isPast = () => (bridges.legal.graphGetLayout!('case') as CaseGraphLayout).selectedReadonly;
  const notice = page.getByText('Agent 此时只能读取');
  await expect.element(notice).toBeVisible();
  // Hiding the graph clears the stored flag but not the view itself: showing it again below brings
  // the same past version and the flag back.
  setActive(false);
  await expect.element(notice).not.toBeInTheDocument();
  await expect.poll(isPast).toBe(false);
  setActive(true);
  await expect.element(notice).toBeVisible();
  await expect.poll(isPast).toBe(true);
  await button('回到当前版本').click();
  await expect.element(notice).not.toBeInTheDocument();
  await expect.poll(isPast).toBe(false);
  // Another window shows the past; whoever comes back to this one asks about the present.
  await bridges.legal.graphSaveLayout!('case', layout);
  // Coming back to the window makes the page store its own view again, which overwrites the past
  // version saved just above.
  window.dispatchEvent(new Event('focus'));
  await expect.poll(isPast).toBe(false);
});

test('a version that is not in the folder is named, and can be opened', async () => {
  const file = { fileId: 'f', versionId: 'v' };
  const warnings = [
    { file, name: '起诉状.docx', message: '新版本作为候选保留，未写入文件：文件已有其他修改，或正在其他程序中打开。' },
  ];
  const { bridges, host } = await showGraph();
  const snapshot = bridges.legal.graphSnapshot!;
  bridges.legal.graphSnapshot = (...args) => ({ ...(snapshot(...args) as CaseGraphSnapshot), warnings });
  // The warnings arrive with a snapshot, and the first one was read before the method was
  // replaced. This change makes the page read again.
  await changeElsewhere(bridges, 'draft', '改了标题');
  await expect.element(button('查看该版本')).toBeVisible();
  await button('查看该版本').click();
  // Both ids are needed: the file id alone would not say which version to open.
  expect(host.onOpenFile).toHaveBeenCalledWith(file);
});
