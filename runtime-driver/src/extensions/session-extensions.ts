import { messageOf } from '../caught-errors.ts';
import type { ExtensionResource } from '../internal.ts';
import { commandName } from '../plain-name.ts';
import type {
  AgentMessage,
  ExtensionApi,
  ExtensionCompatibilityIssue,
  ExtensionContext,
  ExtensionHooks,
  HostUiRequest,
  ToolDefinition,
  ToolResult,
} from '../types.ts';
import { createExtensionUi } from './dialogs.ts';
import type { Dialogs } from './dialogs.ts';
import { offeredTool } from './offered-tool.ts';
import { withinTime } from './within-time.ts';

/** What a session lends to its extensions. */
export interface ExtensionHost extends Omit<ExtensionApi, 'on' | 'registerTool' | 'registerCommand'> {
  /** A new tool can be called from the next answer on. */
  activateTool(name: string): void;
  context: Omit<ExtensionContext, 'ui'>;
  dialogs: Dialogs;
  send: (request: HostUiRequest) => void;
  reportIssue(issue: ExtensionCompatibilityIssue): void;
}

type HookName = keyof ExtensionHooks;
type CommandHandler = (args: string, context: ExtensionContext) => void | Promise<void>;

interface Loaded {
  resource: ExtensionResource;
  context: ExtensionContext;
  hooks: { [Name in HookName]?: ExtensionHooks[Name][] };
}

export interface ExtensionCommand {
  name: string;
  description?: string;
  resource: ExtensionResource;
  run(args: string): Promise<void>;
}

/** The extensions of one session, in the order in which they were configured. */
export class SessionExtensions {
  readonly tools = new Map<string, ToolDefinition>();
  readonly commands = new Map<string, ExtensionCommand>();
  private readonly loaded: Loaded[] = [];
  /** Which extension each of the tools belongs to. */
  private readonly owners = new Map<string, Pick<Loaded, 'resource' | 'context'>>();
  private readonly host: ExtensionHost;
  /** For tools that belong to no extension. */
  private readonly ownContext: ExtensionContext;

  private constructor(host: ExtensionHost) {
    this.host = host;
    this.ownContext = this.createContext(undefined);
  }

  /** An extension that can't be loaded is reported and left out, unless the application relies on it. */
  static async load(resources: readonly ExtensionResource[], host: ExtensionHost): Promise<SessionExtensions> {
    const extensions = new SessionExtensions(host);
    for (const resource of resources) {
      try {
        await extensions.add(resource);
      } catch (error) {
        if (resource.required) throw new Error(`${resource.displayName} can't be started: ${messageOf(error)}`);
        host.send({
          kind: 'notify',
          message: `The extension "${resource.displayName}" can't be started: ${messageOf(error)}`,
        });
      }
    }
    return extensions;
  }

  contextOf(tool: ToolDefinition): ExtensionContext {
    return this.owners.get(tool.name)?.context ?? this.ownContext;
  }

  /** Whether a tool comes with the application, not with an extension that the user has added. */
  isOfApplication(toolName: string): boolean {
    return this.owners.get(toolName)?.resource.required === true;
  }

  async sessionStart(): Promise<void> {
    await this.each('session_start', (hook, context) => hook({}, context));
  }

  /** A failure ends the run before it begins: an extension may stand for rules that must not be missing. */
  async beforeAgentStart(systemPrompt: string): Promise<string> {
    let prompt = systemPrompt;
    for (const { hooks, context } of this.loaded) {
      for (const hook of hooks.before_agent_start ?? [])
        prompt = (await hook({ systemPrompt: prompt }, context))?.systemPrompt ?? prompt;
    }
    return prompt;
  }

  /** The reason why a tool may not run. A gate that fails stays shut. */
  async blockedBecause(call: { toolCallId: string; toolName: string; input: unknown }): Promise<string | undefined> {
    const owner = this.owners.get(call.toolName)?.resource;
    const addedBy = owner && !owner.required ? 'extension' : 'application';
    for (const { hooks, context } of this.loaded) {
      for (const hook of hooks.tool_call ?? []) {
        try {
          const answer = await hook({ ...call, addedBy }, context);
          if (answer?.block) return answer.reason;
        } catch (error) {
          return messageOf(error);
        }
      }
    }
    return undefined;
  }

