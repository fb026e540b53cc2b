/*
 * Draws the page on which a thread is written before it exists: starter buttons, the choice of
 * project, the composer and its footer. Prompt, attachments, model, environment and project belong
 * to the controller; the components here read them and hand each change back to it. What concerns
 * folders or settings goes out through the other props. The view adds a little logic of its own:
 * it joins a starter to the words already written, moves the focus, and shortens the path that it
 * shows.
 */
import { useLayoutEffect, type ReactNode } from 'react';
import type { WorkspaceRecord } from '../../../common/state.ts';
import { useI18n } from '../../ui/i18n.tsx';
import {
  ArrowUpIcon,
  ChevronDownIcon,
  CorvelaneLogoMark,
  FileIcon,
  FolderIcon,
  PromptRailIcon,
  ReviewIcon,
} from '../../ui/icons.tsx';
import { replaceCaseContextText, splitCaseContext } from '../../../common/case-context.ts';
import { ComposerSurface } from '../composer/composer-surface.tsx';
import { PapersNotInCopy } from '../papers-not-in-copy.tsx';
import { ModelOnboardingNoticeBanner } from '../models/model-onboarding.tsx';
import { ModelSelector } from '../models/model-selector.tsx';
import { MODEL_OPTIONS_EMPTY_TITLE } from '../../settings/models/model-options.ts';
import type { NewThreadController } from './use-new-thread-controller.ts';

/**
 * ProjectChoice receives these props whole by spreading, so a field that is added here reaches it
 * too.
 */
interface NewThreadViewProps {
  controller: NewThreadController;
  workspaces: readonly WorkspaceRecord[];
  /**
   * Drawn as it comes, in the footer between the model selector and the send button.
   */
  executionControls: ReactNode;
  /**
   * Called for the last entry of the project list. It carries no id, since no project has been
   * picked at that moment.
   */
  onPickWorkspace: () => void;
  onShowInFileManager: (workspaceId: string) => void;
  /** Opens the settings of the chosen project. */
  onOpenModelSettings: (section: string) => void;
}

/**
 * Title and prompt are what t is asked for when a button is drawn or clicked, so a changed wording
 * here has to be changed for the translations too. The translated prompt, not the English one,
 * goes into the composer.
 */
export const starters = [
  {
    id: 'understand',
    Icon: PromptRailIcon,
    title: 'Understand the case',
    prompt:
      'Review the case materials and outline the facts, parties, and disputed issues. Separate established facts from points that need verification.',
  },
  {
    id: 'evidence',
    Icon: FolderIcon,
    title: 'Organize the evidence',
    prompt:
      'Organize the case evidence and timeline. Identify each source, what it supports, and any missing materials.',
  },
  {
    id: 'draft',
    Icon: FileIcon,
    title: 'Draft a legal document',
    prompt:
      'Help me draft a document for this case. First clarify the document type, our position, and the intended outcome, then propose an outline.',
  },
  {
    id: 'review',
    Icon: ReviewIcon,
    title: 'Review risks and clauses',
    prompt:
      'Review the contract or document in this case. List potential risks, supporting sources, and issues that need further verification.',
  },
] as const;

