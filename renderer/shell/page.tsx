/*
 * Draws the window from the app state and joins the hooks behind it: state picks a view and a
 * thread, the hooks turn these into a draft, a conversation, panes and case requests, and their
 * results go down as props. Requests to the main process come back as new state, which starts the
 * next render. The order of the hooks follows their data: the draft needs the thread, the
 * conversation needs the draft, and prompts and cases need the panes. Two trees can result, a
 * secondary surface in place of the whole page, or the shell with sidebar, topbar, workbench,
 * assistant and terminal.
 */
import { useEffect, useLayoutEffect, useState, type CSSProperties } from 'react';
import type { AppView, DesktopAppState } from '../../common/state.ts';
import { ExecutionPolicyControls } from '../case/execution-policy-controls.tsx';
import { useComposerDraftSync } from '../conversation/composer/use-composer-draft-sync.ts';
import { NewThreadView } from '../conversation/new-thread/new-thread-view.tsx';
import { GraphRestartPreparation } from '../settings/graph-restart-preparation.ts';
import { AppUpdateDialog } from '../tools/app-update-dialog.tsx';
import { drawnLater } from '../ui/drawn-later.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { CaseFileScope } from '../ui/page-contexts.ts';
import { useChange } from '../ui/use-change.ts';
import { useConfirmation } from '../ui/use-confirmation.tsx';
import { useGitTrust } from '../ui/use-git-trust.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, useAppState, useHalfWrittenWords, useRequests, useTranscriptRows } from '../ui/app-state.tsx';
import { AssistantPane } from './assistant-pane.tsx';
import type { PageLayout } from './page-layout.ts';
import { EmptyProject, NoProject, StartupDiagnostics } from './page-notices.tsx';
import { selectedThread } from './selected-thread.ts';
import { SidebarPane } from './sidebar-pane.tsx';
import { ThreadPane } from './thread-pane.tsx';
import { Topbar } from './topbar.tsx';
import { useCaseRequests } from './use-case-requests.ts';
import { useConversation } from './use-conversation.ts';
import { useDesktopCommands } from './use-desktop-commands.ts';
import { useExtensionDock } from './use-extension-dock.ts';
import { useFileActionError } from './use-file-action-error.ts';
import { useGraphRestart } from './use-graph-restart.ts';
import { useNotedProject } from './use-noted-project.ts';
import { useIncomingPrompts } from './use-incoming-prompts.ts';
import { usePanes, type Panes } from './use-panes.ts';
import { useProjectsToBegin } from './use-projects-to-begin.ts';
import { usePromptRailHandle } from './use-prompt-rail-handle.tsx';
import { useSecondaryViews } from './use-secondary-views.ts';
import { useThreadRequests } from './use-thread-requests.ts';
import { useWorkspaceMenu } from './use-workspace-menu.ts';
import { WorkbenchPane } from './workbench-pane.tsx';
import { useWorkspaceContext } from '../ui/use-workspace-context.ts';

// Scripts of their own: a window is there before they are.
const SecondarySurfaces = drawnLater(
  async () => (await import('../settings/secondary-surfaces.tsx')).SecondarySurfaces,
);
const TerminalPanel = drawnLater(async () => (await import('../tools/terminal-panel.tsx')).TerminalPanel);

/**
 * The whole window once there is a state: what the state's view names, and the ways from one view to another. It never
 * changes view or selection itself; it asks the main process and shows what the next state says.
 */
