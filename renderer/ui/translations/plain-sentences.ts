/**
 * The English of lawyers for finished sentences that speak of threads, sessions and workspaces, as `plain-english.ts`
 * has it for the texts of the page. Blanks work as in `program-sentences.ts`.
 */
export const plainSentencesEnglish: Readonly<Record<string, string>> = {
  'The list of projects was damaged and is built again from their threads. A project without threads has to be added again.':
    'The list of projects was damaged and is built again from their conversations. A project without conversations has to be added again.',

  'Session renamed to {title}': 'Renamed to {title}',
  'Resumed session': 'Continued the conversation',
  'Reloaded session resources': 'Reloaded skills and extensions',
  'Compacted session context': 'Summarized the earlier part',
  'No session overrides set': 'This conversation uses the default model',
  'This thread is still too short to be summed up.': 'This conversation is still too short to be summed up.',
  'This entry is no longer part of the thread. Open the tree again.':
    'This entry is no longer part of the conversation. Open the branches again.',
  'The message to fork from is no longer part of this thread. Open the thread again.':
    'This message is no longer part of the conversation. Open the conversation again.',
  'Wait until the agent has finished before moving this thread.':
    'Wait until the agent has finished before moving this conversation.',
  'Another process has taken over this thread, so the work here was stopped.':
    'Another program has taken over this conversation, so the work here was stopped.',
  'Another process has taken over this thread.': 'Another program has taken over this conversation.',
  'The thread was closed.': 'The conversation was closed.',
  'This session is currently open in {place} (pid {pid} on host {host}). Close it there or wait a few minutes before continuing here.':
    'This conversation is open in another program (process {pid} on {host}). Close it there, or wait a few minutes.',
  'This session is currently open in another program. Close it there or wait a few minutes before continuing here.':
    'This conversation is open in another program. Close it there, or wait a few minutes.',
  'This thread is no longer in the list of threads.': 'This conversation is no longer in the list.',
  'Unknown session: {id}': 'This conversation is no longer in the list.',
  'Cannot pin archived session: {id}': 'Restore this conversation before you pin it.',
  'Thread title cannot be empty.': 'A conversation needs a name.',
  'Add a thread title after /name.': 'Write the new name after /name.',
  'Create or select a session before sending a message.': 'Start or choose a conversation first.',

  "This thread can't be saved: the disk is full.": "This conversation can't be saved: the disk is full.",
  "This thread can't be saved: you have no right to write there.":
    "This conversation can't be saved: you have no right to write there.",
  "The list of projects and threads can't be saved: the disk is full.":
    "The list of projects and conversations can't be saved: the disk is full.",
  "The list of projects and threads can't be saved: you have no right to write there.":
    "The list of projects and conversations can't be saved: you have no right to write there.",
  'The file of this thread is missing: {path}': 'The file of this conversation is missing: {path}',
  "The thread's file is damaged. Bring it back from a backup, or begin a new conversation: {path}":
    "The conversation's file is damaged. Bring it back from a backup, or begin a new conversation: {path}",

  'Workspace name cannot be empty.': 'A project needs a name.',
  'Unknown workspace: {id}': 'This project is no longer in the list.',
  'Workspace is not a directory: {path}': 'There is no folder at {path}.',
  'A workspace can have up to {count} terminal tabs.': 'At most {count} terminals can be open here.',
  'Unknown terminal session: {id}': 'This terminal was closed.',
  'Changed files are unavailable because this workspace could not be found.':
    "This project is no longer in the list, so its changes can't be shown.",
  'The separate copy holds changes, so it was kept: {names}. They lie in {path}':
    'This copy holds changes that the project does not have, so it was kept: {names}. Save what you need elsewhere, delete the rest and remove the copy again. It lies in {path}',
  'This folder is not a git repository, so it can have no worktree.':
    'This folder has no Git records, so it can have no separate copy.',
  'The primary workspace cannot be removed as a git worktree.':
    'This is the project’s own folder, not a copy of it. Nothing was removed.',

  'Started child thread: {detail}': 'Started a child conversation: {detail}',
  'Started child thread': 'Started a child conversation',
  'Listed threads': 'Listed the conversations',
  'Read thread: {detail}': 'Read a conversation: {detail}',
  'Read thread': 'Read a conversation',
  'Sent message to thread: {detail}': 'Sent a message to a conversation: {detail}',
  'Sent message to thread': 'Sent a message to a conversation',
  'Child thread session is no longer available.': 'The child conversation is no longer there.',
  'Child thread prompt cannot be empty.': 'Say what the child conversation is to do.',
  'Child thread follow-up cannot be empty.': 'Write what the child conversation is to be told.',
  'Child thread creation is already in progress.': 'A child conversation is being started already.',
  'Select a parent thread before spawning a child.': 'Choose a conversation before you start a child of it.',
  'Legacy child thread records are read-only.': 'Child conversations of older versions can only be read.',
  'File action target is unavailable': 'This file is no longer there.',
  'Child thread did not acknowledge its initial prompt within {time}.':
    'The child conversation did not begin in time. Start it again.',
  'Child thread prompt submission completed without starting a run or producing a response.':
    'The child conversation did not begin to work. Start it again.',
  'Child thread has no evidence that its initial prompt started a run or produced a response.':
    'The child conversation did not begin to work. Start it again.',
  'Failed to start child thread: {reason}': 'The child conversation could not be started: {reason}',
};
