/*
 * Drives the composer in a browser page against fake bridges, and checks both what the page shows
 * and what was asked of the main process. Every test begins with showComposer, which gives the
 * text area the focus, so that keys pressed afterwards land there. What the composer asks for is
 * read from the log in bridges.asked; what comes to it is pushed in with bridges.change, mostly
 * through fill. Where the order of events matters, a test puts a promise of its own in place of a
 * bridge method and settles it by hand, so a late answer comes exactly when the test wants it.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { mergeDrafts } from '../../../common/merge-drafts.ts';
import { caseContextBlock } from '../../../common/case-context.ts';
import { onThisMachine } from '../../testing/busy-machine.ts';
import type { FakeBridges } from '../../testing/fake-bridges.ts';
import { showPage } from '../../testing/show.tsx';

const field = () => page.getByRole('textbox', { name: 'Composer' });
/**
 * The element itself, for what a locator does not offer: the caret, a value read without waiting,
 * events sent by hand. It is looked up anew at each call, so it must be on the page by then.
 */
const area = () => field().element() as HTMLTextAreaElement;
/**
 * Without exact, a short name such as Edit would also match longer names that contain it.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * One list of arguments for each call, in the order of asking. No call gives [], a single call
 * without arguments gives [[]].
 */
const argumentsOf = (bridges: FakeBridges, name: string) =>
  bridges.asked.filter((request) => request.name === name).map(({ args }) => args);
const sent = (bridges: FakeBridges) => argumentsOf(bridges, 'submitComposer').map(([text]) => text);

/**
 * The options come after pace, so that a test can set its own.
 */
async function showComposer(options: Parameters<typeof showPage>[0] = {}) {
  const bridges = await showPage({ pace: 60_000, ...options });
  await field().click();
  return bridges;
}

/** What the composer holds when the main process hands it over, as on a change of threads. */
function fill(bridges: FakeBridges, composerDraft: string) {
  // Counted on from the present state at each call, so a second fill carries a new number even if
  // its text is the same.
  const composerDraftSyncNonce = bridges.getState().composerDraftSyncNonce + 1;
  bridges.change({ composerDraft, composerDraftSyncNonce, composerDraftSyncSource: 'selection' });
}

test('sends, queues, steers and stops; a held Enter does not stop the run that it has started', async () => {
  const bridges = await showComposer();
  // From key to key a busy machine may need longer than whoever presses twice.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now());
  // Registered at once, so that the clock runs again even if an expectation below fails.
  onTestFinished(() => clock.mockRestore());
  // Enter in an empty composer: the list of submitted messages below begins with the next text, so
  // nothing may go out here.
  await userEvent.keyboard('{Enter}');
  await userEvent.keyboard('first line{Shift>}{Enter}{/Shift}second');
  // Five key-downs before one release. The first sends; the four repeats meet an empty field while
  // the run begins, and must not be read as a wish to stop it.
  await userEvent.keyboard('{Enter>5/}');
  // The run has to be under way before the next message, or that would be sent at once instead of
  // queued.
  await expect.element(button('Stop run')).toBeEnabled();
  await userEvent.keyboard('queued{Enter}');
  await expect.element(page.getByRole('listitem').filter({ hasText: 'queued' })).toBeVisible();
  // Left unsent on purpose: editing the queued message now has to put this text away first.
  await userEvent.keyboard('half');
  await button('Edit').click();
  // Written after the edit has begun, it would stand in its place.
  expect(bridges.asked.slice(-2)).toMatchObject([
    { name: 'updateComposerDraft', args: ['half', expect.any(String), expect.any(Object)] },
    { name: 'editQueuedComposerMessage', args: [expect.any(String), 'half'] },
  ]);
  await button('Cancel').click();
  await expect.element(field()).toHaveValue('');
  // Pressed twice, as one does: the second is no wish to stop.
  await userEvent.keyboard('at once{Control>}{Enter}{/Control}{Enter}');
  // Matched loosely, since the session is made by the fake and its id is not known here.
  const thread = expect.objectContaining({ sessionId: expect.any(String) });
  expect(argumentsOf(bridges, 'submitComposer')).toEqual([
    ['first line\nsecond', { thread, leaving: 'first line\nsecond' }],
    ['queued', { thread, leaving: 'queued', deliverAs: 'followUp' }],
    ['at once', { thread, leaving: 'at once', deliverAs: 'steer' }],
  ]);
  // Nothing so far has counted as a stop: not the first Enter, not the repeats, not the second
  // press after the steering message, for which the clock stood still.
  expect(argumentsOf(bridges, 'cancelCurrentRun')).toEqual([]);
  // The inner call also goes through the mock and gives the frozen time, so the clock moves on by
  // exactly 1100 ms. After that pause an Enter in the empty field does stop the run.
  clock.mockReturnValue(performance.now() + 1100);
  await userEvent.keyboard('{Enter}');
  expect(argumentsOf(bridges, 'cancelCurrentRun')).toEqual([[]]);
});

