/*
 * Checks the division of the window at the widths where something changes. Each case overrides a
 * few fields of one usual input and names only the results that matter to it.
 */
import { expect, test } from 'vitest';
import { pageLayout, type PageLayoutInput } from './page-layout.ts';

const usual: PageLayoutInput = {
  windowWidth: 1480,
  preferredSidebarWidth: 320,
  preferredAssistantWidth: 420,
  preferredPromptRailWidth: 132,
  workbenchOpen: false,
  sidebarCollapsed: false,
  sidebarDrawerOpen: false,
  assistantVisibility: 'auto',
  treeCollapsed: false,
  treeOverlayOpen: false,
};
const workbenchOpen = true;

// In the first case 1280 - 320 leaves 960 for the main part, so the assistant may take up to 960 -
// 480 = 480. At its preferred 420 it leaves 540 for the workbench, less than the 760 below which
// the tree floats. In the last two cases the rail gets 1000 - 56 - 795 = 149, and at 982 only 131
// would remain, which is raised to the least width of 132.
test.each<[string, Partial<PageLayoutInput>, Partial<ReturnType<typeof pageLayout>>]>([
  [
    'all three panes fit, and the tree floats',
    { windowWidth: 1280, workbenchOpen },
    { mainWidth: 960, assistantFloats: false, assistantMax: 480, assistantWidth: 420, treeFloats: true },
  ],
  [
    'a narrow workbench hides the sidebar',
    { windowWidth: 1100, workbenchOpen },
    { sidebarHidden: true, sidebarFloats: true, mainWidth: 1100 },
  ],
  [
    'its drawer floats over the page',
    { windowWidth: 1100, workbenchOpen, sidebarDrawerOpen: true, sidebarCollapsed: true },
    { sidebarHidden: false, mainWidth: 1100 },
  ],
  [
    'one pixel more and the stored choice holds again',
    { windowWidth: 1101, workbenchOpen, sidebarCollapsed: true },
    { sidebarHidden: true, sidebarFloats: false },
  ],
  [
    'an assistant without room hides',
    { windowWidth: 900, workbenchOpen },
    { assistantFloats: true, assistantShown: false },
  ],
  [
    'unless it is asked for',
    { windowWidth: 900, workbenchOpen, assistantVisibility: true, preferredAssistantWidth: 900 },
    { assistantShown: true, assistantWidth: 560 },
  ],
  ['a sidebar without room floats', { windowWidth: 700 }, { sidebarFloats: true, sidebarWidth: 320, mainWidth: 700 }],
  ['and leaves something of the page', { windowWidth: 300 }, { sidebarMax: 252, sidebarWidth: 252 }],
  [
    'the prompt rail takes what reading leaves',
    { windowWidth: 1000, sidebarCollapsed: true, preferredPromptRailWidth: 300 },
    { promptRailMax: 149, promptRailWidth: 149 },
  ],
  ['and no less than its least', { windowWidth: 982, sidebarCollapsed: true }, { promptRailWidth: 132 }],
])('%s', (_name, input, expected) => {
  // Fields that a case doesn't list are not compared.
  expect(pageLayout({ ...usual, ...input })).toMatchObject(expected);
});
