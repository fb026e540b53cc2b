/*
 * Finds the mention being typed at the end of a draft and builds the options that can complete it.
 * `extractMentionQuery` supplies the query and the position of its "@"; the builder compares such
 * a query, once in lower case, with the names, sources and summaries of extensions. The word to
 * insert is derived from the package source or the display name and reduced to a form without
 * white space, because white space would end the mention.
 */
import type { ResourceSourceInfo, RuntimeExtension } from '../../../common/runtime.ts';
import { extensionSourceSummary } from '../../ui/page-constants.ts';
import { lastWordStart } from './last-word.ts';

export interface ExtensionMention {
  kind: 'extension';
  id: string;
  displayName: string;
  description: string;
  /**
   * Stored without the leading "@".
   */
  insertText: string;
  enabled: boolean;
  enabling: boolean;
  path: string;
}

export interface FileMention {
  kind: 'file';
  id: string;
  insertText: string;
  filePath: string;
}

export type MentionOption = ExtensionMention | FileMention;

export interface MentionMatch {
  query: string;
  atIndex: number;
}

/**
 * The mention that is being written at the end of the draft. Chinese has no blanks before it ("请看@合同"); behind Latin
 * letters and digits an "@" belongs to an e-mail address.
 */
export function extractMentionQuery(draft: string): MentionMatch | undefined {
  const wordStart = lastWordStart(draft);
  // `\w` covers only ASCII here, so a Chinese character before the "@" does not block it. In
  // "请看@合" the result is 2; in "ann@firm" the "n" rules the match out.
  const inWord = draft.slice(wordStart).search(/(?<![\w.+-])@/);
  if (inWord < 0) return undefined;
  const atIndex = wordStart + inWord;
  // The last run contains no white space, so neither does the query. A draft that ends in a blank
  // has an empty run and has already returned.
  return { query: draft.slice(atIndex + 1), atIndex };
}

/**
 * The prefix in the id keeps a file apart from an extension with the same path.
 */
export function fileMention(path: string): FileMention {
  return { kind: 'file', id: `file:${path}`, insertText: path, filePath: path };
}

/** `query` is in lower case. */
export function buildExtensionMentionOptions(
  extensions: readonly RuntimeExtension[],
  query: string,
  enabling: ReadonlySet<string>,
): readonly ExtensionMention[] {
  const isSought = (extension: RuntimeExtension) =>
    [
      extension.displayName,
      extensionMentionText(extension),
      extension.sourceInfo.source,
      extensionSourceSummary(extension),
    ].some((text) => text.toLowerCase().includes(query));
  // Disabled extensions stay in the list, marked by `enabled`, so that they can be offered for
  // enabling. The `enabling` set is looked up by path.
  return extensions.filter(isSought).map((extension) => ({
    kind: 'extension',
    id: `extension:${extension.path}`,
    displayName: extension.displayName,
    description: describeExtension(extension),
    insertText: extensionMentionText(extension),
    enabled: extension.enabled,
    enabling: enabling.has(extension.path),
    path: extension.path,
  }));
}

function extensionMentionText({ displayName, sourceInfo }: RuntimeExtension): string {
  return normalizeMentionText(sourceInfo.origin === 'package' ? packageMentionName(sourceInfo) : displayName);
}

function packageMentionName({ source, baseDir }: ResourceSourceInfo): string {
  const text = source.trim();
  if (text.startsWith('npm:')) return stripNpmPackageVersion(text.slice('npm:'.length).trim());
  return stripGitSuffix(lastResourceSegment(baseDir ?? text));
}

/** "@acme/tools@2.1" is the package "@acme/tools". */
function stripNpmPackageVersion(name: string): string {
  const scopeEnd = name.startsWith('@') ? name.indexOf('/') : 0;
  const version = scopeEnd < 0 ? -1 : name.indexOf('@', scopeEnd);
  return version < 0 ? name : name.slice(0, version);
}

function stripGitSuffix(name: string): string {
  return name.replace(/\.git$/i, '');
}

function lastResourceSegment(path: string): string {
  // A trailing separator leaves an empty last piece, which `findLast(Boolean)` skips:
  // "C:\ext\case-notes.GIT\" gives "case-notes.GIT".
  return path.split(/[/\\]+/).findLast(Boolean) ?? path;
}

/** A mention ends at the first white space and names no folder. */
function normalizeMentionText(text: string): string {
  return text
    .trim()
    .replace(/^@+/, '')
    .replace(/[/\\]+/g, '-')
    .replace(/\s+/g, '-');
}

export function describeExtension(extension: RuntimeExtension): string {
  if (extension.description) return extension.description;
  const contributions = [
    pluralizeContribution(extension.commands.length, 'command'),
    pluralizeContribution(extension.tools.length, 'tool'),
  ].filter(Boolean);
  return contributions.join(' · ') || extensionSourceSummary(extension);
}

function pluralizeContribution(count: number, noun: string): string {
  // The empty string is filtered out by the caller, so one command and no tools reads "1 command".
  // With neither, the source summary is used.
  if (count === 0) return '';
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}