/** Where a thread begins: the case, the first words, and how the agent will work. */
export function NewThreadView(props: NewThreadViewProps) {
  const { controller, onOpenModelSettings } = props;
  const { composerRef, workspace, prompt, setPrompt } = controller;
  const { t } = useI18n();

  // Runs before the browser paints, so that the first key typed on the new page already lands in
  // the composer. The ref stays the same object, and later renders therefore do not pull the focus
  // back.
  useLayoutEffect(() => composerRef.current?.focus(), [composerRef]);

  // Adds an instruction below what the user has written. The text that splitCaseContext separates
  // from the prompt is what gets compared and extended; replaceCaseContextText then receives the
  // whole prompt with the new text.
  const addStarter = (instruction: string) => {
    const { text } = splitCaseContext(prompt);
    // Text of nothing but spaces counts as empty and is replaced: two spaces become the bare
    // instruction, while "Hello" becomes "Hello", a blank line and the instruction.
    const next = text.trim() ? `${text}\n\n${instruction}` : instruction;
    // A second click on the same starter finds its instruction in the text and changes nothing,
    // though the caret still moves to the end.
    if (!text.includes(instruction)) setPrompt(replaceCaseContextText(prompt, next));
    // The click has taken the focus to the button, and the field holds the new prompt only after
    // React has drawn it. Measured before that, the length would be the old one and the caret
    // would stop short of the end.
    requestAnimationFrame(() => {
      const field = composerRef.current;
      field?.focus();
      // The same start and end make a caret without a selection, so the next key adds to the text
      // and replaces none of it.
      field?.setSelectionRange(field.value.length, field.value.length);
    });
  };

  // The model notice waits for a project, and the note under the composer needs both a git project
  // and the separate copy. The scope key of the add menu has the same form as the session key that
  // the controller gives to the slash menu.
  return (
    <div className="welcome">
      <div className="welcome-greeting">
        <CorvelaneLogoMark />
        <h1>{t('What shall we work on?')}</h1>
      </div>
      <div className="starters" role="group" aria-label={t('Start with a case task')}>
        {starters.map(({ id, Icon, title, prompt: instruction }) => (
          <button key={id} type="button" className="card" onClick={() => addStarter(t(instruction))}>
            <Icon />
            {t(title)}
          </button>
        ))}
      </div>
      <div className="composer">
        <ProjectChoice {...props} />
        <ComposerSurface
          composerDraft={prompt}
          setComposerDraft={setPrompt}
          composerRef={composerRef}
          attachments={controller.attachments}
          onRemoveAttachment={controller.removeAttachment}
          waitingFiles={controller.waitingFiles}
          onCancelWaitingFile={controller.cancelWaitingFile}
          slashMenu={controller.slashMenu}
          mentionMenu={controller.mentionMenu}
          onComposerKeyDown={controller.handleComposerKeyDown}
          onComposerPaste={controller.handleComposerPaste}
          onComposerDrop={controller.handleComposerDrop}
          onPickAttachments={controller.pickAttachments}
          addMenu={{
            scopeKey: `new-thread:${workspace?.id ?? ''}`,
            workspaceId: workspace?.id,
            onManage: () => onOpenModelSettings('skills'),
          }}
          lastError={controller.composerError}
          topNotice={
            workspace && (
              <ModelOnboardingNoticeBanner
                notice={controller.modelOnboarding.notice}
                onOpenSettings={onOpenModelSettings}
              />
            )
          }
          textareaLabel={t('New conversation prompt')}
          textareaPlaceholder={t('Ask about the case, or type / for skills and commands')}
          footer={(addButton) => (
            <NewThreadComposerFooter
              controller={controller}
              addButton={addButton}
              executionControls={props.executionControls}
              onOpenModelSettings={onOpenModelSettings}
            />
          )}
        />
        {workspace?.hasGit && controller.environment === 'worktree' && (
          <div className="below-composer">
            <PapersNotInCopy workspaceId={workspace.id} />
          </div>
        )}
      </div>
    </div>
  );
}

/**
 * Shares the value space of the list with the workspace ids, so it must never equal one. The
 * select is controlled by the current workspace, and so this entry does not stay selected, even if
 * no folder is picked afterwards.
 */
const PICK_FOLDER = '__pick_folder__';

