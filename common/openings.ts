/** By which it is noted that something is being opened: see `main/store/openings.ts`. */

export const openingOfProject = (workspaceId: string) => JSON.stringify(['project', workspaceId]);

export const openingOfFile = (workspaceId: string, path: string) => JSON.stringify(['file', workspaceId, path]);

export const openingOfVersion = (owner: string, fileId: string, versionId = '') =>
  JSON.stringify(['version', owner, fileId, versionId]);
