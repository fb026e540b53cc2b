/**
 * The English of lawyers for texts that were written in the words of programmers. A folder that was opened is a project,
 * what is said about it a conversation.
 */
export const plainEnglish: Readonly<Record<string, string>> = {
  // Beginning
  "Let's build": 'What shall we work on?',
  'Ask Corvelane anything, use / for commands and skills': 'Ask about the case, or type / for skills and commands',
  'Ask Corvelane to inspect the repo, run a fix, or continue the current thread...':
    'Ask about the documents, change a draft, or continue this conversation…',
  'Select a case': 'Choose a project',
  'Select a case folder before sending': 'Choose a project before sending',
  'Choose a case folder…': 'Open a project folder…',
  'Open a folder to start': 'Open the folder of a case',
  'Add project folders, group sessions under them, and jump between threads from the sidebar.':
    'It becomes a project. Your conversations about it stay together, and its files stay where they are.',
  'Create a thread for this folder, then jump between sessions from the sidebar.':
    'Start a conversation about this folder. You will find it in the list on the left.',
  'Open a folder to create your first project and keep its conversations together.':
    'Open the folder of a case. Its conversations stay together.',
  'The desktop shell is restoring folder and thread state from the main process.': 'Opening your projects…',
  'Some saved workspaces could not be refreshed.': 'Some projects could not be read.',
  'Send a prompt below to begin this session.': 'Type below to begin.',
  'New session': 'New',
  'Session history': 'Earlier conversations',
  'Close session history': 'Close earlier conversations',
  'Search sessions': 'Search conversations',
  'Search sessions…': 'Search conversations…',
  'Session project': 'Project',
  'No matching sessions': 'No conversation matches',

  // Models
  'Connect a provider in Settings > Providers before choosing a model or setting a default.':
    'Corvelane answers with a model of your choice.',
  'The model selected for this thread is no longer available. Choose another model, then open Settings > Models to update the default.':
    'The model of this conversation is no longer available. Choose another one, then set the default in Settings > Models.',
  'The model selected for this thread is no longer available. Choose another model, then open Settings > Models to choose the app default.':
    'The model of this conversation is no longer available. Choose another one, then set the default in Settings > Models.',
  'Your saved default ({model}) is no longer available. Choose a model for this thread, then open Settings > Models to update it.':
    'Your default model ({model}) is no longer available. Choose another one for this conversation, then set the default in Settings > Models.',
  'Connect providers and manage auth for {workspace}.': 'The services that answer you, and their keys.',
  'Connected providers are used first for picking models.': 'Their models are offered first.',
  'No providers connected yet.': 'None yet.',
  'OAuth-capable providers can sign in directly from the desktop app.':
    'These let you sign in with the browser instead of a key.',
  'Custom endpoints': 'Your own endpoints',
  'Add OpenAI-compatible endpoints (Ollama, vLLM, or your own server). Credentials are managed separately from configuration.':
    'Servers that use the OpenAI chat format, such as your firm’s own. Keys are stored apart from other settings.',
  'Register a local or custom OpenAI-compatible server.': 'Enter its address.',
  'Browse the full provider inventory.': 'Every provider that Corvelane supports.',
  'Choose the default model and which models appear in pickers.': 'The default model, and which models are offered.',
  'Choose the default model for new sessions.': 'For new conversations.',
  'Set the default reasoning level for new sessions.': 'How much the model thinks in new conversations.',
  'Choose which models appear in pickers throughout the app.': 'Which models can be chosen.',
  'Choose which models appear in pickers': 'Choose which models are offered',
  'Model settings scope': 'Where the default model applies',
  'Choose whether model defaults apply everywhere or per repo.': 'One for everything, or one for each project.',
  'App global': 'Everywhere',
  'Per repo': 'Each project',

  // Settings
  Login: 'Sign in',
  Logout: 'Sign out',
  'Toggle sidebar': 'Show or hide the sidebar',
  'Toggle terminal': 'Show or hide the terminal',
  'Set the user default for skill commands.': 'Offer skills as commands when you type /.',
  'Changing this selection saves an explicit list of models.':
    'After a change, models that are new appear only when you add them.',
  'Browse full model inventory': 'Show all models',
  'Browse the full model catalog. Enable models above to use them.':
    'Everything your providers offer. Enable a model above to use it.',
  'macOS will allow Corvelane to show desktop notifications for background thread updates.':
    'macOS lets Corvelane show notifications.',
  'Choose which background events should try to notify once macOS access is enabled.':
    'What Corvelane tells you about, once macOS allows it.',
  'Warm retro contrast adapted for the desktop shell.': 'Warm colors with a retro contrast.',
  'Familiar editor chrome with blue accents.': 'The colors of a familiar editor, with blue accents.',
  'Keep the high-value app and runtime controls close to hand.': 'Language, shortcuts, and how Corvelane works.',
  'Leave blank to use your default login shell.': 'Leave blank to use your default shell.',
  'Discovered skills': 'Skills found',
  'this workspace': 'this project',
  'Manage both macOS notification access and which background events should alert you.':
    'When Corvelane tells you about work in the background.',
  'Notify when a background session finishes.': 'Notify when an answer is ready in a conversation you are not viewing.',
  'Notify when a background session fails.': 'Notify when a conversation you are not viewing fails.',
  'Project configuration requires trust before it can affect the runtime.': 'This project is not trusted.',
  'Project configuration is trusted.': 'This project is trusted.',
  'This layer controls configuration-file actions and skill commands. Model defaults use the model settings scope below. Appearance and notifications are user preferences.':
    'For editing settings by hand. Your own file applies to all projects, a project’s file to that project only.',
  'Bring your office tools into your case workspace.': 'Services that Corvelane works with.',

  // Skills and extensions
  'Skills are discovered from the selected workspace plus your user-level skill directories.':
    'From the chosen project and your own skills folder.',
  'Give Corvelane workspace-specific capabilities and reusable workflows.':
    'Ways of working that Corvelane knows: how to review a contract, how to list evidence.',
  'Refresh discovery or create a new skill for this workspace.':
    'Refresh the list, or have a new skill written for this project.',
  'Refresh runtime discovery to load workspace and user-level skills.': 'Refresh to find them.',
  'Extensions are discovered from the selected workspace plus your user-level extension directories.':
    'From the chosen project and your own extensions folder.',
  'Inspect and manage first-class runtime extensions for this workspace.': 'Programs that give the agent more tools.',
  'Refresh runtime discovery to load workspace and user-level extensions.': 'Refresh to find them.',
  'Refresh runtime discovery to inspect extension metadata and diagnostics.': 'Refresh to see what they add.',
  'Reference workspace file': 'Mention a project file',
  'Choose from this workspace': 'Choose from this project',
  'Search workspace files': 'Search project files',
  'Could not load workspace files': 'Project files could not be read',

  'Thread orchestration': 'Child conversations',
  'Start child corvelane threads from transcript tool calls':
    'Lets the agent start separate conversations for parts of its work',
  user: 'Your own',
  project: 'Project',

  'Command compatibility': 'Which commands work',
  'Learned from real GUI execution. Unlisted commands remain unknown until exercised.':
    'As seen when they ran here. Others are not known yet.',
  'GUI-compatible': 'Works here',
  'Terminal-only': 'Only in a terminal',
  '{count} issues': '{count} problems',
  'No commands contributed.': 'It adds no commands.',
  'No tools contributed.': 'It adds no tools.',
  'No flags contributed.': 'It adds no flags.',
  'No shortcuts contributed.': 'It adds no shortcuts.',
  Diagnostics: 'Problems',
  'No diagnostics reported.': 'None.',

  'Workspace actions for {workspace}': 'Project actions for {workspace}',

  // Worktrees
  Worktree: 'Separate copy',
  worktree: 'separate copy',
  'Create permanent worktree': 'Create a separate copy',
  'Remove worktree': 'Remove this copy',
  'Remove worktree {worktree}…': 'Remove the copy “{worktree}”…',
  'Remove worktree {worktree}? This removes the git worktree from disk.':
    'Remove the copy “{worktree}”? Its folder is deleted from the disk.',
  'Same worktree': 'Same folder',
  'New worktree': 'New separate copy',
  'A fresh worktree is created and the forked thread opens there.':
    'The project’s files are copied, and the new conversation works on the copy.',

  // Going back and branching off
  'Forks the conversation up to and including this response into a new sidebar thread with an empty composer, so you can continue it in a different direction. The original thread stays untouched.':
    'A new conversation begins with everything up to this answer, and can take another direction. This one stays as it is.',
  'The forked thread opens in the same folder as the original.': 'The new conversation works in the same folder.',
  'Session tree': 'Conversation branches',
  'Loading session tree…': 'Loading the conversation…',
  'Search session tree': 'Search the conversation',
  'Selecting a user prompt reopens it in the composer. Selecting any other node jumps directly there.':
    'Choose one of your questions to rewrite it, or anything else to continue from there.',
  'This session was written by a newer agent runtime — some content may not display. Update Corvelane (or open it with the agent CLI) to see everything.':
    'This conversation was written by a newer version of Corvelane. Some of it may not be shown until you update.',
  'written by a newer agent runtime': 'written by a newer version',

  // Commands of the composer
  'Choose the model for this session': 'Choose the model for this conversation',
  'Set thinking level for this session': 'How much the model thinks in this conversation',
  'Browse and jump between branches in this session': 'Go back to an earlier point in this conversation',
  'Show current session overrides in the timeline': 'Show the settings of this conversation',
  'Authenticate a provider for this workspace': 'Sign in to a provider',
  'Remove a provider login from this workspace': 'Sign out of a provider',
  Session: 'Conversation',
  'Show current session details in the timeline': 'Show the details of this conversation',
  'Rename the current session': 'Rename this conversation',
  'Compact session context now': 'Summarize the earlier part to make room',
  'Reload prompts, skills, and session resources': 'Reload skills and prompts',
  'Runtime Commands': 'Skills and commands',
  '/tree is only available inside an existing session.': '/tree works in a conversation that has begun.',
  'Git status is unavailable for this workspace.':
    'This folder has no Git records, so its changes can’t be listed here. Each file’s versions are under Materials and Results.',
};
