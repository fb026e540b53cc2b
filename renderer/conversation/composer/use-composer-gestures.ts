import type { ClipboardEvent, KeyboardEvent } from 'react';
import type { ComposerImageAttachment } from '../../../common/composer.ts';
import { reportRequest, useRequests } from '../../ui/app-state.tsx';
import {
  extractFilesFromDataTransfer,
  extractImageFilesFromClipboardData,
  handleClipboardImageShortcut,
} from './attachments.ts';
import type { MentionMenu } from './use-mention-menu.ts';
import type { SlashMenu } from './use-slash-menu.ts';

interface ComposerGesturesOptions {
  slashMenu: SlashMenu;
  mentionMenu: MentionMenu;
  addFiles: (files: readonly File[]) => Promise<void>;
  addImage: (image: ComposerImageAttachment) => void;
  /** Enter, when it isn't for a menu or a new line. */
  onSend: (event: KeyboardEvent) => Promise<void>;
}

/** What keys, pastes and drops mean in every composer. */
export function useComposerGestures({ slashMenu, mentionMenu, addFiles, addImage, onSend }: ComposerGesturesOptions) {
  const { app } = useRequests();
  return {
    handleComposerKeyDown: (event: KeyboardEvent<HTMLTextAreaElement>) => {
      const isSendKey = event.key === 'Enter' && !event.shiftKey;
      // An Enter that is held down would stop the run that it has just started.
      if (isSendKey && event.repeat) {
        event.preventDefault();
        return;
      }
      if (handleClipboardImageShortcut(event, () => app.readClipboardImage(), addImage)) return;
      if (mentionMenu.handleMentionKeyDown(event) || slashMenu.handleSlashKeyDown(event)) return;
      if (!isSendKey) return;
      event.preventDefault();
      onSend(event).catch(reportRequest);
    },
    /** Takes images; text goes into the text area as usual. */
    handleComposerPaste: (event: ClipboardEvent) => {
      const images = extractImageFilesFromClipboardData(event.clipboardData);
      if (images.length === 0) return;
      event.preventDefault();
      addFiles(images).catch(reportRequest);
    },
    handleComposerDrop: ({ dataTransfer }: DragEvent) => {
      const files = dataTransfer ? extractFilesFromDataTransfer(dataTransfer) : [];
      if (files.length > 0) addFiles(files).catch(reportRequest);
    },
  };
}
