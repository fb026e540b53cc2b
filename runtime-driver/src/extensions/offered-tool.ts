import { plainName } from '../plain-name.ts';
import type { ToolDefinition } from '../types.ts';

/**
 * An extension's tool as services take it. One that they don't would have every question refused, whether it is about
 * the tool or not. `isTaken` tells which names belong to others.
 */
export function offeredTool(tool: ToolDefinition, isTaken: (name: string) => boolean): ToolDefinition {
  const plain = plainName(tool.name);
  let name = plain;
  // Names in Chinese are all alike then.
  for (let count = 2; name !== tool.name && isTaken(name); count++) name = `${plain.slice(0, 60)}_${count}`;
  const given = tool.parameters as Record<string, unknown> | undefined;
  const parameters =
    given?.['type'] && given['properties']
      ? given
      : { ...given, type: 'object', properties: given?.['properties'] ?? {} };
  if (name === tool.name && parameters === given) return tool;
  // The tool itself stays behind it: it may be an object with a state of its own.
  return Object.create(tool, {
    name: { value: name, enumerable: true },
    parameters: { value: parameters, enumerable: true },
  }) as ToolDefinition;
}