  async countsAsFailed(
    result: { toolCallId: string; toolName: string; isError: boolean } & ToolResult,
  ): Promise<boolean> {
    let { isError } = result;
    await this.each('tool_result', async (hook, context) => {
      if ((await hook({ ...result, isError }, context))?.isError) isError = true;
    });
    return isError;
  }

  async messageEnd(message: AgentMessage): Promise<AgentMessage> {
    let current = message;
    await this.each('message_end', async (hook, context) => {
      current = (await hook({ message: current }, context))?.message ?? current;
    });
    return current;
  }

  async agentEnd(): Promise<void> {
    await this.each('agent_end', (hook, context) => finished(hook({}, context)));
  }

  async shutdown(): Promise<void> {
    await this.each('session_shutdown', (hook, context) => finished(hook({}, context)));
  }

  private async add(resource: ExtensionResource): Promise<void> {
    const { host } = this;
    const context = this.createContext(resource);
    const hooks: Loaded['hooks'] = {};
    const tools: ToolDefinition[] = [];
    const commands: ExtensionCommand[] = [];
    let started = false;
    /** By the names that the extension knows. */
    const names = new Map<string, string>();
    const registerTool = (given: ToolDefinition) => {
      const isOwn = (name: string) => names.get(given.name) === name;
      const tool = offeredTool(given, (name) => this.tools.has(name) && !isOwn(name));
      names.set(given.name, tool.name);
      this.tools.set(tool.name, tool);
      this.owners.set(tool.name, { resource, context });
      host.activateTool(tool.name);
    };
    await resource.factory({
      on(name, handler) {
        const handlers = (hooks[name] ??= []) as (typeof handler)[];
        handlers.push(handler);
      },
      registerTool: (tool) => (started ? registerTool(tool) : void tools.push(tool)),
      registerCommand: (name, command) => {
        const entry = createCommand(name, command, resource, context);
        if (started) this.commands.set(entry.name, entry);
        else commands.push(entry);
      },
      getActiveTools: () => host.getActiveTools(),
      setActiveTools: (active) => host.setActiveTools(active.map((name) => names.get(name) ?? name)),
      registerProvider: (name, config) => host.registerProvider(name, config),
      setModel: (model) => host.setModel(model),
      setThinkingLevel: (level) => host.setThinkingLevel(level),
    });
    // Nothing of an extension that failed half-way stays behind.
    started = true;
    this.loaded.push({ resource, context, hooks });
    for (const tool of tools) registerTool(tool);
    for (const command of commands) this.commands.set(command.name, command);
  }

  /** For events where one extension's failure must not take the others, or the conversation, with it. */
  private async each<Name extends HookName>(
    name: Name,
    call: (hook: ExtensionHooks[Name], context: ExtensionContext) => unknown,
  ): Promise<void> {
    for (const { resource, hooks, context } of this.loaded) {
      for (const hook of (hooks[name] ?? []) as ExtensionHooks[Name][]) {
        try {
          await call(hook, context);
        } catch (error) {
          this.host.send({ kind: 'notify', message: `${resource.displayName}: ${messageOf(error)}` });
        }
      }
    }
  }

  private createContext(resource: ExtensionResource | undefined): ExtensionContext {
    const report = (capability: string) =>
      this.host.reportIssue({
        capability,
        ...(resource ? { extensionPath: resource.path } : {}),
        message: `The extension "${resource?.displayName ?? 'unknown'}" uses "${capability}", which only a terminal offers.`,
      });
    const ui = createExtensionUi(this.host.dialogs, this.host.send, report);
    // The host's own object stays behind it, so that its getters are read at the moment of use.
    return Object.create(this.host.context, { ui: { value: ui, enumerable: true } }) as ExtensionContext;
  }
}

function createCommand(
  name: string,
  command: { description?: string; handler: CommandHandler },
  resource: ExtensionResource,
  context: ExtensionContext,
): ExtensionCommand {
  return {
    name: commandName(name),
    ...(command.description === undefined ? {} : { description: command.description }),
    resource,
    run: async (args) => command.handler(args, context),
  };
}

/** Nobody can stop these, so they may take their time, but not for ever. */
function finished(work: unknown): Promise<unknown> {
  return withinTime(Promise.resolve(work), 10, 'finish');
}
