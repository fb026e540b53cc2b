/*
 * Mounts ResourceReader over the sample case, mostly in a real browser pane whose bridges are
 * fakes, and checks what it shows, what it asks of the bridges and what it reports. Host plays the
 * page around the reader: it loads the case, finds the file by name and holds the reading state
 * and the case, so that changes come back as props. showReader wraps Host with spies and gives
 * back the bridges, whose functions a test may replace before or after the case is drawn. Reports
 * of saving live in a map of the reader's module, so what one reader saved can be told by a reader
 * mounted later in the same test.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { CaseFile, Matter } from '../../../common/case.ts';
import { showPane } from '../../testing/show.tsx';
import { useRequests } from '../../ui/app-state.tsx';
import type { FileResource, ReadingState } from '../case-resource.ts';
import { ResourceReader, type ResourceReaderProps } from './resource-reader.tsx';

/**
 * These callbacks end in the test's spies. onReading and onMatter are left out because Host
 * answers them with its own state.
 */
type Reports = Pick<ResourceReaderProps, 'onOpen' | 'onSource' | 'onPrompt'>;

/**
 * The fields taken from FileResource are laid over the resource that Host builds, so a test can
 * give another ref, a citation or an owning case. The kind can't be changed, and the title is the
 * file's name.
 */
interface Shown extends Partial<Omit<FileResource, 'kind' | 'title'>> {
  name: string;
  reading?: ReadingState;
  matter?: (matter: Matter) => Partial<Matter>;
}

/** A reader over the sample case, which keeps what it reports as the workspace does. */
function Host({ name, reading: first = {}, matter: change, reports, ...resource }: Shown & { reports: Reports }) {
  const { legal } = useRequests();
  const [held, setHeld] = useState<Matter>();
  // Used for the first render only. Later changes come through onReading and are merged field by
  // field, so reporting a position doesn't lose the selection.
  const [reading, setReading] = useState(first);
  if (!held) {
    // The change is laid over the loaded case at the top level only: a test that returns files
    // replaces the whole list and must carry over the entries it wants to keep. It is applied at
    // loading and not again, so a case handed to onMatter later stands as it is.
    legal.project('harbour').then((matter) => setHeld({ ...matter, ...change?.(matter) }), console.error);
    return null;
  }
  // Looked up in the changed case, so the default ref below follows a currentVersionId that the
  // test has altered. A name that the case doesn't hold fails at file.id.
  const file = held.files!.find((one) => one.name === name)!;
  return (
    <div className="documents" style={{ width: 640, height: 620 }}>
      <ResourceReader
        matter={held}
        resource={{
          kind: 'file',
          title: name,
          ref: { fileId: file.id, versionId: file.currentVersionId },
          ...resource,
        }}
        reading={reading}
        active
        onReading={(changes) => setReading((before) => ({ ...before, ...changes }))}
        onMatter={setHeld}
        onActivate={() => undefined}
        {...reports}
      />
    </div>
  );
}

function showReader(shown: Shown) {
  const reports = { onOpen: vi.fn<Reports['onOpen']>(), onSource: vi.fn(), onPrompt: vi.fn() };
  // Nothing of the reader is drawn until the promise of the case resolves. A test that replaces a
  // bridge function right after this call is therefore in time for the reader's first request.
  const bridges = showPane(<Host {...shown} reports={reports} />);
  // The list is filtered anew at each call. Inside a poll it has to be called again, because an
  // array taken earlier doesn't grow.
  return { ...reports, bridges, asked: (name: string) => bridges.asked.filter((one) => one.name === name) };
}

/**
 * Without exact, a name matches as a part of a longer one and in either case, so a short name such
 * as Ask could find more than one button.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * A passage without an ordinal. On saving, the reader then looks at index 0 - 1 = -1, finds no
 * anchor and sends the passage without a place.
 */
const select = (text: string): ReadingState => ({ selection: { text, location: 'Paragraph 2' } });

