/*
 * Turns an unfinished mention at the end of the draft into a list of options and writes the chosen
 * one back in its place. The query is derived from the draft at every render; only the highlight,
 * the closed text and the extensions being enabled are kept beside it. Extensions come from the
 * runtime snapshot, files from a listing requested when a mention begins. Rendering goes by
 * draft.text, while whatever writes reads the draft anew with draft.read(), since it may have
 * moved on.
 */
import { useEffect, useMemo, useState, type KeyboardEvent, type RefObject } from 'react';
import type { RuntimeSnapshot } from '../../../common/runtime.ts';
import { useChange } from '../../ui/use-change.ts';
import type { DraftText } from './draft-text.ts';
import { nextMenuIndex } from './next-menu-index.ts';
import {
  buildExtensionMentionOptions,
  extractMentionQuery,
  fileMention,
  type ExtensionMention,
  type FileMention,
  type MentionMatch,
  type MentionOption,
} from './mention-options.ts';
import { useClosedFor } from './use-closed-for.ts';
import { reportRequest, useRequests } from '../../ui/app-state.tsx';

/**
 * Each kind is cut on its own, so many matching extensions can't push out the files: at most 8 +
 * 10 = 18 rows.
 */
const MOST_EXTENSIONS = 8;
const MOST_FILES = 10;

interface MentionMenuOptions {
  draft: DraftText;
  composerRef: RefObject<HTMLTextAreaElement | null>;
  workspaceId: string | undefined;
  runtime: RuntimeSnapshot | undefined;
}

export type MentionMenu = ReturnType<typeof useMentionMenu>;

/**
 * Shared, so that a missing runtime gives the memos below the same reference at every render.
 */
const noExtensions: RuntimeSnapshot['extensions'] = [];
const nothing: ReadonlySet<string> = new Set();