test('keys of an input method send, choose and delete nothing', async () => {
  const bridges = await showComposer();
  const input = cdp() as unknown as { send: (method: string, options: object) => Promise<void> };
  // What a browser gets from an input method: a key that it has taken, and the text as composed so far.
  const taken = async (key: string) => {
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, windowsVirtualKeyCode: 229 });
    await input.send('Input.dispatchKeyEvent', { type: 'keyUp', key, windowsVirtualKeyCode: 229 });
  };
  const compose = async (text: string) => {
    await taken('Process');
    await input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  };

  // The menu must be open first, since otherwise the keys below would have nothing to choose or
  // close.
  await userEvent.keyboard('@');
  await expect.element(page.getByText('Judgments search')).toBeVisible();
  await compose('zu');
  await compose('zulin');
  for (const key of ['Enter', 'Tab', 'ArrowDown', 'Escape']) await taken(key);
  expect(area().value).toBe('@zulin');
  // Ends the composition: the finished text takes the place of zulin, and the @ before it stays.
  await input.send('Input.insertText', { text: '租赁' });
  expect(area().value).toBe('@租赁');
  expect(argumentsOf(bridges, 'submitComposer')).toEqual([]);

  // The same Enter that did nothing during the composition sends now, so the composer has noticed
  // its end.
  await userEvent.keyboard(' ok{Enter}');
  expect(sent(bridges)).toEqual(['@租赁 ok']);
});

test('the entry that Enter would take is heard before it is taken', async () => {
  await showComposer();
  // What a screen reader would be led to from the text area: the element named by
  // aria-activedescendant, and that only if it is a selected option inside a listbox. Anything
  // less counts as silence.
  const heard = () => {
    const option = document.getElementById(area().getAttribute('aria-activedescendant') ?? '');
    return option?.closest('[role=listbox]') && option.matches('[role=option][aria-selected=true]')
      ? option.textContent
      : undefined;
  };
  // The steps build on one another and can't be reordered: the second begins by taking the entry
  // that the first has found, the third selects the whole text and types over it.
  for (const [keys, expected] of [
    ['See @not', 'Letters/Notice 14 April.pdf'],
    ['{Enter}/mod', 'Model'],
    ['{Control>}a{/Control}/thinking', 'Off'],
  ] as const) {
    await userEvent.keyboard(keys);
    // In place of an entry the poll yields the present text and the word silence, so a failure
    // tells how far the typing had come.
    await expect.poll(() => heard() ?? `${area().value}: silence`).toContain(expected);
  }
  await userEvent.keyboard('{Escape}');
  expect(heard()).toBeUndefined();
});

test('what a menu has written can be taken back with the keyboard', async () => {
  await showComposer();
  await userEvent.keyboard('See @not');
  await userEvent.keyboard('{Enter}');
  await expect.element(field()).toHaveValue('See @Letters/Notice 14 April.pdf ');
  // One undo is enough because the menu's text is written as a single typed change. Between the
  // two texts See @ is common, so places 5 to 8 (not) are replaced in one insertion; assigning the
  // value would have left nothing to undo.
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(field()).toHaveValue('See @not');
});

test('a draft of 400 KB comes back without stopping the window', async () => {
  const bridges = await showComposer();
  // 50 characters times 8000 make 400,000. With far more than 40 lines the text is assigned to the
  // element, not typed into it.
  const draft = 'The bank confirms the rent for April and for May.\n'.repeat(8000);
  const before = performance.now();
  fill(bridges, draft);
  await vi.waitFor(() => expect(area().value.length).toBe(draft.length));
  // Typed line by line it would take a minute on a quiet machine.
  expect(performance.now() - before).toBeLessThan(await onThisMachine(10_000));
  // In the empty field the caret stood at 0, which is also the end of what is replaced, so it
  // moves behind all that was inserted.
  expect(area().selectionStart).toBe(draft.length);
});

