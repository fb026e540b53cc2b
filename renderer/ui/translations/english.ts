import { caseViewsChinese } from './case-views.ts';

const chineseToEnglish = Object.fromEntries(
  Object.entries(caseViewsChinese).map(([english, chinese]) => [chinese, english]),
);

/**
 * Not a complete table: a text that it lacks is shown as written. It gives the interface its English words (a
 * workspace is a project, a thread a conversation), turns Chinese messages of the main process into English, and marks
 * the texts in which the platform's own name for the file manager replaces "Finder".
 */
export const english: Readonly<Record<string, string>> = {
  ...chineseToEnglish,

  Workspace: 'Project',
  Workspaces: 'Projects',
  Local: 'Main folder',
  'New thread': 'New conversation',
  'Loading sessions': 'Loading conversations',
  Threads: 'Conversations',
  'Create thread in {workspace}': 'Start a conversation in {workspace}',
  'Rename thread': 'Rename conversation',
  'Pinned threads': 'Pinned conversations',
  'Thread actions for {thread}': 'Conversation actions for {thread}',
  'Rename thread {thread}': 'Rename conversation {thread}',
  'Show project in Finder': 'Show project in Finder',
  'New thread prompt': 'New conversation prompt',
  'Start thread': 'Start conversation',
  'Start a new thread': 'Start a new conversation',
  'Fork thread': 'Fork conversation',
  'Search thread...': 'Search conversation…',
  'Current thread': 'Current conversation',
  'Prompts in this thread': 'Prompts in this conversation',
  'Copy session id': 'Copy conversation ID',
  'New conversation in this project': 'New conversation in this project',
  'Copy project path': 'Copy project path',
  'Project path copied': 'Project path copied',
  'Conversation ID copied': 'Conversation ID copied',
  'Could not open project in Finder': 'Could not open project in Finder',
  'Project folder': 'Project folder',
  'Show in Finder': 'Show in Finder',
  'Open {file}': 'Open {file}',
  'Open {file} · Right-click to show in Finder': 'Open {file} · Right-click to show in Finder',
  'Could not open {file}: {reason}': 'Could not open {file}: {reason}',
  'Open file': 'Open file',
  'Double-click to open · Right-click to show in Finder': 'Double-click to open · Right-click to show in Finder',
  'Generated file': 'Generated file',
  '{type} file': '{type} file',
  'Show {file} in Finder': 'Show {file} in Finder',
};

/** Texts with a number, for one. */
export const singularEnglish: Readonly<Record<string, string>> = {
  '{count} commands': '1 command',
  '{count} conversations': '1 conversation',
  '{count} issues': '1 problem',
  '{count} models': '1 model',
  '{count} settings found': '1 setting found',
  '{count} tools': '1 tool',
};
