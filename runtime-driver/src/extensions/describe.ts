import { messageOf } from '../caught-errors.ts';
import { commandName } from '../plain-name.ts';
import type { ExtensionFactory } from '../types.ts';

/** What an extension would add to a session, found by letting it register with nothing behind it. */
export async function describeExtension(
  factory: ExtensionFactory,
): Promise<{ commands: string[]; tools: string[]; error?: string }> {
  const commands: string[] = [];
  const tools: string[] = [];
  try {
    await factory({
      on() {},
      registerTool: (tool) => void tools.push(tool.name),
      registerCommand: (name) => void commands.push(commandName(name)),
      getActiveTools: () => [],
      setActiveTools() {},
      registerProvider() {},
      setModel: () => Promise.resolve(false),
      setThinkingLevel() {},
    });
    return { commands, tools };
  } catch (error) {
    return { commands, tools, error: messageOf(error) };
  }
}
