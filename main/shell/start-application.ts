/*
 * Takes the program from its launch to a window whose requests are answered. It first gives way to
 * an instance that already runs, then connects the shell's events, builds the driver and the
 * store, and opens the window while the saved state is still being read. The case side, the
 * services and the request handlers follow, and the pages are heard last. One RunningApplication
 * is shared by the shell's handlers, the case side and the agents' hooks; those made before it
 * reach it through functions that look it up when called.
 */
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Shell, ShellWindow } from '@corvelane/desktop-shell';
import { caseEventMessages, caseRequestMessages } from '../../bridge/messages.ts';
import type { AppLanguage } from '../../common/preferences.ts';
import type { CaseRequests } from '../../common/requests/case.ts';
import {
  ConfigStore,
  CredentialStore,
  importLegacyConfiguration,
  legacyAgentRoot,
} from '../../runtime-driver/src/config.ts';
import type { CorvelaneSdkDriver } from '../../runtime-driver/src/index.ts';
import { type BuildSettings, readBuildSettings } from '../build-settings.ts';
import { resource } from '../../base/built.ts';
import { createLocalAccount } from '../case/account/case-account.ts';
import { type LegalOptions, registerLegalIpc } from '../case/legal-bridge.ts';
import { createLegalThreadExtension } from '../case/conversation/thread-extension.ts';
import { caseGraph } from '../case/graph/open-case-graph.ts';
import { createRuntimeDriver } from '../store/create-driver.ts';
import { isManagedMode } from '../store/managed-mode.ts';
import { followPreferences } from '../store/follow-preferences.ts';
import { keepPicturesTidy } from '../store/kept-pictures.ts';
import { importDesktopPreferences } from '../store/preferences-import.ts';
import { createStore } from '../threads/create-store.ts';
import { readPersistedUiState } from '../store/ui-state-file.ts';
import { createStoreBackedOrchestrationRuntimeBridge } from '../threads/orchestration-bridge.ts';
import { createOrchestrationRuntimeExtension } from '../threads/orchestration-tools.ts';
import { beforePrompt, managedThreadTitle } from './agent-hooks.ts';
import { installApplicationMenu } from './application-menu.ts';
import { DeferredThreadTitles, offerTestHooks } from './automation.ts';
import { legalBuiltinSkills } from './builtin-skills.ts';
import { registerDesktopRequests } from './desktop-requests.ts';
import { Desktop } from './desktop.ts';
import { openExternalAddress, openExternalWebUrl } from './external-addresses.ts';
import { followState } from './follow-state.ts';
import type { Launch } from './launch.ts';
import { defaultServiceUrl, settleManagedServiceUrl } from './managed-service.ts';
import { enqueueWindowScopedAction } from './request-runner.ts';
import { refreshWindowsShortcutDescriptions, windowsShortcuts } from './shortcut-descriptions.ts';
import { serviceMakers } from './service-makers.ts';
import { startServices } from './start-services.ts';
import {
  flushEverything,
  onBeforeQuit,
  onSecondInstance,
  onWindowAllClosed,
  restartForActivation,
  type RunningApplication,
} from './shutdown.ts';
import { readAppTestMode } from './test-mode.ts';
import { isSessionVisibleInAnotherWindow, viewForWebContents } from './window-views.ts';
import { followWindow, openAppWindow } from './windows.ts';
import { describeStoreError } from '../store/describe-error.ts';
import { getSelectedTranscriptForView } from '../store/selected-transcript.ts';

/** A page that has loaded still fetches its state and draws it. */
const UNTIL_DRAWN_MS = 1000;

