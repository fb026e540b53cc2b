/*
 * Shows file, message and text dialogs as small web pages and turns what the user does there into
 * the result of a promise. A dialog is entered under a random address, shown over a window or in
 * one of its own, and removed once it is answered or dismissed. Meanwhile respond serves its
 * document, style and script from that entry and passes its requests to the entry's operations,
 * one of which gives the answer. File dialogs add checks on the disk, whose refusals go back to
 * the page and leave the question open.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { ApplicationWindow } from '../application-window.ts';
import { type PageResponse, respond, shellPath } from '../page-origin.ts';
import type { FileDialogOptions, Shell } from '../types.ts';
import { completions, isFileName, isThere, listFolder, listPlaces, mayWriteIn, typedPath } from './folders.ts';
import type { DialogPage, FileSettings, Refusal } from './page/settings.ts';
import { dialogStyle } from './style.ts';
import { dialogTexts } from './texts.ts';

export const dialogPath = `${shellPath}dialog/`;

/**
 * Inline scripts are forbidden, which is why the settings travel inside the served script and not
 * in the document. connect-src lets the page reach its operations, and frame-ancestors lets a
 * window's page of the same origin frame it.
 */
const policy =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:; connect-src 'self'; base-uri 'none'; form-action 'none'; frame-ancestors 'self'";
const recentFolders = 8;

export interface DialogsSetup {
  pageFolder: string;
  /** What runs in every dialog, built from `page/`. */
  dialogScript: string;
  /** Where the folders are kept that were chosen last. */
  recentFile: string;
  /**
   * Asked anew for each dialog, so a change of language shows in the next one.
   */
  language(): 'en' | 'zh-CN';
  /** The window to show a dialog over: the given one, or the one in use. */
  hostOf(parent: unknown): ApplicationWindow | undefined;
  /** Shows a dialog in a window of its own, when there is none to show it over. */
  openWindow(address: string): Promise<{ closed: Promise<void>; close(): void }>;
}

export interface Dialogs extends Pick<
  Shell,
  'chooseFolder' | 'chooseFiles' | 'chooseSavePath' | 'showMessage' | 'askText'
> {
  respond(path: string, frameId: string, request: Protocol.Network.Request): Promise<PageResponse>;
}

interface OpenDialog {
  html: string;
  script: string;
  /** The frame that loaded it: no other may answer for the user. */
  frameId?: string;
  /**
   * By the last part of the address. Each takes an input of its own shape, and a parameter of type
   * never lets them all share one record.
   */
  operations: Record<string, (input: never) => unknown>;
}

interface DialogOptions<Answer> {
  parent: unknown;
  title: string;
  page: DialogPage;
  /** What the page may ask beside giving the answer. */
  operations?: (answer: (value: Answer) => void) => Record<string, (input: never) => unknown>;
  /** The answer when the dialog goes away without one. */
  dismissed: Answer;
}