/** As often as it takes: in strict mode the reader begins to listen twice, the second time a moment after it is drawn. */
async function markLine(text: string) {
  // One attempt, which answers for this moment and doesn't wait. It is false while the text isn't
  // drawn, and also when the selection was made but nobody heard it or the reader hasn't yet drawn
  // the result.
  const mark = () => {
    const shown = document.querySelector('pre');
    const content = shown?.firstChild;
    if (!shown || !content) return false;
    // Only the first child of the pre is searched, so the words must lie within that one text
    // node. For words found at offset 10 that are 10 characters long, the selection runs from 10
    // to 20.
    const from = content.nodeValue!.indexOf(text);
    // Press, selection and release follow in the order in which a hand makes them. The release
    // comes last, when the selection is complete.
    shown.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    getSelection()!.setBaseAndExtent(content, from, content, from + text.length);
    document.body.dispatchEvent(new MouseEvent('mouseup', { bubbles: true }));
    // The reader has taken the passage once some element bears it as its title. That is the sign
    // for the poll to stop.
    return page.getByTitle(text, { exact: true }).elements().length > 0;
  };
  await expect.poll(mark).toBe(true);
}

test('What is typed for one passage is never offered for another, and is saved for its own', async () => {
  const { bridges, asked, onOpen } = showReader({ name: 'Reply to landlord.md' });
  const field = page.getByRole('textbox', { name: 'Replacement text' });
  await markLine('All rights are reserved.');
  await button('Edit passage').click();
  await field.fill('Our client reserves every right.');
  await button('Cancel').click();

  await markLine('Dear Sirs,');
  await button('Edit passage').click();
  // The field starts from the words of the new passage. The sentence typed and cancelled for the
  // first one must not turn up here.
  await expect.element(field).toHaveValue('Dear Sirs,');
  await field.fill('Dear Madam,');

  // The file is the one being read and only the version is new, so the options expected below hold
  // no copyOf.
  const saved = { fileId: 'file-5', versionId: 'new', conflict: true, message: '已保留候选版本' };
  bridges.legal.editFile = () => saved;
  // The words are saved by then: this must not look like a failure, or they are saved twice.
  bridges.legal.get = () => {
    throw new Error('The drive was pulled out');
  };
  await button('Save revision').click();
  // markLine goes through the drawn text, so here the selection has an ordinal and the anchor's id
  // is sent as the last argument. Its exact number doesn't matter to this test.
  const place = expect.stringMatching(/-\d+$/) as string;
  // The first two arguments, the case and the ref, are cut off. What remains is the passage, its
  // replacement and the place.
  await expect.poll(() => asked('editFile')[0]?.args.slice(2)).toEqual(['Dear Sirs,', 'Dear Madam,', place]);
  await expect
    .poll(() => onOpen.mock.lastCall)
    .toEqual([
      { fileId: 'file-5', versionId: 'new' },
      { pin: true, activate: true },
    ]);
  await expect.element(field).not.toBeInTheDocument();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('What a change beside the file says is told with the current version, until the file has it', async () => {
  // Makes a version that stands beside the file: a copy of the newest document in which one word
  // differs. currentVersionId stays as it was, so the reader opens the current version and has to
  // tell of the other.
  const withKept = (matter: Matter): Partial<Matter> => {
    const file = matter.files!.find(({ name }) => name === 'Reply to landlord.md')!;
    // A version and its document share one id, which is why the id found here serves to look up
    // the document in the next step.
    const { id: madeFrom } = file.versions.at(-1)!;
    const document = matter.documents.find(({ id }) => id === madeFrom)!;
    const anchors = document.anchors.map((one) => ({ ...one, text: one.text.replace('Sirs', 'Madam') }));
    const kept = { id: 'kept', documentId: 'kept', hash: '', createdAt: '2099', origin: 'user', madeFrom } as const;
    const versions = [...file.versions, { ...kept, conflict: true }];
    return {
      documents: [...matter.documents, { ...document, id: 'kept', anchors }],
      files: matter.files!.map((one) => (one === file ? { ...file, versions } : one)),
    };
  };
  const { bridges, onOpen, asked } = showReader({ name: 'Reply to landlord.md', matter: withKept });
  const notice = page.getByText('A change is not in the file: “Dear Madam,” instead of “Dear Sirs,”.');
  await expect.element(notice).toBeVisible();
  // With no fresh case to read, the reader still holds the one in which the change is waiting.
  // What it shows after each attempt then comes from the answer alone.
  bridges.legal.get = () => {
    throw new Error('It comes with the next change');
  };
  let isOpen = true;
  // The ref that arrives names the waiting version. While the file is open it is returned
  // unchanged, and from this equality the reader knows that the change goes on waiting: it tells
  // so in place and opens nothing. The new id, both, makes it open that version.
  bridges.legal.applyWaiting = (_id: string, ref: { fileId: string; versionId: string }) =>
    isOpen
      ? { ...ref, conflict: true, message: 'It is open in Word' }
      : { ...ref, versionId: 'both', conflict: false, message: 'Saved' };
  await button('Apply to the current version').click();
  await expect.element(page.getByText('It is open in Word')).toBeVisible();
  // The answer has taken the place of the notice, so the same waiting change isn't told twice.
  await expect.element(notice).not.toBeInTheDocument();
  expect(onOpen).not.toHaveBeenCalled();
  isOpen = false;
  await button('Apply to the current version').click();
  await expect.poll(() => onOpen.mock.lastCall?.[0]).toMatchObject({ versionId: 'both' });
  // Each attempt must name the waiting version and not the one on display, also the second, which
  // follows a refusal.
  expect(asked('applyWaiting').map(({ args }) => args[1])).toMatchObject([
    { versionId: 'kept' },
    { versionId: 'kept' },
  ]);
});

test('A failed attempt to save does not stand above the success of the one before', async () => {
  const reading = { ...select('Dear Sirs,'), editing: true, replacement: 'Dear Madam,' };
  // An empty pane is mounted only to reach the sample case, since the ids are needed before a
  // reader can be given its ref.
  const matter = await showPane(null).legalApp.project('harbour');
  const { id: fileId, versions } = matter.files!.find(({ name }) => name === 'Reply to landlord.md')!;
  const [first, second] = versions.map(({ id }) => id);
  const before = showReader({ name: 'Reply to landlord.md', ref: { fileId, versionId: first! }, reading });
  // The answer names the second version, so its message is kept under that id, for the reader of
  // that version and not for this one.
  before.bridges.legal.editFile = () => ({
    fileId,
    versionId: second!,
    conflict: false,
    message: '已保存文件，供律师复核。',
  });
  await button('Save revision').click();
  await expect.poll(() => before.onOpen.mock.calls.length).toBe(1);

  // This reader takes the kept message when it is mounted, as a new tab would. It must therefore
  // be mounted after the save above was answered, which the poll on onOpen ensures.
  const { bridges } = showReader({ name: 'Reply to landlord.md', ref: { fileId, versionId: second! }, reading });
  await expect.element(page.getByText('Saved, for the lawyer to review.')).toBeVisible();
  bridges.legal.editFile = () => {
    throw new Error('The drive is full');
  };
  // A new attempt clears the old message before it asks for anything. The failure then stands
  // alone, although no new success has replaced the old one.
  await button('Save revision').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('The drive is full');
  await expect.element(page.getByText('Saved, for the lawyer to review.')).not.toBeInTheDocument();
});

test('What was saved asks once for a review, until somebody has reviewed it', async () => {
  const reading = { ...select('Dear Sirs,'), editing: true, replacement: 'Dear Madam,' };
  const matter = await showPane(null).legalApp.project('harbour');
  const { id: fileId, currentVersionId: versionId } = matter.files!.find(
    ({ name }) => name === 'Reply to landlord.md',
  )!;
  const before = showReader({ name: 'Reply to landlord.md', reading });
  // The answer names the current version itself, which is the one that the next reader shows by
  // default. So the message reaches that reader without a ref being given.
  before.bridges.legal.editFile = () => ({ fileId, versionId, conflict: false, message: '已保存文件，供律师复核。' });
  await button('Save revision').click();
  await expect.poll(() => before.onOpen.mock.calls.length).toBe(1);

  // Sets the case one revision ahead of the draft on which the version rests. At revision 4 the
  // case becomes 5 and the draft stays at 4, which would by itself call for a notice that the
  // facts have changed.
  const restOnOldFacts = ({ files = [], artifacts, revision }: Matter): Partial<Matter> => ({
    revision: revision + 1,
    artifacts: [...artifacts, { ...artifacts[0]!, id: 'draft', basedOnRevision: revision }],
    files: files.map((file) => ({
      ...file,
      versions: file.versions.map((one) => (one.id === versionId ? { ...one, artifactId: 'draft' } : one)),
    })),
  });
  const { bridges } = showReader({ name: 'Reply to landlord.md', matter: restOnOldFacts });
  const notice = page.getByText('Saved, for the lawyer to review.');
  await expect.element(notice).toBeVisible();
  // Both grounds for a review hold at once, but only the message about the save may be seen.
  await expect.element(page.getByText('Case materials or facts have changed')).not.toBeInTheDocument();
  // Returns the case as it was loaded at the start, without the draft. It replaces the held case,
  // so after the review the older facts give no ground for a notice either.
  bridges.legal.reviewFile = () => matter;
  await button('Mark as reviewed').click();
  await expect.element(notice).not.toBeInTheDocument();
});

test('A version that was left beside the file says so, and where the newest is, in one notice', async () => {
  const { onOpen } = showReader({
    name: 'Reply to landlord.md',
    ref: { fileId: 'file-5', versionId: 'kept' },
    // Builds the chain last, kept, applied, each made from the one before. The reader is opened on
    // kept while the file has moved on to applied, so the version is both beside the file and
    // behind it.
    matter: ({ files = [] }) => ({
      files: files.map((file) => {
        if (file.id !== 'file-5') return file;
        const last = file.versions.at(-1)!;
        const kept = { ...last, id: 'kept', madeFrom: last.id, conflict: true };
        const versions = [...file.versions, kept, { ...last, id: 'applied', madeFrom: 'kept' }];
        return { ...file, versions, currentVersionId: 'applied' };
      }),
    }),
  });
  await expect.element(page.getByText('This version is not in the file')).toBeVisible();
  // Two facts are true of this version, and they must share one banner.
  expect(document.querySelectorAll('.reader-notices .banner')).toHaveLength(1);
  await button('Refresh to latest').click();
  expect(onOpen.mock.lastCall![0]).toMatchObject({ versionId: 'applied' });
});

test('× takes the mark from the words, so that they can be marked again', async () => {
  showReader({ name: 'Reply to landlord.md' });
  await markLine('Dear Sirs,');
  await button('Clear selection').click();
  expect(getSelection()!.isCollapsed).toBe(true);
  // This is the check itself: markLine ends only when the passage is shown as selected again,
  // which a selection left standing in the reader's state could hide, had it not been cleared
  // first.
  await markLine('Dear Sirs,');
});

test('A question carries the exact version and the passage', async () => {
  const { onPrompt } = showReader({ name: 'Lease 2019.docx', reading: select('To pay the rent') });
  await button('Ask').click();
  // lastCall is undefined until the spy has been called, and the next step takes it apart.
  await expect.poll(() => onPrompt.mock.lastCall).toBeDefined();
  const [text] = onPrompt.mock.lastCall!;
  expect(text).toMatch(/^Explain this passage and check its sources\.\n/);
  // The fragment spans the end of the list of files and what follows it, so it also proves that
  // the quote and the location belong to the same block as the file's name.
  expect(text).toContain('"name":"Lease 2019.docx"}],"quote":"To pay the rent","location":"Paragraph 2"');
});

test('A version of another case can be read and asked about, and nothing else', async () => {
  // Editing is already switched on in the reading state. The save button must stay away even so,
  // because the version belongs to another case.
  const { asked } = showReader({
    name: 'Lease 2019.docx',
    ownerMatterId: 'matter-pellworth',
    ownerMatterName: 'Pellworth share purchase',
    reading: { ...select('rent'), editing: true },
  });
  await expect.element(page.getByText('Source project: Pellworth share purchase')).toBeVisible();
  await expect.element(button('Ask')).toBeVisible();
  // The bytes are asked of the owning case and not of harbour, in which the reader is open.
  await expect.poll(() => asked('previewFile')[0]?.args[0]).toBe('matter-pellworth');
  for (const name of ['Request change', 'Edit passage', 'Save revision']) {
    await expect.element(button(name)).not.toBeInTheDocument();
  }
});

test('A recognised page is shown without looking for its words, which the file does not hold', async () => {
  // The text stands nowhere in the drawn page, so a search for it would end in the alert. The
  // reader passes on page 2 and leaves the words out.
  const source = {
    id: 'a-2',
    documentId: 'a',
    ordinal: 2,
    text: 'Recognised words',
    label: '第 2 页 · OCR 待核对',
    page: 2,
  };
  showReader({ name: 'Notice 14 April.pdf', source });
  await expect.element(page.getByText('2 / 2')).toBeVisible();
  // Waits until the text of the page is there. Only then does the missing alert below mean that no
  // search failed.
  await expect.poll(() => document.querySelector('.textLayer')?.textContent).toContain('Schedule');
  await expect.element(page.getByText('Page 2 · OCR needs review')).toBeVisible();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('That a citation was not found is told of that one only', async () => {
  const place = { id: 'a-2', documentId: 'a', ordinal: 2, label: '第 2 页', page: 2 };
  // showReader fixes its props once. Here the citation has to change under a reader that stays
  // mounted, so the test renders Host itself.
  const reports = { onOpen: vi.fn(), onSource: vi.fn(), onPrompt: vi.fn() };
  function Citations() {
    // The reader remembers the citation that it couldn't find as an object and compares by
    // identity. Both citations have the same id and page, yet the new object is enough to end the
    // alert.
    const [source, setSource] = useState({ ...place, text: 'Words of another version' });
    return (
      <>
        <button type="button" onClick={() => setSource({ ...place, text: 'Schedule\n✎ Lee: Not agreed.' })}>
          Next
        </button>
        <Host name="Notice 14 April.pdf" source={source} reports={reports} />
      </>
    );
  }
  showPane(<Citations />);
  await expect.element(page.getByRole('alert')).toHaveTextContent('could not be located');
  await button('Next').click();
  // The page is seen, and what was remarked on it is not.
  await expect.element(page.getByText('✎ Lee: Not agreed.', { exact: true })).toBeVisible();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('While a scan is recognised its reader names the page', async () => {
  const recognising = { page: 3, left: 4 };
  showReader({
    name: 'Notice 14 April.pdf',
    // Every document gets the state, which spares looking up the one that belongs to the file.
    matter: ({ documents }) => ({ documents: documents.map((one) => ({ ...one, status: 'processing', recognising })) }),
  });
  await expect.element(page.getByRole('status')).toHaveTextContent('Recognizing page 3, then 4 more…');
});

test('A file that can not be loaded says so and is tried again, also when the window is used again', async () => {
  const { asked, bridges } = showReader({ name: 'Messages with agent.txt' });
  // The working answer is kept so that the same request can succeed later in the test.
  const answer = bridges.legal.previewFile!;
  let isReachable = false;
  bridges.legal.previewFile = (...args) => {
    if (!isReachable) throw new Error('案件不存在');
    return answer(...args);
  };
  await expect.element(page.getByRole('alert')).toHaveTextContent("This case doesn't exist.");
  // Counted instead of expecting a fixed number, since the reader may have asked more than once by
  // now.
  const before = asked('previewFile').length;
  await button('Retry').click();
  await expect.poll(() => asked('previewFile').length).toBeGreaterThan(before);
  // The second attempt has failed as well. From here on only the focus of the window can bring the
  // text, as nobody presses Retry again.
  await expect.element(button('Retry')).toBeVisible();
  isReachable = true;
  window.dispatchEvent(new Event('focus'));
  await expect.element(page.getByText('June rent paid today')).toBeVisible();
});

test('A paper at which the program stopped is fetched only when it is wanted all the same', async () => {
  const { asked, bridges } = showReader({ name: 'Messages with agent.txt' });
  // Refuses the first opening and grants one that is asked for with anyway. The bytes may be
  // requested only after it has been granted.
  bridges.desktop.beginOpening = (_what, anyway = false) => anyway;
  await expect.element(page.getByRole('alert')).toHaveTextContent('stopped while this file was being opened');
  expect(asked('previewFile')).toEqual([]);
  await button('Open it all the same').click();
  await expect.element(page.getByText('June rent paid today')).toBeVisible();
  // The last call is the one that the button caused. Its first argument must come back in
  // endOpening, or the opening would be left standing as unfinished.
  const [opening] = asked('beginOpening').at(-1)!.args;
  await expect.poll(() => asked('endOpening').at(-1)?.args).toEqual([opening]);
});

test('A format that nobody could draw is not fetched, and its marks can still be set', async () => {
  const { asked } = showReader({
    name: 'Lease 2019.docx',
    // No preview kind exists for this format, so the reader draws its hint without waiting for
    // bytes.
    matter: ({ documents }) => ({ documents: documents.map((one) => ({ ...one, format: 'xlsx' })) }),
  });
  await expect.element(page.getByText('Use Open with to inspect the original file.')).toBeVisible();
  expect(asked('previewFile')).toEqual([]);
  await button('File details').click();
  await button('Mark as delivered').click();
  await expect.poll(() => asked('reviewFile')[0]?.args[2]).toBe('deliver');
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Mark as delivered')).not.toBeInTheDocument();
});

test('Details that are changed one after another are all kept, also what was only typed', async () => {
  const { asked, bridges } = showReader({ name: 'Lease 2019.docx' });
  await button('File details').click();
  // The first change never gets an answer. The later ones must be sent all the same, so storing a
  // detail may not lock the fields as saving a passage does.
  bridges.legal.updateFile = () => new Promise(() => undefined);
  await page.getByRole('combobox', { name: 'File purpose' }).selectOptions('document');
  await page.getByRole('combobox', { name: /^Material category/ }).selectOptions('template');
  await page.getByRole('textbox', { name: 'Provided by' }).fill('Their solicitors');
  // The text was typed but never confirmed. Pressing outside closes the details, and that has to
  // send it.
  await userEvent.click(document.body, { position: { x: 5, y: 5 } });
  await expect.element(button('Mark as delivered')).not.toBeInTheDocument();
  expect(asked('updateFile').map(({ args }) => args[2])).toMatchObject([
    { role: 'document' },
    { category: 'template' },
    { source: 'Their solicitors' },
  ]);
});

test('A press into a Word document closes what is open above it', async () => {
  showReader({ name: 'Lease 2019.docx' });
  // The document is drawn in a frame of its own. The press below is only meaningful once its
  // content is there.
  await expect.poll(() => document.querySelector('iframe')?.contentDocument?.querySelector('p')).toBeTruthy();
  await button('File details').click();
  await expect.element(button('Mark as delivered')).toBeVisible();
  // Events inside a frame don't bubble into the page around it, so the menu closes only if the
  // reader passes the press on.
  await userEvent.click(document.querySelector('iframe')!, { position: { x: 40, y: 300 } });
  await expect.element(button('Mark as delivered')).not.toBeInTheDocument();
});

test('The passages that a version rests on are named by document, place and version', async () => {
  const { onSource } = showReader({
    name: 'Advice on forfeiture.docx',
    // The first source is the second anchor of the notice, shown as page 2. The second names an
    // anchor that no document holds: it must keep its number and be shown as unavailable, not
    // dropped.
    matter: ({ files = [], documents }) => ({
      files: files.map((file) => ({
        ...file,
        versions: file.versions.map((version) => ({
          ...version,
          sources: [documents.find(({ name }) => name.startsWith('Notice'))!.anchors[1]!.id, 'gone-1'],
        })),
      })),
    }),
  });
  await page.getByText('Show sources').click();
  await expect.element(button('Source 2 · Unavailable')).toBeVisible();
  await button('Notice 14 April.pdf · Page 2 · Version 1').click();
  expect(onSource).toHaveBeenCalledOnce();
});

test('Every sentence tells what it rests on, and a replaced paper is named until somebody has checked', async () => {
  const lease = (matter: Matter) => matter.files!.find(({ name }) => name === 'Lease 2019.docx')!;
  const restOnLease = (matter: Matter): Partial<Matter> => {
    const old = lease(matter).versions[0]!;
    // An anchor's id is its document's id and its ordinal, so this is the first passage of the
    // oldest version of the lease.
    const sources = [`${old.documentId}-1`];
    const sentences = [{ text: 'All rights are reserved.', sources, papers: ['Rent.xlsx, row 3'] }];
    const rests = (file: CaseFile) => ({
      ...file,
      versions: file.versions.map((version) => ({ ...version, reviewedAt: '', sources, sentences })),
    });
    return {
      files: matter.files!.map((file) => (file.name === 'Reply to landlord.md' ? rests(file) : file)),
    };
  };
  const { bridges, onSource, asked } = showReader({ name: 'Reply to landlord.md', matter: restOnLease });
  await expect.element(page.getByText('Evidence changed: Lease 2019.docx')).toBeVisible();
  await page.getByText('Show sources').click();
  // The sentence stands in the letter as well as in the list of sources, so more than one element
  // can match.
  const sentence = page.getByText('All rights are reserved.').first();
  await expect.element(sentence).toBeVisible();
  await expect.element(page.getByText('Rent.xlsx, row 3')).toBeVisible();
  await page.getByRole('button', { name: 'Replaced' }).click();
  expect(onSource).toHaveBeenCalledOnce();
  // Read from the sample case, thus without the sources that restOnLease added in Host. Given back
  // by the review, it takes the place of the held case and with it the ground for the notice.
  const matter = await bridges.legalApp.project('harbour');
  bridges.legal.reviewFile = () => matter;
  await button('Mark as reviewed').click();
  await expect.poll(() => asked('reviewFile')[0]?.args[2]).toBe('review');
  await expect.element(page.getByText('Evidence changed')).not.toBeInTheDocument();
});