/** Brings everything to life behind the shell layer, which starts its browser meanwhile. */
export async function startApplication(launch: Launch): Promise<void> {
  const { shell, runningBuild } = await launch.shell;
  if (runningBuild !== undefined) {
    if (runningBuild !== launch.build) {
      console.log(
        'An earlier version of Corvelane is still running, and stays as it is until you close it. Start Corvelane again then to use the new one.',
      );
    }
    // Whichever build is running, this process ends here with success, before it creates a store
    // or touches the configuration.
    shell.exit(0);
    return;
  }

  // Stays undefined until onAppReady hands it over. Until then the handlers below do nothing, so
  // an early quit is not held back, as there is no store yet whose state would have to be saved.
  let application: RunningApplication | undefined;
  // Much is started that nobody waits for, by extensions too. One failure in it must not end the work of all windows.
  const report = (reason: unknown) => console.error('corvelane: something failed unnoticed:', reason);
  process.on('unhandledRejection', report);
  process.on('uncaughtException', report);
  // Whoever started the program may be gone, and then each report of a failure would fail itself, without end.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
  shell.onSecondInstance(() => application && onSecondInstance(application));
  shell.onAllWindowsClosed(() => application && onWindowAllClosed(application));
  shell.onBeforeQuit((event) => application && onBeforeQuit(application, event));
  shell.onBrowserLost((message) => {
    console.error(`corvelane: ${message}`);
    const { store, appWindows = [] } = application?.desktop ?? {};
    for (const { page } of appWindows) store?.openings.lose(page.id);
    // The exit code is 1 however the saving went. Without an application there is nothing to save,
    // and the promise resolves with undefined straight away.
    const end = () => shell.exit(1);
    Promise.resolve(application && flushEverything(application)).then(end, end);
  });

  try {
    await onAppReady(shell, launch, (started) => (application = started));
  } catch (error) {
    console.error('corvelane: the application could not start:', error);
    const detail = describeStoreError(error);
    const message = launch.language() === 'zh-CN' ? 'Corvelane 无法启动。' : 'Corvelane could not start.';
    // A message needs somebody to close it, so a headless run goes without. If showing it fails,
    // that is ignored, because the exit below must still be reached.
    if (!shell.isHeadless) await shell.showMessage({ message, detail }).catch(() => undefined);
    shell.exit(1);
  }
}

/** Each step needs the ones before it. No page is heard before the last. */
async function onAppReady(
  shell: Shell,
  launch: Launch,
  onStarted: (application: RunningApplication) => void,
): Promise<void> {
  const build = readBuildSettings();
  // Keeps the promise's resolve function, so that the window's events can settle it later. Both a
  // load, after a delay of 1000 ms, and the closing of the window call it; only the first call
  // counts, and further ones do nothing.
  let calm: () => void = () => undefined;
  const whenCalm = new Promise<void>((resolve) => (calm = resolve));
  const { application, driver, account } = await createApplication(shell, launch, build, () => whenCalm);
  // Handed over before the state is read, so that a quit from here on goes through the saving,
  // even if a later step fails or takes long.
  onStarted(application);
  const { desktop } = application;
  // Replaces the launch's own answer: if a later step fails, startApplication words its message in
  // the language that the store holds.
  launch.language = () => desktop.store.state.language;
  const { store, pages } = desktop;
  // The page loads while the state is read; what it asks waits for the last step.
  followPreferences(store);
  desktop.themeManager.setMode(store.state.themeMode);
  const opening = openAppWindow(desktop).then((window) => {
    window.page.on('loaded', () => setTimeout(calm, UNTIL_DRAWN_MS));
    // On a Mac the program goes on without it.
    window.on('closed', calm);
    return window;
  });
  // Told below, where somebody waits for it.
  opening.catch(() => undefined);
  await store.initialize();
  // Set only after the store has been initialized. The hook that runs before a prompt looks this
  // field up each time, so it gets undefined until here and the case side from then on.
  application.legalBridge = registerLegalIpc({
    ...account,
    store,
    driver,
    shell,
    root: join(launch.userDataDir, 'legal'),
    graphs: caseGraph,
    // These answers take the asking window alone as their context, unlike the desktop's own
    // actions, which get the desktop before it.
    handle: (answers) =>
      pages.serve<[ShellWindow], keyof CaseRequests>(
        caseRequestMessages,
        answers,
        ({ window }, run) => run(window),
        '不允许的请求来源',
      ),
    // Goes to every window in the desktop's list, not just to the one whose request led to the
    // event.
    publish(event, payload) {
      for (const window of desktop.appWindows) pages.sendMessage(window, caseEventMessages[event], payload);
    },
    transcriptIn: (window) => getSelectedTranscriptForView(store, viewForWebContents(desktop, window.page.id)),
    restartForActivation: (assertReady) => restartForActivation(application, assertReady),
  });
  // The list is ended from its back: the stop of keepPicturesTidy runs before that of followState,
  // and whatever is pushed later runs before both.
  application.stops.push(followState(desktop), keepPicturesTidy(store));
  installApplicationMenu(desktop);
  refreshShortcuts(build, store.state.language);
  await startServices(application, serviceMakers(desktop, build), build);
  registerDesktopRequests(desktop);
  // A window that could not be opened rejects here. That ends the start with a message, before the
  // shell is given its message handlers.
  followWindow(desktop, await opening);
  shell.setPageMessageHandlers({
    onMessage: (sender, message) => pages.receive(sender, message),
    onSyncMessage: (sender, message) => pages.receiveSync(sender, message),
    // A key name without an entry in keyActions is ignored.
    onKey: (window, name) => desktop.keyActions.get(name)?.(window),
    onOutsideAddress: (_window, address) => openExternalWebUrl(shell, address),
  });
  // Asked once so that the pages are told.
  desktop.services.notificationPermission?.getCurrentStatus().catch((error: unknown) => {
    console.error('corvelane: the notification permission could not be read:', error);
  });
}

