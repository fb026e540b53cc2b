/** A command that the application itself runs; the agent never sees it. */
export type ComposerCommand =
  | { type: 'tree' }
  | { type: 'status' }
  | { type: 'session' }
  | { type: 'reload' }
  | { type: 'compact'; customInstructions?: string }
  | { type: 'name'; title: string }
  | { type: 'thinking'; thinkingLevel: string }
  | { type: 'model'; provider: string; modelId: string };

/** What is said when a command lacks what it needs, or is one that only the slash menu can run. */
const INCOMPLETE_COMMAND_MESSAGES: Readonly<Record<string, string>> = {
  '/compact': 'Add optional instructions after /compact or send it directly from the slash menu.',
  '/login': 'Choose a provider from the slash menu before sending /login.',
  '/logout': 'Choose a connected provider from the slash menu before sending /logout.',
  '/model': 'Choose a provider and model from the slash menu before sending /model.',
  '/name': 'Write the new name after /name.',
  '/scoped-models': 'Open Enabled models from the slash menu or Settings.',
  '/settings': 'Open Settings from the slash menu or Cmd+,.',
  '/thinking': 'Choose a reasoning level from the slash menu before sending /thinking.',
};

/** Nothing when the text is an ordinary message, such as "/status of the claim?". */
export function parseComposerCommand(text: string): ComposerCommand | undefined {
  const [command, ...words] = text.trim().split(/\s+/);
  const rest = words.join(' ');
  switch (command) {
    case '/tree':
    case '/status':
    case '/session':
    case '/reload':
      return rest ? undefined : { type: command.slice(1) as 'tree' | 'status' | 'session' | 'reload' };
    case '/compact':
      return { type: 'compact', ...(rest && { customInstructions: rest }) };
    case '/name':
      return rest ? { type: 'name', title: rest } : undefined;
    case '/thinking':
      return words[0] ? { type: 'thinking', thinkingLevel: words[0] } : undefined;
    case '/model':
      return parseModel(words);
    default:
      return undefined;
  }
}

/** `provider model` or `provider:model`; a model's own name may hold blanks and colons. */
function parseModel([first = '', ...others]: readonly string[]): ComposerCommand | undefined {
  const [provider, modelId] =
    others.length > 0 ? [first, others.join(' ')] : [first.split(':', 1)[0], first.slice(first.indexOf(':') + 1)];
  const isComplete = provider && modelId && (others.length > 0 || first.includes(':'));
  return isComplete ? { type: 'model', provider, modelId } : undefined;
}

export function incompleteComposerCommandMessage(text: string): string | undefined {
  const command = text.trim().split(/\s+/, 1)[0] ?? '';
  return Object.hasOwn(INCOMPLETE_COMMAND_MESSAGES, command) ? INCOMPLETE_COMMAND_MESSAGES[command] : undefined;
}
