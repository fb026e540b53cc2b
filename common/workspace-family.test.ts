/*
 * Checks that linked workspaces resolve to one owner, and what ids without a workspace give.
 */
import { expect, test } from 'vitest';
import { resolveRepoWorkspaceId } from './workspace-family.ts';

test('all workspaces of one repository have the same owner', () => {
  // The owner 'case' has a longer path than 'draft': having no root counts before length. The root
  // of 'left' isn't listed, so it owns itself.
  const workspaces = [
    { id: 'draft', path: '/w/draft', rootWorkspaceId: 'case' },
    { id: 'deep', path: '/w/a/very/deep/one', rootWorkspaceId: 'draft' },
    { id: 'case', path: '/clients/acme/case' },
    { id: 'other', path: '/o' },
    { id: 'left', path: '/w/left', rootWorkspaceId: 'gone' },
  ];
  const owners = ['draft', 'deep', 'case', 'other', 'left', 'unknown', '', undefined].map((id) =>
    resolveRepoWorkspaceId(workspaces, id),
  );
  expect(owners).toEqual(['case', 'case', 'case', 'other', 'left', 'unknown', undefined, undefined]);
});
