/*
 * Answers requests about changed files from a fixed list in which files can be staged, with one
 * diff and one text shared by all Markdown files and the same answers for every project.
 */
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { ChangedFileEntry } from '../../common/services.ts';

const sample: readonly ChangedFileEntry[] = [
  { path: 'Letters/Reply to landlord.md', status: 'modified', staged: false },
  { path: 'Letters/Notice 14 April.pdf', status: 'modified', staged: false },
  { path: 'Letters/答辩状 "终稿".md', status: 'renamed', previousPath: 'Letters/答辩状.md', staged: true },
  { path: 'Old offer.md', status: 'deleted', staged: false },
  { path: 'Exhibits/', status: 'untracked', staged: false },
];

/**
 * The counts in the @@ line must fit the lines below it: four before the change, five after.
 */
const diff = `diff --git a/Letters/Reply to landlord.md b/Letters/Reply to landlord.md
--- a/Letters/Reply to landlord.md
+++ b/Letters/Reply to landlord.md
@@ -1,4 +1,5 @@
 Dear Sirs,
-We have received your notice.
+We refer to your notice of 14 April, which does not name the fire door.
+Our client reserves every right.
 
 Yours faithfully
`;

/** The changes of every project, with one file to read. */
export function fakeChanges() {
  // Staging puts a new list here and leaves the sample as it is, so each call of fakeChanges
  // starts afresh.
  let files = sample;
  return {
    getChangedFiles: async () => ({ state: 'available', files }),
    // A folder is listed with a slash at its end and has an empty diff.
    getFileDiff: async (_workspaceId, path) =>
      path.endsWith('.md') ? diff : path.endsWith('/') ? '' : 'Binary files differ',
    async readWorkspaceFile(_workspaceId, path) {
      const file = { path, truncated: false, sizeBytes: 80 };
      return path.endsWith('.md')
        ? { ...file, binary: false, content: 'Dear Sirs,\nWe refer to your notice of 14 April.\n' }
        : { ...file, binary: true, content: '' };
    },
    async stageFile(_workspaceId, path) {
      files = files.map((file) => (file.path === path ? { ...file, staged: true } : file));
    },
  } satisfies Partial<CorvelaneApp>;
}