/** The store over the runtime driver, which reaches back into the application when an agent runs. */
async function createApplication(
  shell: Shell,
  { userDataDir, defaultLanguage }: Launch,
  build: BuildSettings,
  whenCalm: () => Promise<void>,
): Promise<{
  application: RunningApplication;
  driver: CorvelaneSdkDriver;
  account: Pick<LegalOptions, 'account' | 'firm'>;
}> {
  const configStore = new ConfigStore();
  // Set before the driver is created. Processes started from here inherit it too, unless they are
  // given an environment of their own.
  process.env['CORVELANE_CODING_AGENT_DIR'] = configStore.home;
  const credentialStore = new CredentialStore(configStore.home);
  // Collects, in order, the problems told by the two steps below. Both are awaited before the
  // store is made, so it is created with the full list.
  const configurationDiagnostics: string[] = [];
  const serviceUrl = defaultServiceUrl(build);
  // Has to finish first, because it works on the same configuration and credential stores that the
  // account and the driver are given afterwards.
  await settleConfiguration({ configStore, credentialStore, userDataDir, serviceUrl }, (problem) =>
    configurationDiagnostics.push(problem),
  );

  const account = await openAccount(shell, join(userDataDir, 'legal'), credentialStore, (problem) =>
    configurationDiagnostics.push(problem),
  );

  const titles = new DeferredThreadTitles();
  // Breaks a circle: the store needs the driver, the driver needs this bridge, and the bridge
  // needs the store. The function may be called only once the constant application, declared
  // further down, has its value; an earlier call would throw.
  const orchestration = createStoreBackedOrchestrationRuntimeBridge(() => application.desktop.store);
  const driver = createRuntimeDriver({
    userDataDir,
    builtinSkills: legalBuiltinSkills(resource('')),
    driverOptions: {
      configStore,
      credentialStore,
      managedModels: isManagedMode(),
      beforePrompt: (session) => beforePrompt(application.legalBridge, session),
      extensionFactories: [
        createOrchestrationRuntimeExtension(orchestration),
        createLegalThreadExtension(() => application.legalBridge),
      ],
      inlineExtensionMetadata: [
        {
          displayName: 'Child conversations',
          description: 'Lets the agent start separate conversations for parts of its work',
        },
        { displayName: 'Case tools', description: 'Search project evidence and save cited legal results' },
      ],
    },
    // The mode is asked for anew with each title, whereas managedModels above is settled once,
    // when the driver is created.
    generateThreadTitleOverride: async (_workspace, { prompt }) =>
      isManagedMode() ? managedThreadTitle(prompt) : titles.request(),
  });
  // The store needs the desktop for its windows and its queue, and the desktop needs the store. So
  // Desktop is given this function instead of a finished store.
  const createDesktopStore = (desktop: Desktop) =>
    createStore({
      driver,
      userDataDir,
      configurationDiagnostics,
      defaultServiceUrl: serviceUrl,
      oldBranchPrefixes: build.oldBranchPrefixes,
      initialWorkspacePaths: initialWorkspacePaths(),
      defaultLanguage,
      // A function and not a value, because no window has been opened when the store is made.
      getWindow: () => desktop.mainWindow,
      shouldKeepSessionDialogs: (session) => isSessionVisibleInAnotherWindow(desktop, session),
      runQueued: (action) => enqueueWindowScopedAction(desktop, action),
      whenCalm,
    });
  const application: RunningApplication = { desktop: new Desktop(shell, createDesktopStore), stops: [] };
  offerTestHooks({ desktop: application.desktop, titles, orchestration });
  return { application, driver, account };
}