/** The case folder that the thread will work in. */
function ProjectChoice({ controller, workspaces, onPickWorkspace, onShowInFileManager }: NewThreadViewProps) {
  const { workspace, composerRef } = controller;
  const { t } = useI18n();
  // Without a workspace the value is the empty string, which matches the disabled first option: it
  // can be shown but not chosen. The button for the file manager needs an id and gives way to a
  // hint until there is one.
  return (
    <div className="project-choice">
      <label>
        <FolderIcon />
        <span className="project-choice-name">
          <strong className="one-line">{workspace?.name ?? t('Choose a project')}</strong>
          {workspace && (
            <span className="path one-line" title={workspace.path}>
              {compactProjectPath(workspace.path)}
            </span>
          )}
        </span>
        <ChevronDownIcon className="unfold-sign" />
        <select
          className="field"
          aria-label={t('Project folder')}
          value={workspace?.id ?? ''}
          onChange={({ target: { value } }) => {
            // The closing list gives the focus back to its label, where the next letters would choose another case.
            requestAnimationFrame(() => composerRef.current?.focus());
            // The marker must not reach selectWorkspace, which also drops the chosen model and
            // clears the error, whatever id it is given.
            if (value === PICK_FOLDER) onPickWorkspace();
            else controller.selectWorkspace(value);
          }}
        >
          <option value="" disabled>
            {t('Choose a project')}
          </option>
          {workspaces.map(({ id, name, path }) => (
            <option key={id} value={id}>
              {name} — {path}
            </option>
          ))}
          <option value={PICK_FOLDER}>{t('Open a project folder…')}</option>
        </select>
      </label>
      {workspace ? (
        <button type="button" className="button is-quiet is-small" onClick={() => onShowInFileManager(workspace.id)}>
          {t('Show in Finder')}
        </button>
      ) : (
        <span className="hint">{t('Choose a project before sending')}</span>
      )}
    </div>
  );
}

/** The home folder in its short form. */
function compactProjectPath(path: string): string {
  // "/Users/me/Cases/harbour" becomes "~/Cases/harbour". The lookahead leaves the slash in place
  // and demands one, so "/Users/me" alone stays whole, as does a path elsewhere. The title of the
  // element keeps the full path.
  return path.replace(/^\/Users\/[^/]+(?=\/)/, '~');
}

interface NewThreadComposerFooterProps {
  controller: NewThreadController;
  /**
   * Made by ComposerSurface, which calls the footer as a function with it.
   */
  addButton: ReactNode;
  executionControls: ReactNode;
  onOpenModelSettings: (section: string) => void;
}

/**
 * The two environments are offered for a project with git. If "worktree" is still set when a
 * project without git is shown, the controller starts the thread as "local" all the same.
 */
function NewThreadComposerFooter(props: NewThreadComposerFooterProps) {
  const { controller, addButton, executionControls, onOpenModelSettings } = props;
  const { environment, workspace, modelOnboarding } = controller;
  const { t } = useI18n();
  // The send button is disabled on the same conditions that startThread checks for itself. Both
  // are needed: Enter in the composer reaches startThread without passing the button, so a new
  // condition belongs in both places.
  return (
    <div className="composer-footer">
      {addButton}
      {workspace?.hasGit && (
        <div className="segments is-small" role="group" aria-label={t('Conversation environment')}>
          {(['local', 'worktree'] as const).map((one) => (
            <button
              key={one}
              type="button"
              aria-pressed={environment === one}
              onClick={() => controller.setEnvironment(one)}
            >
              {t(one === 'local' ? 'Main folder' : 'Separate copy')}
            </button>
          ))}
        </div>
      )}
      <div className="composer-actions">
        <ModelSelector
          runtime={controller.runtime}
          provider={controller.resolvedProvider}
          modelId={controller.resolvedModelId}
          thinkingLevel={controller.resolvedThinkingLevel}
          showEmptyModelControl
          unselectedModelLabel={modelOnboarding.unselectedModelLabel}
          emptyModelLabel={MODEL_OPTIONS_EMPTY_TITLE}
          emptyModelTitle={modelOnboarding.emptyModelTitle}
          onConnectModel={() => onOpenModelSettings('providers')}
          onSetModel={controller.setModel}
          onSetThinking={controller.setThinkingLevel}
        />
        {executionControls}
        <button
          type="button"
          className="send"
          aria-label={t('Start conversation')}
          disabled={
            controller.submitting || !workspace || !controller.hasInput || modelOnboarding.requiresModelSelection
          }
          onClick={controller.startThread}
        >
          <ArrowUpIcon />
        </button>
      </div>
    </div>
  );
}