test('another window’s words arrive around the caret, and wait for an input method to finish', async () => {
  const bridges = await showComposer();
  // First the other window's words reach the state, then the pending save is answered. In this
  // order the answer is merged with words that the writer here has not seen yet.
  const hear = (composerDraft: string) => {
    const composerDraftSyncNonce = bridges.getState().composerDraftSyncNonce + 1;
    bridges.change({ composerDraft, composerDraftSyncNonce, composerDraftSyncSource: 'remote-persist' });
    answer();
  };
  // The other window is always faster: what is written here finds its words.
  let answer = () => {};
  // A save stays open until the next hear. The state is read when the answer is given, not when
  // the save is asked for, so the merge has the newest draft.
  bridges.desktop.updateComposerDraft = (typed, madeFrom = '') =>
    new Promise((resolve) => {
      answer = () => {
        const state = bridges.getState();
        resolve({ ...state, composerDraft: mergeDrafts(madeFrom, typed, state.composerDraft) });
      };
    });
  hear('The notice is void');
  await expect.element(field()).toHaveValue('The notice is void');
  // Just before the word is. The new text replaces the first letter, places 0 to 1, with 12
  // characters, so the caret goes to 11 - 1 + 12 = 22, which is again just before is.
  area().setSelectionRange(11, 11);
  hear('Dear Sirs, the notice is void');
  await expect.element(field()).toHaveValue('Dear Sirs, the notice is void');
  await userEvent.keyboard('of April ');
  expect(area().value).toBe('Dear Sirs, the notice of April is void');

  const input = cdp() as unknown as { send: (method: string, options: object) => Promise<void> };
  await input.send('Input.imeSetComposition', { text: 'zu', selectionStart: 2, selectionEnd: 2 });
  hear('Dear Sirs, the notice is void, and late');
  // Nothing is expected to happen, so there is no change to wait for; the pause gives a wrong
  // write the time to show itself.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(area().value).toBe('Dear Sirs, the notice of April zuis void');
  // Had the text been written over in between, the composition would have been broken off and
  // could not grow from zu to zul.
  await input.send('Input.imeSetComposition', { text: 'zul', selectionStart: 3, selectionEnd: 3 });
  // The end of the composition is what lets the held-back words in; no further message from the
  // other window is needed.
  await input.send('Input.insertText', { text: '租' });
  await expect.element(field()).toHaveValue('Dear Sirs, the notice of April 租is void, and late');
  expect(area().selectionStart).toBe('Dear Sirs, the notice of April 租'.length);
});

test('case contexts stay behind the text, whatever is written, chosen and removed', async () => {
  const bridges = await showComposer();
  // The quote is left out altogether when there is none, not passed as undefined.
  const block = (name: string, quote?: string) =>
    caseContextBlock({ files: [{ fileId: name, versionId: '1', name }], ...(quote && { quote }) });
  // The blocks are part of the draft's text, yet the field shows just the words before them. The
  // quote of 60 characters is cut to 55 in its label.
  fill(bridges, `Explain${block('Lease.docx', 'x'.repeat(60))}${block('Notice.pdf')}`);
  await expect.element(field()).toHaveValue('Explain');
  await expect.element(page.getByText(`▤ Lease.docx · “${'x'.repeat(55)}”`)).toBeVisible();

  await field().click();
  await userEvent.keyboard(' this @repl{Enter}');
  await expect.element(field()).toHaveValue('Explain this @Letters/Reply to landlord.md ');
  // Takes away the first context, the lease. The notice must survive, and be sent behind the words
  // that were written after it had come.
  await button('Remove file context').first().click();
  await button('Send message').click();
  expect(sent(bridges)).toEqual([`Explain this @Letters/Reply to landlord.md ${block('Notice.pdf')}`]);

  fill(bridges, `And this${block('Lease.docx')}`);
  await expect.element(field()).toHaveValue('And this');
  await field().click();
  await userEvent.keyboard('{Enter}');
  const waiting = page.getByRole('listitem').filter({ hasText: 'And this' });
  await expect.element(waiting).toHaveTextContent('▤ Lease.docx');
  // The raw block contains this key, so its absence shows that the waiting message is drawn with a
  // label instead of the block.
  expect(waiting.element().textContent).not.toContain('versionId');
});