/** The menu behind an "@" at the end of the draft: extensions and files of the workspace that the agent is to use. */
export function useMentionMenu({ draft, composerRef, workspaceId, runtime }: MentionMenuOptions) {
  const { change } = useRequests();
  const [enabling, setEnabling] = useState<ReadonlySet<string>>(nothing);
  const [selectedIndex, setSelectedIndex] = useState(0);
  const [isClosed, closeFor] = useClosedFor(draft.text);

  const extensions = runtime?.extensions ?? noExtensions;
  // Undefined means no mention or a closed menu. An empty query is something else: every path
  // contains it. Lower case, because firstFiles compares it with lower-cased paths.
  const query = isClosed ? undefined : extractMentionQuery(draft.text)?.query.toLowerCase();
  const files = useWorkspaceFiles(workspaceId, query !== undefined);
  const mentionOptions = useMemo<readonly MentionOption[]>(() => {
    if (query === undefined) return [];
    return [
      ...buildExtensionMentionOptions(extensions, query, enabling).slice(0, MOST_EXTENSIONS),
      ...firstFiles(files, query),
    ];
  }, [query, extensions, enabling, files]);
  const availableExtensions = useMemo(
    () => buildExtensionMentionOptions(extensions, '', nothing).filter(({ enabled }) => enabled),
    [extensions],
  );
  // A shorter list could leave the index behind its end.
  useChange(mentionOptions.length, () => setSelectedIndex(0));
  const showMentionMenu = mentionOptions.length > 0;

  /** Puts the text in place of a part of the draft, and the caret behind it. */
  const insert = (from: number, to: number, text: string, { focus = false } = {}) => {
    const before = draft.read();
    const after = before.slice(0, from) + text + before.slice(to);
    draft.write(after);
    closeFor(after);
    // The text area has to hold the new text before the caret can stand behind it.
    requestAnimationFrame(() => {
      if (focus) composerRef.current?.focus();
      composerRef.current?.setSelectionRange(from + text.length, from + text.length);
    });
  };
  const insertAt = ({ atIndex }: MentionMatch, { insertText }: MentionOption) =>
    insert(atIndex, draft.read().length, `@${insertText} `);

  const insertMention = (option: MentionOption) => {
    const match = extractMentionQuery(draft.read());
    if (match) insertAt(match, option);
  };

  const enableMentionExtension = (option: ExtensionMention) => {
    if (option.enabled) {
      insertMention(option);
      return;
    }
    const { path } = option;
    const before = draft.read();
    const match = extractMentionQuery(before);
    // One request at a time for each extension; a second Enter does nothing while the first is
    // under way.
    if (!match || !workspaceId || enabling.has(path)) return;
    setEnabling((paths) => new Set([...paths, path]));
    change((app) => app.setExtensionEnabled(workspaceId, path, true))
      .then(({ lastError }) => {
        // The match holds a position in the draft as it was. If the user has typed on, the
        // extension is enabled but nothing is inserted.
        if (!lastError && draft.read() === before) insertAt(match, option);
      })
      .catch(reportRequest)
      .finally(() => setEnabling((paths) => new Set([...paths].filter((one) => one !== path))));
  };

  // True means that the key is used up. On false the caller asks the slash menu, and then may
  // send.
  const handleMentionKeyDown = (event: KeyboardEvent): boolean => {
    if (!showMentionMenu) return false;
    switch (event.key) {
      case 'ArrowDown':
      case 'ArrowUp':
        setSelectedIndex(nextMenuIndex(selectedIndex, event.key === 'ArrowDown' ? 1 : -1, mentionOptions.length));
        break;
      case 'Tab':
      case 'Enter': {
        const option = mentionOptions[selectedIndex];
        if (option?.kind === 'extension') enableMentionExtension(option);
        else if (option) insertMention(option);
        break;
      }
      case 'Escape':
        closeFor(draft.text);
        break;
      default:
        return false;
    }
    event.preventDefault();
    return true;
  };

  return {
    showMentionMenu,
    mentionOptions,
    selectedIndex,
    availableExtensions,
    insertMention,
    /** For the add menu, which knows where the caret was. */
    insertMentionFromMenu: ({ insertText }: MentionOption, caret: number) => {
      const text = draft.read();
      const position = Math.max(0, Math.min(caret, text.length));
      // A caret right behind "see" gets a space first; at position 0 there is no character before
      // it, so no gap.
      const gap = /\S/.test(text[position - 1] ?? '') ? ' ' : '';
      insert(position, position, `${gap}@${insertText} `, { focus: true });
    },
    enableMentionExtension,
    handleMentionKeyDown,
  };
}

interface SearchedFile {
  path: string;
  sought: string;
}

const noFiles: readonly SearchedFile[] = [];

/** The workspace's files, ready to be searched at every key. They are listed anew for every mention: agents write files. */
function useWorkspaceFiles(workspaceId: string | undefined, isWanted: boolean): readonly SearchedFile[] {
  const { app } = useRequests();
  const [list, setList] = useState<{ workspaceId: string; files: readonly SearchedFile[] }>();
  useEffect(() => {
    if (!workspaceId || !isWanted) return undefined;
    // An answer that comes after the mention has ended or the workspace has changed is dropped.
    let isCurrent = true;
    app
      .listWorkspaceFiles(workspaceId, { force: true })
      .then((paths) => {
        const files = paths.map((path) => ({ path, sought: path.toLowerCase() }));
        if (isCurrent) setList({ workspaceId, files });
      })
      .catch(reportRequest);
    return () => {
      isCurrent = false;
    };
  }, [app, workspaceId, isWanted]);
  // The last list of the same workspace serves until the new one arrives; another workspace's list
  // is never shown.
  return list && list.workspaceId === workspaceId ? list.files : noFiles;
}

function firstFiles(files: readonly SearchedFile[], query: string): FileMention[] {
  const found: FileMention[] = [];
  for (const { path, sought } of files) {
    // Files keep the order of the listing, so the first ten matches win.
    if (found.length === MOST_FILES) break;
    if (sought.includes(query)) found.push(fileMention(path));
  }
  return found;
}