export function Page() {
  const { t } = useI18n();
  const { app, legal, change } = useRequests();
  const state = useAppState((held) => held);
  const heldTranscript = useTranscriptRows();
  const view = state.activeView;
  const { selectedWorkspace, rootWorkspace, rootWorkspaceOptions, visibleWorkspaces } = useWorkspaceContext();
  // The root comes first, so a worktree counts as part of its project: with worktree `w2` selected
  // under root `w1`, this is `w1`. It is undefined while nothing is selected, and the callers
  // below pass that on.
  const projectId = (rootWorkspace ?? selectedWorkspace)?.id;
  const thread = selectedThread(state, selectedWorkspace, heldTranscript);

  useNotedProject(selectedWorkspace?.id);

  // The view that going back from a secondary surface returns to. It has to be remembered here
  // because the state names just the current view.
  const [lastPrimaryView, setLastPrimaryView] = useState<'threads' | 'new-thread'>('threads');
  // Undefined while a secondary surface is open. The guard in the next line then leaves the
  // remembered view alone: going from `new-thread` to settings keeps `new-thread`.
  const primaryView = view === 'threads' || view === 'new-thread' ? view : undefined;
  useChange(primaryView, () => primaryView && setLastPrimaryView(primaryView));

  // For requests whose outcome needs nothing more than the new state. The promise isn't handed
  // back, so a failure has to be reported here or it would be an unhandled rejection.
  const send = (action: () => Promise<DesktopAppState>) => {
    change(action).catch(reportRequest);
  };

  const words = useHalfWrittenWords();
  const draft = useComposerDraftSync({
    sessionKey: thread.key,
    afterRequestedFlush: () => words.flush(),
  });

  // The draft of the shown thread is written before the window shows something else.
  const setActiveView = useStableCallback((next: AppView) => {
    // The flush has to come before the request, because the draft belongs to the thread that is
    // shown now. The other ways out of a thread, `openNewThread` and `leaveThread`, keep the same
    // order.
    draft.flushComposerDraft();
    change(() => app.setActiveView(next), { activeView: next }).catch(reportRequest);
  });
  const secondary = useSecondaryViews(rootWorkspaceOptions, setActiveView);
  const { openSettings } = secondary;

  // One confirmation serves the whole page: `confirm` goes to the trust question and the workspace
  // menu, and the element `confirmation` is drawn once at the end of the shell.
  const [confirm, confirmation] = useConfirmation();
  const askForGitTrust = useGitTrust(confirm);
  const wsMenu = useWorkspaceMenu(confirm, askForGitTrust);
  const conversation = useConversation({
    thread,
    draft,
    askForGitTrust,
    expandWorkspace: wsMenu.expandWorkspace,
    openSettings,
  });
  const { newThread, focusComposer, focusDrawnComposer } = conversation;
  // Over a secondary surface the remembered view decides. With settings opened from `new-thread`,
  // `primaryView` is undefined and `lastPrimaryView` is `new-thread`, so the project of the
  // unwritten thread is still passed on.
  const prepareGraphRestart = useGraphRestart({
    newThreadProject: (primaryView ?? lastPrimaryView) === 'new-thread' ? newThread.rootWorkspaceId : undefined,
    showNewThread: (id) => void newThread.showSurface(id).catch(reportRequest),
  });
  const extensionDock = useExtensionDock(state.sessionExtensionUiBySession, thread.key);
  const [fileActionError, setFileActionError] = useFileActionError();

  // While a thread is being written, the project it will belong to stands for the selection.
  const isNewThread = view === 'new-thread';
  // The three displayed values have to change together. Sidebar, topbar and panes read them, and a
  // mix would show the new thread's project beside the session of the thread selected before.
  const displayedWorkspace = isNewThread ? newThread.workspace : selectedWorkspace;
  const displayedRoot = isNewThread ? newThread.workspace : rootWorkspace;
  const displayedSession = isNewThread ? undefined : thread.session;
  // The empty string stands for no project, so that the hooks and props below can take a plain
  // string.
  const displayedId = displayedWorkspace?.id ?? '';
  const hasThread = thread.session !== undefined;
  // Both conditions are needed: a thread can still be selected while `new-thread` is the view, and
  // the view can be `threads` with no session to show.
  const threadShown = view === 'threads' && hasThread;

  const panes = usePanes({
    workspace: displayedWorkspace,
    rootWorkspace: displayedRoot,
    sessionKey: thread.key,
    threadShown,
  });
  const { layout, widths, workbench, terminal, setAssistantVisibility } = panes;
  const promptResizeHandle = usePromptRailHandle(widths.promptRail, layout.promptRailWidth, layout.promptRailMax);
  const [historyOpen, setHistoryOpen] = useState(false);
  // The open history belongs to the project on display, so it closes when that changes, including
  // when another project is chosen for a new thread.
  useChange(displayedId, () => setHistoryOpen(false));

  const incomingPrompts = useIncomingPrompts({
    view,
    hasThread,
    draft,
    conversation,
    projectId,
    displayedId,
  });
  const cases = useCaseRequests({
    selectedWorkspace,
    displayedWorkspaceId: displayedId,
    workbench,
    // Clears in turn what can lie over the workbench: a terminal that has taken over, an assistant
    // that floats, and the tree overlay. The assistant goes back to `auto` only when it floats,
    // since beside the workbench it covers nothing.
    uncoverWorkbench: () => {
      if (workbench.mode === 'workbench') terminal.endTakeover();
      // In a narrow window the conversation lies over the document that it asks for.
      if (panes.layout.assistantFloats) setAssistantVisibility('auto');
      panes.closeTreeOverlay();
    },
    onFileOpened: panes.closeTreeOverlay,
    onFileError: setFileActionError,
    // Shows the assistant before handing over the text, because the composer that the prompt is
    // meant for stands in that pane.
    onPrompt: (text) => {
      setAssistantVisibility(true);
      incomingPrompts.receiveCasePrompt(text);
    },
  });

  // ---- What the user does ----

  const openNewThread = useStableCallback((workspaceId: string | undefined, focusAssistant = true) => {
    // With `focusAssistant` left out, the assistant is forced open; with false it falls back to
    // `auto` and the layout decides. A missing `workspaceId` means the current project.
    draft.flushComposerDraft();
    setAssistantVisibility(focusAssistant ? true : 'auto');
    panes.closeSidebarDrawer();
    newThread.openSurface(workspaceId ?? projectId).catch(reportRequest);
  });
  const threadRequests = useThreadRequests({
    // Draft, scroll position and terminal all belong to the thread being left, so this has to run
    // while that thread is still the one shown. Saving the scroll position later would read the
    // next thread's timeline.
    leaveThread: () => {
      draft.flushComposerDraft();
      conversation.scroll.saveCurrentTimelineScrollState();
      terminal.close();
      // It lies over what was chosen.
      panes.closeSidebarDrawer();
    },
    showAssistant: () => setAssistantVisibility(true),
    focusComposer,
  });

  // The ref is picked at once, but its `current` is read in the next frame. A pane that has just
  // been asked to open has no composer to focus until React has drawn it.
  const focusShownComposer = () => {
    const shownComposer = isNewThread ? newThread.composerRef : conversation.composerRef;
    requestAnimationFrame(() => shownComposer.current?.focus());
  };
  // `layout` is the one from this render, so both lines see the state before the toggle. If the
  // assistant was hidden, it is shown and its composer focused; if it was shown, it is hidden and
  // the focus is left alone.
  const toggleAssistant = () => {
    setAssistantVisibility(!layout.assistantShown);
    if (!layout.assistantShown) focusShownComposer();
  };

  // The focus is looked up before closing, because a removed terminal no longer contains the
  // active element. It moves to the composer only if it was in the terminal, so hiding the
  // terminal while typing elsewhere doesn't interrupt.
  const hideTerminal = () => {
    const hasFocus = document.activeElement?.closest('[data-corvelane-terminal]');
    terminal.close();
    if (hasFocus) focusComposer();
  };

  useDesktopCommands({
    openSettings: () => openSettings(projectId),
    openNewThread: () => openNewThread(projectId),
    toggleTerminal: () => (panes.terminalShown ? hideTerminal() : panes.toggleTerminal()),
    toggleSidebar: panes.toggleSidebar,
    toggleFind: () => (conversation.search.isOpen ? conversation.search.close() : conversation.search.open()),
    toggleChanges: panes.toggleChanges,
  });

  // ---- What happens by itself ----

  useEffect(() => {
    // They take the place of the whole page, which would be empty until their script is there.
    const idle = requestIdleCallback(() => {
      SecondarySurfaces.fetch().catch(reportRequest);
    });
    // A page that goes away before the browser is idle must not start the fetch any more.
    return () => cancelIdleCallback(idle);
  }, []);

  // Covers entering the view with a thread already there. If `threads` is entered before its
  // session is known, `threadShown` is false and nothing happens; the session's arrival doesn't
  // change `view`, so the effect below takes over.
  useLayoutEffect(() => {
    // At once: until the next frame, which may take a while, keys would go nowhere.
    if (threadShown) focusDrawnComposer();
    // Only when the view is entered: selecting a thread says itself where the focus goes.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [view, focusDrawnComposer]);
  // Browsers name the body as active element once the focused one is gone. Checking for it keeps
  // the focus where it is if the user is in another field.
  useEffect(() => {
    // A notification led here, and the composer that had the focus was that of another thread.
    if (threadShown && document.activeElement === document.body) focusComposer();
  }, [threadShown, thread.key, focusComposer]);

  useProjectsToBegin({ view, selectedWorkspace, hasThread, newThread });

  // Takes back what was opened for the previous owner: the open case and the history. A refresh
  // with the same owner, `ownerChanged` false, leaves both as they are.
  const forgetAccount = useStableCallback(({ ownerChanged }: { ownerChanged: boolean }) => {
    // The account is refreshed with every question; what the same person has open stays.
    if (!ownerChanged) return;
    cases.open.forget();
    setHistoryOpen(false);
  });
  // What `onAccountChanged` returns becomes the effect's cleanup, so it must stay the returned
  // value of this arrow function.
  useEffect(() => legal.onAccountChanged(forgetAccount), [legal, forgetAccount]);

  // This return has to stay below the last hook. React matches hooks by their order, and a hook
  // placed after it would be skipped whenever a secondary surface is open.
  if (view !== 'threads' && view !== 'new-thread') {
    return (
      <GraphRestartPreparation value={prepareGraphRestart}>
        <AppUpdateDialog />
        <SecondarySurfaces
          activeView={view}
          rootWorkspaceOptions={rootWorkspaceOptions}
          {...secondary.chosen}
          onBack={() => setActiveView(lastPrimaryView)}
          onOpenSettings={openSettings}
          onTrySkill={incomingPrompts.trySkill}
        />
      </GraphRestartPreparation>
    );
  }

  // Without an open matter `executionControls` is a falsy value, and both the new thread and the
  // shown thread get no controls. With one, changes made in the controls go back through `take`.
  const { matter, take } = cases.open;
  const executionControls = matter && (
    <ExecutionPolicyControls matter={matter} onMatter={take} onReleased={focusShownComposer} />
  );
  const pickWorkspace = () => send(() => app.pickWorkspace());
  const openInFileManager = (id: string) => {
    // Cleared first, so the message of an earlier attempt doesn't stay on screen over one that
    // succeeds.
    setFileActionError('');
    app.openWorkspaceInFinder(id).catch(() => setFileActionError(t('Could not open project in Finder')));
  };

  return (
    <div
      className={layout.sidebarHidden || layout.sidebarFloats ? 'shell' : 'shell has-sidebar'}
      style={cssWidths(layout)}
    >
      <AppUpdateDialog />
      <SidebarPane
        panes={panes}
        selectedWorkspace={displayedWorkspace}
        selectedSession={displayedSession}
        wsMenu={wsMenu}
        onNewThread={openNewThread}
        onOpenSkills={secondary.openSkills}
        onOpenExtensions={secondary.openExtensions}
        onOpenSettings={openSettings}
        onOpenConnections={secondary.openConnections}
        {...threadRequests}
      />

      <GraphRestartPreparation value={prepareGraphRestart}>
        <CaseFileScope value={displayedWorkspace?.id}>
          <main className="main">
            <Topbar
              activeView={view}
              rootWorkspace={displayedRoot}
              selectedWorkspace={displayedWorkspace}
              selectedSession={displayedSession}
              selectedSessionTitle={thread.title || thread.session?.title}
              wsMenu={wsMenu}
              panes={panes}
              onToggleAssistant={toggleAssistant}
            />
            <StartupDiagnostics diagnostics={state.startupDiagnostics} />
            <div className={workspaceClasses(panes)}>
              <WorkbenchPane
                panes={panes}
                cases={cases}
                workspace={displayedWorkspace}
                session={threadShown ? thread.session : undefined}
              />

              <AssistantPane
                panes={panes}
                historyOpen={historyOpen}
                onHistory={setHistoryOpen}
                workspaces={visibleWorkspaces}
                workspaceId={displayedId}
                onNewSession={() => openNewThread(displayedRoot?.id ?? displayedWorkspace?.id)}
                onSelectSession={threadRequests.onSelectSession}
              >
                {isNewThread ? (
                  <NewThreadView
                    controller={newThread}
                    workspaces={rootWorkspaceOptions}
                    executionControls={executionControls}
                    onPickWorkspace={pickWorkspace}
                    onShowInFileManager={openInFileManager}
                    onOpenModelSettings={(section) => openSettings(newThread.workspace?.id, section)}
                  />
                ) : selectedWorkspace && thread.session ? (
                  <ThreadPane
                    workspace={selectedWorkspace}
                    session={thread.session}
                    thread={thread}
                    draft={draft}
                    conversation={conversation}
                    cases={cases}
                    extensionDock={extensionDock}
                    executionControls={executionControls}
                    promptRailVisible={panes.promptRailVisible}
                    promptResizeHandle={promptResizeHandle}
                    onOpenModelSettings={(section) => openSettings(projectId, section)}
                  />
                ) : selectedWorkspace ? (
                  <EmptyProject
                    name={selectedWorkspace.name}
                    onNewThread={() => {
                      const { id, kind } = selectedWorkspace;
                      // In a worktree the session is created directly, in that worktree; other
                      // kinds of workspace go through the new-thread view, where the project can
                      // still be chosen.
                      if (kind === 'worktree') send(() => app.createSession({ workspaceId: id }));
                      else openNewThread(id);
                    }}
                  />
                ) : (
                  <NoProject onOpenFolder={pickWorkspace} onConnectModel={() => openSettings(undefined, 'providers')} />
                )}
              </AssistantPane>

              {panes.terminalShown && selectedWorkspace && (
                <TerminalPanel
                  workspace={selectedWorkspace}
                  sessionId={thread.session?.id ?? ''}
                  placement={terminal}
                  onHide={hideTerminal}
                />
              )}
            </div>
          </main>
        </CaseFileScope>
      </GraphRestartPreparation>

      {confirmation}
      {fileActionError && (
        <p className="toast" role="alert">
          {fileActionError}
        </p>
      )}
    </div>
  );
}

/** Classes instead of rules that ask what stands inside: those are checked anew at every key that is typed there. */
function workspaceClasses({ workbenchOpen, layout, assistantDock }: Panes): string {
  // A floating assistant lies over the workbench and so doesn't count as a second pane. With the
  // workbench open, the assistant docked left and not floating, the result is `workspace
  // has-two-panes is-assistant-left`; once it floats, `has-two-panes` drops out.
  const hasTwoPanes = workbenchOpen && layout.assistantShown && !layout.assistantFloats;
  return ['workspace', hasTwoPanes && 'has-two-panes', assistantDock === 'left' && 'is-assistant-left']
    .filter(Boolean)
    .join(' ');
}

/**
 * Hands the computed widths to the stylesheet as custom properties, so a `sidebarWidth` of 280
 * becomes `--sidebar-width: 280px`. The cast is needed because `CSSProperties` doesn't know custom
 * property names.
 */
function cssWidths({ sidebarWidth, assistantWidth, promptRailWidth }: PageLayout): CSSProperties {
  return {
    '--sidebar-width': `${sidebarWidth}px`,
    '--assistant-width': `${assistantWidth}px`,
    '--prompt-rail-width': `${promptRailWidth}px`,
  } as CSSProperties;
}
