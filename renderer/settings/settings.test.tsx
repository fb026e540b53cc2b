/*
 * Drives the settings page in the browser as a user would, by clicks and keys, and checks the
 * screen, the focus and the requests that were recorded. Each test opens a section through one
 * helper and gets back the bridges, with a desktop whose methods it can replace and a way to
 * publish a new state. Where timing matters, the replaced method waits for a promise that the test
 * settles itself, or for a timer.
 */
import axe from 'axe-core';
import { expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AppLanguage } from '../../common/state.ts';
import { sampleDesk } from '../testing/sample-cases.ts';
import { showPage } from '../testing/show.tsx';
import { createTranslator } from '../ui/i18n.tsx';
import { sectionTitle, settingsSections } from './sections.ts';
import { entries } from './settings-search-index.ts';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const checkbox = (name: string) => page.getByRole('checkbox', { name, exact: true });
const search = () => page.getByRole('searchbox').first();

/**
 * The section is the label of its button in the shown language, not its id, which is why tests in
 * Chinese pass a translated text.
 */
async function showSettings(section: string, options: Parameters<typeof showPage>[0] = {}) {
  const bridges = await showPage(options);
  bridges.change({ activeView: 'settings' });
  await button(section).click();
  // Emptied in place, so that the record begins with what the test does and leaves out the
  // requests made while the page opened.
  bridges.asked.length = 0;
  // Requests whose names begin with get or list only read and are not counted. The filter runs at
  // each call, so later requests are seen too.
  return { ...bridges, changes: () => bridges.asked.filter(({ name }) => !/^(get|list)/.test(name)) };
}

/** An answer that comes when the test says so. */
function later<Answer>() {
  // The promise runs its callback at once, so settle is already the real resolve when it is
  // returned. The empty function is there only until then.
  let settle = (_answer: Answer) => {};
  const promise = new Promise<Answer>((resolve) => (settle = resolve));
  return { promise, settle };
}

test.each<[AppLanguage, managed: boolean]>([
  ['en', false],
  ['zh-CN', false],
  ['zh-CN', true],
])(
  'every search result leads to its setting, by the keyboard alone (%s, managed: %s)',
  async (language, managed) => {
    const t = createTranslator(language);
    await showSettings(t('General'), { desk: sampleDesk(language), managedModels: managed });
    // The mark goes by itself after a while.
    let marked: string | null = null;
    // Listens for the focus instead of polling for the class, which a slow poll could miss. It
    // relies on the view adding the class before it focuses the element.
    const look = ({ target }: FocusEvent) => {
      if (target instanceof Element && target.matches('.settings-search-target'))
        marked = target.getAttribute('data-settings-label');
    };
    document.addEventListener('focusin', look);
    onTestFinished(() => document.removeEventListener('focusin', look));
    // The same choice as in the search: entries without a mode are tried in both cases.
    const offered = entries.filter(({ mode }) => mode !== (managed ? 'standalone' : 'managed'));
    for (const { title, section } of offered) {
      // Enter in the field takes the first result, so this also proves that a full title puts its
      // own entry on top.
      await search().fill(t(title));
      await userEvent.keyboard('{Enter}');
      if (section === 'skills' || section === 'extensions') {
        // These sections have no labelled row to mark, so their heading has to show that the
        // search arrived.
        await expect.element(page.getByRole('heading', { name: t(title), level: 1 })).toBeVisible();
      } else {
        await expect.poll(() => marked).toBe(t(title));
      }
    }
    // Some sixty searches, each typed and chosen.
  },
  400_000,
);

test('what is wrong with a settings file stands above the settings, with the way to it', async () => {
  const { desktop, asked, change } = await showSettings('General');
  const configuration = await desktop.getConfiguration!();
  const problem = `${configuration.userPath} has a mistake in line 3. Correct it in a text editor.`;
  // Replaced before the new revision is published, so that a reading which follows it already gets
  // the problem. The other fields stay as they were read.
  desktop.getConfiguration = () => ({ ...configuration, diagnostics: [problem] });
  change({ configurationRevision: '9' });
  const alert = page.getByRole('alert').filter({ hasText: 'line 3' });
  await expect.element(alert).toBeVisible();
  // Compares places on the screen, where a smaller top is higher up.
  const [told, heading] = [alert.element(), page.getByRole('heading', { level: 1 }).first().element()];
  expect(told.getBoundingClientRect().top).toBeLessThan(heading.getBoundingClientRect().top);
  await alert.getByRole('button').click();
  expect(asked.at(-1)).toMatchObject({ name: 'openConfiguration' });
});