test('a command that needs a choice asks for it, and leaves typed text alone', async () => {
  const bridges = await showComposer();
  await userEvent.keyboard('/mo{Enter}');
  await expect.element(button('Clear Model')).toBeVisible();
  await expect.element(field()).toHaveValue('');
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect(argumentsOf(bridges, 'setSessionModel')).toEqual([['harbour', 'forfeit', 'lumen', 'lumen-3-swift']]);
  await expect.element(button('Clear Model')).not.toBeInTheDocument();

  // The picker finds what is typed in the main process before it changes anything there.
  await userEvent.keyboard('Draft the reply');
  // The button bears the provider and model chosen a few lines above, so this step depends on that
  // choice.
  await button('lumen:lumen-3-swift').click();
  // These keys go to the picker's search; the draft in the field must not gain the word north.
  await userEvent.keyboard('north{ArrowDown}{Enter}');
  expect(bridges.asked.slice(-2).map(({ name }) => name)).toEqual(['updateComposerDraft', 'setSessionModel']);
  await expect.element(field()).toHaveValue('Draft the reply');
});

test('a skill that is chosen behind other words leads the message, where it counts', async () => {
  const bridges = await showComposer();
  await userEvent.keyboard('The lease, please /contr{Enter}');
  await expect.element(field()).toHaveValue('/skill:contract-review The lease, please ');
  // A second skill takes the place of the first at the head of the message; the two don't pile up.
  await userEvent.keyboard('/evid{Enter}');
  // The Enter before this one chose the entry, this one sends.
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(sent(bridges)).toEqual(['/skill:evidence-index The lease, please ']));
});

test('Escape closes a menu until the text changes; a command goes out as if typed; /tree opens the tree', async () => {
  const bridges = await showComposer();
  const entry = page.getByRole('option', { name: /^Status/ });
  await userEvent.keyboard('/stat');
  await expect.element(entry).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(entry).not.toBeInTheDocument();
  // The added letter makes /statu and brings the menu back, so Enter completes the command and
  // sends it in one go.
  await userEvent.keyboard('u{Enter}');
  await vi.waitFor(() => expect(sent(bridges)).toEqual(['/status']));

  await userEvent.keyboard('{Enter}');
  await userEvent.keyboard('/tree now{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('/tree does not take arguments.');
  // The locator's own fill, which edits the field as a user would; the fill above changes the
  // draft from the main process. It also clears away the refused command.
  await field().fill('/tree ');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('dialog')).toBeVisible();
  // The one message is /status. Neither form of /tree may go out as text.
  expect(argumentsOf(bridges, 'submitComposer')).toHaveLength(1);
});

test('what is typed while a message goes out is the next one; a message that fails to go comes back', async () => {
  const bridges = await showComposer();
  const { submitComposer } = bridges.desktop;
  let refuse = (_error: Error) => {};
  // Each submission puts its own reject into refuse, so a call of refuse always fails the latest
  // message.
  bridges.desktop.submitComposer = () => new Promise((_resolve, reject) => (refuse = reject));
  const log = vi.spyOn(console, 'error').mockReturnValue();
  await userEvent.keyboard('first{Enter}');
  refuse(new Error('gone'));
  await expect.element(field()).toHaveValue('first');
  // The first text goes out again, and next is typed while its fate is still open.
  await userEvent.keyboard('{Enter}next');
  refuse(new Error('gone'));
  await new Promise((resolve) => setTimeout(resolve, 30));
  // The returned message goes before the newer words, with an empty line between them, so neither
  // overwrites the other.
  await expect.element(field()).toHaveValue('first\n\nnext');
  log.mockRestore();
  bridges.desktop.submitComposer = submitComposer!;
});