export function createDialogs(setup: DialogsSetup): Dialogs {
  const open = new Map<string, OpenDialog>();
  const texts = () => dialogTexts[setup.language()];

  async function show<Answer>(options: DialogOptions<Answer>): Promise<Answer> {
    const address = `${dialogPath}${randomUUID()}`;
    // The promise runs its function at once, so the real resolve is in place before the entry
    // below takes it. Only the first answer counts: a page that goes away after a choice no longer
    // changes it.
    let answer: (value: Answer) => void = () => undefined;
    const answered = new Promise<Answer>((resolve) => (answer = resolve));
    // The entry must exist before a window is told the address, or the first request would get a
    // 404.
    open.set(address, {
      html: await dialogHtml(address, options.title),
      script: `((dialogPage) => {\n${setup.dialogScript}\n})(${JSON.stringify(options.page)});`,
      operations: { answer, ...options.operations?.(answer) },
    });
    const host = setup.hostOf(options.parent);
    await host?.untilReady();
    // The dialog lives in the window's page: when that goes, so does the question.
    const stop = host?.onPageGone(() => answer(options.dismissed));
    // Whether the dialog is answered, dismissed or can't be shown, its address stops working and
    // the host's listener is removed.
    try {
      if (host) {
        await host.call('showDialog', address);
        return await answered;
      }
      const window = await setup.openWindow(address);
      // Closing the window by hand counts as dismissing the dialog.
      const result = await Promise.race([answered, window.closed.then(() => options.dismissed)]);
      window.close();
      return result;
    } finally {
      open.delete(address);
      stop?.();
      // After the page has gone there is nobody left to tell.
      if (host?.isReady()) host.tell('closeDialog', address);
    }
  }

  /** The style sheets of the application's page serve its dialogs too. */
  async function dialogHtml(address: string, title: string): Promise<string> {
    // Without a readable index.html the dialog still appears, with its own style alone.
    const page = await readFile(join(setup.pageFolder, 'index.html'), 'utf8').catch(() => '');
    const sheets = page.match(/<link\b[^>]*\brel="?stylesheet\b[^>]*>/g) ?? [];
    // The ampersand goes first: "a<b" becomes "a&lt;b", while the other order would spoil it to
    // "a&amp;lt;b".
    const escaped = title.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    return `<!doctype html>
<html lang="${setup.language()}">
<meta charset="utf-8">
<title>${escaped}</title>
${sheets.join('\n')}
<link rel="stylesheet" href="${address}/style">
<body><script src="${address}/script"></script>`;
  }

  // The common course of the three file dialogs. They differ in purpose and in choose, which
  // either returns the final paths or says why the choice can't stand.
  async function chooseInDialog(
    options: FileDialogOptions & Partial<FileSettings>,
    purpose: FileSettings['purpose'],
    choose: (input: never) => Promise<string[] | Refusal>,
  ): Promise<string[]> {
    const recent = await readRecent();
    const start = await startOf(options.defaultPath, recent[0], purpose);
    const chosen = await show<string[]>({
      parent: options.parent,
      title: options.title,
      page: {
        kind: 'file',
        settings: {
          title: options.title,
          purpose,
          multiple: options.multiple ?? false,
          folders: options.folders ?? false,
          ...start,
          places: await listPlaces(recent),
          texts: texts(),
        },
      },
      operations: (answer) => ({
        list: (path: string) => orProblem(() => listFolder(path)),
        complete: ({ text, folder }: { text: string; folder: string }) => completions(text, folder),
        resolve: ({ text, folder }: { text: string; folder: string }) =>
          orProblem(() => placeOf(typedPath(text, folder))),
        createFolder: (input: { folder: string; name: string }) => orProblem(() => createFolder(input)),
        // Paths settle the dialog, and the page receives null. A refusal is returned to the page
        // without calling answer, so the user can correct the choice in the same dialog.
        choose: (input: never) =>
          orProblem(async () => {
            const result = await choose(input);
            if (!Array.isArray(result)) return result;
            answer(result);
            return undefined;
          }),
      }),
      dismissed: [],
    });
    const [first] = chosen;
    // A dismissed dialog gives an empty list and leaves the recent folders as they were. For files
    // and save targets the folder around the first path is kept.
    if (first) await keepRecent(purpose === 'folder' ? first : dirname(first), recent);
    return chosen;
  }

  async function createFolder({ folder, name }: { folder: string; name: string }) {
    const wanted = name.trim();
    if (!isFileName(wanted)) return { problem: texts().notAFileName };
    const path = join(folder, wanted);
    if (await isThere(path)) return { problem: texts().nameIsTaken };
    // Not recursive, so a folder that appeared since the check makes this fail, and orProblem
    // reports it, instead of passing for a new one.
    await mkdir(path);
    return { path };
  }

  /** Failures of the file system reach the user as a sentence, in the dialog that caused them. */
  async function orProblem<T>(work: () => Promise<T>): Promise<T | { problem: string }> {
    try {
      return await work();
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code;
      if (code === 'ENOENT' || code === 'ENOTDIR') return { problem: texts().noSuchPath };
      if (code === 'EACCES' || code === 'EPERM') return { problem: texts().notReadable };
      return { problem: texts().failed.replace('{reason}', error instanceof Error ? error.message : String(error)) };
    }
  }

  // A missing or damaged file counts as an empty list, and entries that aren't strings are
  // skipped: the memory of folders must not keep a dialog from opening.
  async function readRecent(): Promise<string[]> {
    try {
      const kept = JSON.parse(await readFile(setup.recentFile, 'utf8')) as unknown;
      return Array.isArray(kept) ? kept.filter((path) => typeof path === 'string') : [];
    } catch {
      return [];
    }
  }

  async function keepRecent(folder: string, before: readonly string[]) {
    // Newest first and without duplicates: choosing B when A, B, C are kept gives B, A, C.
    const next = [folder, ...before.filter((path) => path !== folder)].slice(0, recentFolders);
    // The choice has been made by now, so a failed write is only logged and the caller still gets
    // the paths.
    await writeFile(setup.recentFile, JSON.stringify(next)).catch((error: unknown) => {
      console.error('The folder that was chosen last could not be kept:', error);
    });
  }

  async function chooseSaveTarget(
    { folder, name, replace }: { folder: string; name: string; replace: boolean },
    extension: string,
  ): Promise<string[] | Refusal> {
    const wanted = name.trim();
    if (!isFileName(wanted)) return { problem: texts().notAFileName };
    // With ".pdf" wanted, "Report" becomes "Report.pdf" and "notes.v2" becomes "notes.v2.pdf",
    // while "Report.PDF" stays as it is.
    const ending = extension && extname(wanted).toLowerCase() !== extension.toLowerCase() ? extension : '';
    const path = join(folder, wanted + ending);
    const there = await stat(path).catch(() => undefined);
    if (there?.isDirectory()) return { problem: texts().folderHasName };
    // An existing file isn't accepted at first. The page gets its name, with the ending added, and
    // has to choose again with replace set to true.
    if (there && !replace) return { replace: basename(path) };
    return (await mayWriteIn(folder)) ? [path] : { problem: texts().notWritable };
  }

  return {
    async respond(path, frameId, request) {
      // Matches the document's address itself or something below it. The slash keeps an address
      // that merely begins alike from matching.
      const [address = '', dialog] = [...open].find(([one]) => path === one || path.startsWith(`${one}/`)) ?? [];
      if (!dialog) return respond(404, 'text/plain', '');
      const headers = { 'content-security-policy': policy };
      // The first frame to load the document becomes its owner. The document is served once: the
      // same frame asking again falls through to the 404 below, another one gets the 403.
      if (path === address && dialog.frameId === undefined) {
        dialog.frameId = frameId;
        return respond(200, 'text/html; charset=utf-8', dialog.html, headers);
      }
      if (dialog.frameId !== frameId) return respond(403, 'text/plain', '');
      const part = path.slice(address.length + 1);
      if (part === 'style') return respond(200, 'text/css; charset=utf-8', dialogStyle);
      if (part === 'script') return respond(200, 'text/javascript; charset=utf-8', dialog.script);
      // Only the record's own entries count; a plain lookup would also find inherited names such
      // as "toString".
      const operation = Object.hasOwn(dialog.operations, part) ? dialog.operations[part] : undefined;
      if (!operation) return respond(404, 'text/plain', '');
      const result = await operation(JSON.parse(request.postData ?? 'null') as never);
      // JSON has no undefined, so an operation without a result is answered with null.
      return respond(200, 'application/json; charset=utf-8', JSON.stringify(result ?? null));
    },

    async chooseFolder(options) {
      const [path] = await chooseInDialog(options, 'folder', async (paths: readonly string[]) => {
        const [folder = ''] = paths;
        // A path that doesn't exist makes stat throw, which orProblem turns into a sentence for
        // the dialog.
        return (await stat(folder)).isDirectory() ? [folder] : { problem: texts().notAFolder };
      });
      return path;
    },

    chooseFiles: (options) =>
      chooseInDialog(options, 'files', async (paths: readonly string[]) => {
        const found = await Promise.all(paths.map((path) => stat(path)));
        // One unsuitable path refuses the whole choice. Folders pass only when the caller allowed
        // them.
        return found.every((facts) => options.folders || !facts.isDirectory())
          ? [...paths]
          : { problem: texts().noSuchPath };
      }),

    async chooseSavePath(options) {
      // Callers may write "pdf" or ".pdf"; both become ".pdf".
      const extension = options.extension ? `.${options.extension.replace(/^\./, '')}` : '';
      const [path] = await chooseInDialog(
        options,
        'save',
        (input: { folder: string; name: string; replace: boolean }) => chooseSaveTarget(input, extension),
      );
      return path;
    },

    // Resolves with the position of a button. Dismissing counts as the last one, so with three
    // buttons it gives 2; callers should put the harmless choice at the end.
    showMessage({ parent, message, detail = '', buttons = [texts().ok] }) {
      return show<number>({
        parent,
        title: message,
        page: { kind: 'message', settings: { message, detail, buttons } },
        dismissed: buttons.length - 1,
      });
    },

    async askText({ parent, message, placeholder = '' }) {
      const { ok, cancel } = texts();
      const text = await show<string | null>({
        parent,
        title: message,
        page: { kind: 'text', settings: { message, placeholder, ok, cancel } },
        dismissed: null,
      });
      // Turns the null of a dismissed dialog into undefined. An empty text that was confirmed
      // stays an empty string.
      return text ?? undefined;
    },
  };
}

/** Where a path leads: into a folder, or to a file in one. */
async function placeOf(path: string): Promise<{ folder: string; select?: string }> {
  return (await stat(path)).isDirectory() ? { folder: path } : { folder: dirname(path), select: path };
}

/** The folder a dialog begins in and the name it proposes: as wished, else where the last choice was made. */
async function startOf(wished = '', recent: string | undefined, purpose: FileSettings['purpose']) {
  // The next folder mostly lies beside the last one, not in it.
  const last = recent && purpose === 'folder' ? dirname(recent) : recent;
  // Without an earlier choice, the start is what typedPath makes of "~", which also steps in below
  // when a folder no longer exists.
  const fallback = last ?? typedPath('~', '');
  if (!wished) return { folder: (await isThere(fallback)) ? fallback : typedPath('~', ''), name: '' };
  const path = typedPath(wished, fallback);
  const isFolder = (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
  // When saving, an existing folder isn't entered: its name becomes the proposal and the dialog
  // begins beside it.
  if (isFolder && purpose !== 'save') return { folder: path, name: '' };
  const parent = dirname(path);
  // For "/a/b/c.txt" this gives the folder "/a/b" and the name "c.txt", whether or not the file
  // exists. If "/a/b" is missing, the name is still proposed.
  return { folder: (await isThere(parent)) ? parent : typedPath('~', ''), name: basename(path) };
}