test('the keyboard goes through the results and back, and Escape clears the search alone', async () => {
  await showSettings('General');
  await search().fill('notify');
  // The first arrow goes from the field to the first result, the second to the next. 'notify' is
  // not part of 'notifications', so System notifications is not found and Background completion
  // comes first.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}');
  expect(document.activeElement?.textContent).toContain('Background failures');
  // One step back to the first result, and from there into the field.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}');
  expect(document.activeElement).toBe(search().element());
  await userEvent.keyboard('{Escape}');
  await expect.element(search()).toHaveValue('');
  // The navigation is still there, so Escape did not close the settings along with the search.
  await expect.element(button('Notifications')).toBeVisible();
});

test('two quick changes of the enabled models both count', async () => {
  const { desktop, changes, change } = await showSettings('Models');
  const answers = [later<void>(), later<void>()];
  const publish = desktop.setScopedModelPatterns!;
  let sent = 0;
  // Each request waits for its own answer, so the second change is made while the first is still
  // open.
  desktop.setScopedModelPatterns = async (...args) => {
    await answers[sent++]!.promise;
    return publish(...args);
  };
  await page.getByText('Edit enabled models').click();
  await checkbox('Lumen · Lumen 3 Swift · lumen/lumen-3-swift').click();
  await checkbox('Northgate · North 2 · northgate/north-2').click();
  // The second list builds on the first, although nothing has been answered. Built from the
  // published state, it would still hold lumen/lumen-3-swift and undo the first change.
  expect(changes().map(({ args }) => args[1])).toEqual([['lumen/lumen-3', 'northgate/north-2'], ['lumen/lumen-3']]);
  // Just one model is enabled by now, and its box is locked.
  await expect.element(checkbox('Lumen · Lumen 3 · lumen/lumen-3')).toBeDisabled();
  answers[0]!.settle();
  change({});
  // The state published after the first answer still has this model enabled. The box must go on
  // showing the second change, which is not answered yet.
  await expect.element(checkbox('Northgate · North 2 · northgate/north-2')).not.toBeChecked();
  answers[1]!.settle();
});

test('quick changes of one user are not taken for changes of somebody else', async () => {
  const { desktop, changes } = await showSettings('General');
  const read = desktop.getConfiguration!;
  let readings = 0;
  desktop.getConfiguration = async (...args) => {
    const configuration = await read(...args);
    // Each reading takes 100 ms longer than the one before: 0, 100, 200 and so on. Later clicks
    // therefore come while older readings are still under way.
    await new Promise((resolve) => setTimeout(resolve, 100 * readings++));
    return configuration;
  };
  const enable = checkbox('Enable skill slash commands');
  await enable.click();
  await enable.click();
  await button('Each project').click();
  await enable.click();
  // Three clicks on the switch and one on 'Each project'.
  await expect.poll(() => changes().length).toBe(4);
  await expect.element(enable).toBeEnabled();
  // A change of the configuration can carry the revision it expects. No alert means that the
  // user's own earlier changes were not reported as a conflict.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('a refused change says why and leaves the setting as it was', async () => {
  const { desktop, change } = await showSettings('General');
  // A refusal comes as a state with lastError, not as a rejected promise.
  desktop.updateConfiguration = () => change({ lastError: 'The disk is full.' });
  desktop.setPreferences = () => change({ lastError: 'Integrated terminal shell must be an absolute path.' });
  await checkbox('Enable skill slash commands').click();
  await expect.element(page.getByText('The disk is full.')).toBeVisible();
  await expect.element(checkbox('Enable skill slash commands')).toBeChecked();
  // The wording has to be exact: the feedback compares the error with this sentence before it
  // offers to trust the project.
  desktop.updateConfiguration = () => change({ lastError: 'Trust this project before changing its settings.' });
  await checkbox('Enable skill slash commands').click();
  const refusal = page.getByRole('alert').filter({ hasText: 'Trust this project before' });
  await expect.element(refusal).toHaveTextContent('extensions can run programs on this computer');
  await refusal.getByRole('button', { name: 'Trust project configuration' }).click();
  await expect.element(refusal).not.toBeInTheDocument();

  const shell = page.getByRole('textbox', { name: 'Shell of integrated terminal' });
  await shell.fill('zsh');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('must be an absolute path').first()).toBeVisible();
  // The setting changes elsewhere while 'zsh' is typed but not saved. The page says so and keeps
  // what was typed.
  change({ integratedTerminalShell: '/bin/fish' });
  await expect.element(page.getByText('This setting changed elsewhere.')).toBeVisible();
  await expect.element(shell).toHaveValue('zsh');
});