test('the add menu puts a file where the caret was, and is left by keys alone', async () => {
  const bridges = await showComposer();
  fill(bridges, 'Compare with the notice');
  await expect.element(field()).toHaveValue('Compare with the notice');
  // Directly behind Compare, which has seven letters. Opening the menu takes the focus away, but
  // the place has to be remembered.
  area().setSelectionRange(7, 7);
  await button('Add to conversation').click();
  await userEvent.keyboard('mention{Enter}');
  await userEvent.keyboard('lease{Enter}');
  // Two spaces follow the file: one comes with the mention, the other stood in the text already.
  await expect.element(field()).toHaveValue('Compare @Lease 2019.docx  with the notice');
  await vi.waitFor(() => expect(area().selectionStart).toBe('Compare @Lease 2019.docx '.length));
  expect(document.activeElement).toBe(area());

  await button('Add to conversation').click();
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(button('Manage skills and extensions…')).toHaveFocus();
  // Escape here leaves just what Enter has opened: the menu stays, with the focus in its search.
  // The next Escape closes it and gives the focus back to its button.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}{Escape}');
  await expect.element(page.getByRole('textbox', { name: 'Search materials and capabilities' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Add to conversation')).toHaveFocus();
});

test('skills are found and listed by the names that the window shows', async () => {
  const bridges = await showComposer();
  const { runtimeByWorkspace } = bridges.getState();
  const named = Object.entries(runtimeByWorkspace).map(([id, runtime]) => {
    const names = ['民事起诉状', '案卷时间线'];
    // Just two skills are kept, which is why there is a name for each.
    const skills = runtime.skills.slice(0, 2).map((skill, at) => ({ ...skill, displayName: names[at]! }));
    return [id, { ...runtime, skills }];
  });
  bridges.change({ runtimeByWorkspace: Object.fromEntries(named) });
  // Found by the shown name Timeline, but written with the skill's own name, evidence-index.
  await userEvent.keyboard('/timeline{Enter}');
  await expect.element(field()).toHaveValue('/skill:evidence-index ');
  await button('Add to conversation').click();
  const entries = () => Array.from(document.querySelectorAll('.add-menu [data-entry]'), (row) => row.textContent);
  expect(entries().slice(2, 4)).toEqual([
    expect.stringMatching(/^Statement of claim/),
    expect.stringMatching(/^Timeline/),
  ]);
});

test('files are dropped, images pasted; text is left to the text area, what is too large is named', async () => {
  const bridges = await showComposer();
  // The second has no type and its ending in capitals, so it can be known for an image by its name
  // alone. The third is 1 MB over the limit.
  const files = [
    new File(['%PDF'], 'Notice.pdf', { type: 'application/pdf' }),
    new File([Uint8Array.of(1, 2, 3)], 'scan.PNG'),
    new File([new Uint8Array(21 * 1024 * 1024)], 'poster.png', { type: 'image/png' }),
  ];
  // Tells whether the composer took the event for itself: dispatchEvent returns false once a
  // handler has prevented the default. False therefore means that the browser is left to deal with
  // it.
  const give = (kind: 'drop' | 'paste', given: readonly File[], text = '') => {
    const data = new DataTransfer();
    for (const file of given) data.items.add(file);
    if (text) data.setData('text/plain', text);
    if (text) data.setData('text/html', `<b>${text}</b>`);
    const event =
      kind === 'drop'
        ? new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer: data })
        : new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData: data });
    return !area().dispatchEvent(event);
  };
  expect(give('drop', files)).toBe(true);
  await expect.element(page.getByRole('alert')).toHaveTextContent('Images over 20 MB cannot be attached: poster.png');
  await vi.waitFor(() =>
    expect(bridges.getState().composerAttachments).toMatchObject([
      { kind: 'file', name: 'Notice.pdf', fsPath: '/home/ann/Notice.pdf', sizeBytes: 4 },
      { kind: 'image', name: 'scan.PNG', mimeType: 'image/png' },
    ]),
  );
  expect(give('drop', [], 'dragged text')).toBe(true);
  expect(give('paste', [], 'words')).toBe(false);
  // A pasted file that is no image is left alone, and so is an image that comes with text, as in
  // the next line. An image by itself is attached.
  expect(give('paste', files.slice(0, 1))).toBe(false);
  expect(give('paste', files.slice(1, 2), 'a table with its picture')).toBe(false);
  expect(give('paste', files.slice(1, 2))).toBe(true);
  // Two from the drop and one from the last paste; the pastes that were left alone have added
  // nothing.
  await vi.waitFor(() => expect(bridges.getState().composerAttachments).toHaveLength(3));
  await button('Remove Notice.pdf').click();
  await button('Send message').click();
  // Attachments are enough for a message: it goes out with no text.
  expect(sent(bridges)).toEqual(['']);
});

test('what was dropped on one thread reaches that one only; a draft is gone on with at its end', async () => {
  const bridges = await showComposer();
  let finish = () => {};
  // Holds the file's path back until finish is called, so that the thread can be changed while the
  // drop is still being worked on.
  window.corvelaneApp!.getPathForFile = () => new Promise((resolve) => (finish = () => resolve('/Secret.pdf')));
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(['%PDF'], 'Secret.pdf', { type: 'application/pdf' }));
  area().dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));

  fill(bridges, 'half a sentence');
  await page.getByRole('button', { name: 'Earn-out calculation' }).first().click();
  await vi.waitFor(() => expect(bridges.getState().selectedWorkspaceId).toBe('pellworth'));
  finish();
  await vi.waitFor(() => {
    const [added] = argumentsOf(bridges, 'addComposerAttachments');
    // The workspace where the file was dropped, though another one is selected by the time its
    // path is known.
    expect(added).toMatchObject([[{ name: 'Secret.pdf' }], { workspaceId: 'harbour' }]);
  });
  await expect.element(field()).toHaveFocus();
  // Typed without placing the caret first. If it stood at the beginning, these words would land
  // before the draft.
  await userEvent.keyboard(' more');
  await expect.element(field()).toHaveValue('half a sentence more');
});

