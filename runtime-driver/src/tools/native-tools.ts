/*
 * Gathers the tools that the neighbouring modules define into one list, which its type keeps from
 * being changed.
 */
import { bashTool } from './bash.ts';
import { editTool } from './edit.ts';
import { readTool } from './read.ts';
import { findTool, grepTool, lsTool } from './search.ts';
import type { NativeTool } from './tool.ts';
import { writeTool } from './write.ts';

export const nativeTools: readonly NativeTool[] = [readTool, bashTool, editTool, writeTool, grepTool, findTool, lsTool];
