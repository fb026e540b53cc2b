import { useEffect } from 'react';
import type { ComposerImageAttachment } from '../../common/composer.ts';
import type { AppView } from '../../common/state.ts';
import { replaceCaseContextText, splitCaseContext } from '../../common/case-context.ts';
import type { ComposerDraftSync } from '../conversation/composer/use-composer-draft-sync.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import { joinPrompts, promptForSkill, promptToGoOnWith } from './joined-prompts.ts';
import type { Conversation } from './use-conversation.ts';

interface IncomingPromptsOptions {
  view: AppView;
  hasThread: boolean;
  draft: ComposerDraftSync;
  conversation: Conversation;
  /** Where a new thread belongs: in the settings, and beside the workbench. */
  projectId: string | undefined;
  displayedId: string;
}

/** What other views put into the composer: that of the thread, or of a new one where there is none. */
export function useIncomingPrompts(options: IncomingPromptsOptions) {
  const { view, hasThread, draft, conversation, projectId, displayedId } = options;
  const { newThread, composer, focusComposer } = conversation;
  const { app, change } = useRequests();

  const takeClipboardImage = useStableCallback((image: ComposerImageAttachment) => {
    composer.handlePastedClipboardImage(image).catch(reportRequest);
  });
  useEffect(() => app.onClipboardImagePasted(takeClipboardImage), [app, takeClipboardImage]);

  return {
    /** In the open thread only when that is one of the project whose skill it is: the agent works in its folder. */
    trySkill: (text: string, workspaceId: string) => {
      if (hasThread && workspaceId === projectId) {
        change(() => app.setActiveView('threads'), { activeView: 'threads' }).then(() => {
          const written = draft.composerDraftRef.current;
          draft.setComposerDraft(replaceCaseContextText(written, ''));
          composer.fillComposerFromSlash(promptForSkill(splitCaseContext(written).text, text));
        }, reportRequest);
        return;
      }
      newThread.openSurface(workspaceId).catch(reportRequest);
      newThread.extendPrompt((prompt) => promptForSkill(prompt, text));
    },
    receiveCasePrompt: (prompt: string) => {
      const text = promptToGoOnWith(prompt);
      if (view === 'threads' && hasThread) {
        draft.setComposerDraft((current) => joinPrompts(current, text));
        focusComposer();
        return;
      }
      if (view !== 'new-thread') newThread.openSurface(displayedId).catch(reportRequest);
      newThread.extendPrompt((prompt) => joinPrompts(prompt, text));
      requestAnimationFrame(() => newThread.composerRef.current?.focus());
    },
  };
}