test('a question that waits for its files is asked wherever somebody looks by then, unless it was changed', async () => {
  const bridges = await showComposer();
  let finish: (() => void) | undefined;
  window.corvelaneApp!.getPathForFile = () => new Promise((resolve) => (finish = () => resolve('/Rent.pdf')));
  // Returns once the path has been asked for. Resetting finish first keeps the second drop from
  // mistaking the first one's function for its own.
  const drop = async () => {
    finish = undefined;
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['%PDF'], 'Rent.pdf', { type: 'application/pdf' }));
    area().dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
    await vi.waitFor(() => expect(finish).toBeDefined());
  };
  await drop();
  // Enter comes while the file is pending, so the question waits; the words typed after it call
  // the sending off.
  await userEvent.keyboard('What is the rent?{Enter}, after all');
  finish!();
  await vi.waitFor(() => expect(argumentsOf(bridges, 'addComposerAttachments')).toHaveLength(1));
  await expect.element(field()).toHaveValue('What is the rent?, after all');

  await field().fill('What is the rent?');
  await drop();
  await userEvent.keyboard('{Enter}');
  await page.getByRole('button', { name: 'Earn-out calculation' }).first().click();
  await vi.waitFor(() => expect(bridges.getState().selectedWorkspaceId).toBe('pellworth'));
  // The question is still unchanged, so it goes out now, and to the thread it was written in. The
  // exact list below also proves that the first round sent nothing.
  finish!();
  const thread = expect.objectContaining({ workspaceId: 'harbour' });
  const question = ['What is the rent?', { thread, leaving: 'What is the rent?' }];
  await vi.waitFor(() => expect(argumentsOf(bridges, 'submitComposer')).toEqual([question]));
});

test('a file that can’t be attached holds up neither the others nor the message', async () => {
  const bridges = await showComposer();
  // Fails once, for Lost.pdf, which is dropped first. The call for Notice.pdf goes through to the
  // usual method.
  vi.spyOn(window.corvelaneApp!, 'getPathForFile').mockRejectedValueOnce(new Error('The file is gone.'));
  const dataTransfer = new DataTransfer();
  for (const name of ['Lost.pdf', 'Notice.pdf']) dataTransfer.items.add(new File(['%PDF'], name));
  area().dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
  await vi.waitFor(() => expect(bridges.getState().composerAttachments).toMatchObject([{ name: 'Notice.pdf' }]));
  await button('Send message').click();
  await vi.waitFor(() => expect(argumentsOf(bridges, 'submitComposer')).toHaveLength(1));
});

test('a disabled extension is switched on before it is mentioned, unless the text went on', async () => {
  const bridges = await showComposer();
  // Switches every extension of the one workspace at once, and passes on what change returns,
  // which then serves as the bridge's answer.
  const setEnabled = (enabled: boolean) => {
    const { runtimeByWorkspace } = bridges.getState();
    const runtime = runtimeByWorkspace['harbour']!;
    const extensions = runtime.extensions.map((extension) => ({ ...extension, enabled }));
    return bridges.change({ runtimeByWorkspace: { ...runtimeByWorkspace, harbour: { ...runtime, extensions } } });
  };
  let finish = () => {};
  // The state changes when finish is called, not when the switch is pressed, which leaves time to
  // type in between.
  bridges.desktop.setExtensionEnabled = () => new Promise((resolve) => (finish = () => resolve(setEnabled(true))));
  setEnabled(false);
  await userEvent.keyboard('Ask @jud{Enter}');
  await expect.element(button('Enable Judgments search')).toBeDisabled();
  // One more letter, and the text is no longer the one the choice was made for. The extension is
  // still enabled, but no mention is written over the words.
  await userEvent.keyboard('g');
  finish();
  await expect.element(page.getByText('Disabled')).not.toBeInTheDocument();
  await expect.element(field()).toHaveValue('Ask @judg');

  setEnabled(false);
  await button('Enable Judgments search').click();
  finish();
  await expect.element(field()).toHaveValue('Ask @Judgments-search ');
});
