/*
 * Holds the open folders as state that starts from page storage and is written back after each
 * change. `expand` and `collapse` keep their identity between renders, so effects can depend on
 * them.
 */
import { useCallback, useEffect, useState } from 'react';
import { parseJson } from '../../../common/read-json.ts';
import { readStorage, writeStorage } from '../../ui/page-storage.ts';

/** The folders that stand open, in the order in which they were opened; kept for each project. */
export function useExpandedFolders(workspaceId: string) {
  const key = `corvelane:project-folders:v1:${workspaceId}`;
  const [expanded, setExpanded] = useState<readonly string[]>(() => readExpanded(key));

  useEffect(() => {
    writeStorage(key, JSON.stringify(expanded));
  }, [expanded, key]);

  const expand = useCallback((folders: readonly string[]) => {
    setExpanded((held) => {
      // Skips '' because the root is always listed. With nothing new the same array is returned,
      // which avoids another render and write.
      const added = folders.filter((folder) => folder && !held.includes(folder));
      return added.length ? [...held, ...added] : held;
    });
  }, []);
  const collapse = useCallback((folder: string) => setExpanded((held) => held.filter((one) => one !== folder)), []);

  return { expanded, setExpanded, expand, collapse };
}

/**
 * Anything but an array counts as no open folders.
 */
function readExpanded(key: string): readonly string[] {
  const stored = parseJson(readStorage(key));
  return Array.isArray(stored) ? stored.filter((folder) => typeof folder === 'string') : [];
}