/**
 * Whose cases are shown. The code of the firm's service is loaded only where one is configured. An address that can't be
 * used keeps nobody from starting, but no model works then: the firm wanted to choose it.
 */
async function openAccount(
  shell: Shell,
  root: string,
  credentialStore: CredentialStore,
  tell: (problem: string) => void,
): Promise<Pick<LegalOptions, 'account' | 'firm'>> {
  const address = process.env['CORVELANE_SERVICE_URL'];
  // An unset address and an empty one count alike. registerLegalIpc then gets neither a firm nor
  // an account from here.
  if (!address) return {};
  // Loading the module is part of the attempt, as are creating the client and initializing it. A
  // throw in any of them is told as a diagnostic and also handed to the local account that takes
  // the firm's place.
  try {
    const { LegalAccountClient } = await import('../case/account/legal-account-client.ts');
    const firm = new LegalAccountClient({
      root,
      address,
      credentialStore,
      openExternal: (url) => openExternalAddress(shell, url),
    });
    firm.initialize();
    return { firm };
  } catch (error) {
    const problem = error instanceof Error ? error.message : String(error);
    tell(problem);
    return { account: createLocalAccount(problem) };
  }
}

interface Configuration {
  configStore: ConfigStore;
  credentialStore: CredentialStore;
  userDataDir: string;
  serviceUrl: string;
}

/** What goes wrong is shown with the configuration and stops nothing. */
async function settleConfiguration(
  { configStore, credentialStore, userDataDir, serviceUrl }: Configuration,
  tell: (problem: string) => void,
): Promise<void> {
  // Each step is caught by itself, so that a failed one doesn't keep the next from running. The
  // fallback text is used only when something other than an Error was thrown.
  const attempt = async (work: () => void | Promise<void>, otherwise: string) => {
    try {
      // Without the await, a rejected promise would leave this block unnoticed by the catch.
      await work();
    } catch (error) {
      tell(error instanceof Error ? error.message : otherwise);
    }
  };
  await attempt(async () => {
    // Read straight from the file, because the store that will hold this state does not exist yet.
    const persisted = await readPersistedUiState(join(userDataDir, 'ui-state.json'));
    await importDesktopPreferences(configStore, userDataDir, persisted);
  }, 'Desktop preference migration could not complete.');
  await attempt(async () => {
    // With CORVELANE_HOME set, the import looks in the current home and leaves legacyAgentRoot
    // alone.
    const legacyAgentDir = process.env['CORVELANE_HOME'] ? configStore.home : legacyAgentRoot;
    const problems = await importLegacyConfiguration(configStore, { legacyAgentDir, credentials: credentialStore });
    // These problems are returned and not thrown, so each is told with its own message; the text
    // below serves for a failure of the whole import.
    for (const { message } of problems) tell(message);
  }, 'Configuration migration could not complete.');
  // Comes after both imports, so that it works on the configuration they leave behind.
  await attempt(
    () => settleManagedServiceUrl(configStore, serviceUrl),
    'The address of the managed service could not be saved.',
  );
}

function refreshShortcuts({ packaged, oldShortcutPhrases }: BuildSettings, language: AppLanguage): void {
  const appData = process.env['APPDATA'];
  // An empty list of old phrases switches the refresh off altogether, also for shortcuts that bear
  // the description of the other language.
  if (process.platform !== 'win32' || !packaged || !appData || readAppTestMode() || !oldShortcutPhrases.length) return;
  const folders = [join(homedir(), 'Desktop'), join(appData, 'Microsoft', 'Windows', 'Start Menu', 'Programs')];
  // Not awaited, since each shortcut that is read or written costs a PowerShell process, and the
  // start should not wait for those. The refresh is a nicety, so its failure stays silent.
  refreshWindowsShortcutDescriptions(windowsShortcuts, process.execPath, folders, oldShortcutPhrases, language).catch(
    () => undefined,
  );
}

function initialWorkspacePaths(): string[] {
  const listed = process.env['CORVELANE_INITIAL_WORKSPACES'] ?? '';
  // The delimiter is that of the platform's PATH. With a colon, '/work/a: /work/b' gives '/work/a'
  // and '/work/b'; on Windows it is a semicolon, so the colon after a drive letter splits nothing.
  return listed
    .split(delimiter)
    .map((path) => path.trim())
    .filter((path) => path !== '');
}