test('a key is sent once and trimmed, and stays in its field when it is refused', async () => {
  const { desktop, changes, change } = await showSettings('Providers');
  const answer = later<void>();
  const accept = desktop.setProviderApiKey!;
  // Holding the answer back lets the further Enters and the Escape reach the dialog while the
  // request is running.
  desktop.setProviderApiKey = async () => {
    await answer.promise;
    return change({ lastError: 'The file cannot be written.' });
  };
  await button('Manage').click();
  // The first Enter meets an empty field and sends nothing, the second sends the key, the third
  // must not send it again, and Escape must not close the dialog before the answer.
  await userEvent.keyboard('{Enter} secret {Enter}{Enter}{Escape}');
  expect(changes().map(({ args }) => args)).toEqual([['harbour', 'lumen', 'secret']]);
  answer.settle();
  const dialog = page.getByRole('dialog', { name: 'Manage API key' });
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The file cannot be written.');
  // The focus is back in the field, and the text still has its spaces: only what was sent is
  // trimmed.
  await expect.poll(() => (document.activeElement as HTMLInputElement).value).toBe(' secret ');
  desktop.setProviderApiKey = accept;
  await userEvent.keyboard('{Enter}');
  await expect.element(dialog).not.toBeInTheDocument();
  // With the dialog gone, the focus is on the button that opened it.
  expect(document.activeElement?.textContent).toBe('Manage');
});

test('a model server is asked with what the form says now, and saved without what was not touched', async () => {
  const { desktop, changes } = await showSettings('Providers');
  const models = [{ id: 'large', contextWindow: 64_000 }, { id: 'small' }];
  const entry = {
    providerId: 'firm',
    baseUrl: 'http://firm/v1',
    hasCredential: true,
    authSource: 'auth_file',
  } as const;
  // The page is already open at this point. Reloading the configuration and coming back to the
  // section makes it show the new list.
  desktop.listCustomProviders = () => [{ ...entry, models }];
  await page.getByText('Configuration files and trust').click();
  await button('Reload configuration').click();
  await button('Notifications').click();
  await button('Providers').click();
  await button('Edit').click();
  const late = later<{ ok: true; models: string[] }>();
  desktop.probeCustomProviderModels = () => late.promise;
  await button('Detect models').click();
  await page.getByRole('textbox', { name: 'Base URL' }).fill('http://firm:8000/v1');
  // This answers the question about the old address, after the form has moved to another. Its
  // model must not get into the form, which the saved list below confirms.
  late.settle({ ok: true, models: ['of the old address'] });
  await expect.element(button('Detect models')).toBeEnabled();
  // The saved entry has this model enabled, so the click takes it out.
  await checkbox('Enable small').click();
  await button('Save changes').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // First the question with the address of that moment, then the saving with the new one. The
  // large model keeps its contextWindow although nobody touched it, and 'keep' stands for a key
  // that was not typed again.
  expect(
    changes()
      .slice(-2)
      .map(({ args }) => args),
  ).toEqual([
    [{ baseUrl: 'http://firm/v1', providerId: 'firm', credentialAction: 'keep' }],
    ['harbour', { providerId: 'firm', baseUrl: 'http://firm:8000/v1', credentialAction: 'keep', models: [models[0]] }],
  ]);
});

test('a skill is tried in the shown thread, or in a new one where there is none', async () => {
  const { change, getState } = await showSettings('Skills');
  const evidence = page.getByRole('button', { name: /^Evidence index/ });
  await evidence.click();
  await button('Try').click();
  await expect.element(page.getByRole('textbox', { name: 'Composer' })).toHaveValue('/skill:evidence-index ');

  // Without any session there is no thread to write into, so the command has to land in the prompt
  // for a new conversation.
  const workspaces = getState().workspaces.map((project) => ({ ...project, sessions: [] }));
  change({ workspaces, selectedSessionId: '', activeView: 'skills' });
  await evidence.click();
  await button('Try').click();
  const prompt = page.getByRole('textbox', { name: 'New conversation prompt' });
  await expect.element(prompt).toHaveValue('/skill:evidence-index ');
});

test.each([
  ['en', 'light'],
  ['zh-CN', 'dark'],
] as const)('no section has a serious obstacle for assistive technology (%s, %s)', async (language, theme) => {
  const t = createTranslator(language);
  await showSettings(t('General'), { desk: sampleDesk(language), theme });
  const found: string[] = [];
  for (const section of settingsSections) {
    await button(sectionTitle(section, t)).click();
    // Opens the folded parts, whose contents would otherwise be hidden from the check.
    for (const summary of document.querySelectorAll('summary')) summary.click();
    await new Promise((resolve) => setTimeout(resolve, 200));
    // Looks only inside the root element; a settings dialog is drawn straight into the body and
    // would lie outside it.
    const { violations } = await axe.run('#root');
    // Gathers the obstacles of all sections before judging, so that one failure names them all.
    // Those of lesser impact are not counted.
    for (const { id, impact, nodes } of violations)
      if (impact === 'serious' || impact === 'critical') found.push(`${section} ${id}: ${nodes[0]!.target.join(' ')}`);
  }
  expect(found).toEqual([]);
});
