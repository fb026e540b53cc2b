/*
 * Walks the syntax trees of the case sources and gathers the texts with Chinese characters that
 * stand where a person would be told them. Which files count is settled by path alone. The walk
 * then carries one flag downwards: each parent decides anew for each child whether a text there is
 * told, and only a text reached with the flag set is kept.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseSync } from 'vite';

const root = fileURLToPath(new URL('../..', import.meta.url));
const folders = ['main/case', 'case-graph-worker'];
const chinese = /\p{Script=Han}/u;

export interface CaseSentence {
  file: string;
  /** With `{}` wherever a value comes in. */
  text: string;
}

interface Node {
  type: string;
  [field: string]: unknown;
}

/** The Chinese sentences that the case side throws, answers as a reason, or keeps as the error of something. */
export async function caseSentences(): Promise<CaseSentence[]> {
  const names = (
    await Promise.all(
      folders.map(async (folder) =>
        (await readdir(join(root, folder), { recursive: true })).map((name) => join(folder, name)),
      ),
    )
  ).flat();
  // What a document says stays in the document's language, and what models are told in theirs.
  const sources = names.filter(
    (name) =>
      name.endsWith('.ts') && !/\.test\.ts$|\btesting\b|(readable-body|demo-case|system-prompt)\.ts$/.test(name),
  );
  const found: CaseSentence[] = [];
  for (const file of sources) {
    const { program } = parseSync(file, await readFile(join(root, file), 'utf8'));
    collect(program as unknown as Node, false, (text) => found.push({ file, text }));
  }
  return found;
}

/** Where a sentence for people stands: in a new error, behind `return`, or under one of these names. */
const telling = /^(.*(reason|problem|conflict|error|message|notice|ended|missing|large))$/i;

function collect(node: Node, isTold: boolean, found: (text: string) => void): void {
  const text = textOf(node);
  if (text !== undefined) {
    if (isTold && chinese.test(text)) found(text);
    // A template goes on into its children, as a value in it may hold a sentence of its own.
    if (node.type === 'Literal') return;
  }
  for (const [field, value] of Object.entries(node)) {
    // Flattening lets a single child and a list of children take the same way.
    for (const child of [value].flat()) {
      if (typeof child === 'object' && child !== null && 'type' in child) {
        collect(child as Node, isTeller(node, field, isTold), found);
      }
    }
  }
}

/**
 * The default ends the telling at every other kind of node. In `return { title: '甲', reason: '乙'
 * }` the object is told, its properties are not, and only the value under `reason` becomes told
 * again.
 */
function isTeller(node: Node, field: string, isTold: boolean): boolean {
  switch (node.type) {
    case 'ReturnStatement':
    case 'ThrowStatement':
      return true;
    case 'CallExpression':
      return field === 'arguments' && /^(require|refuse|fail|needs|assert)/.test(nameOf(node['callee']));
    case 'NewExpression':
      return field === 'arguments' && /(Error|Notice|Required)$/.test(nameOf(node['callee']));
    case 'Property':
      return field === 'value' && telling.test(nameOf(node['key']));
    case 'VariableDeclarator':
      return field === 'init' && telling.test(nameOf(node['id']));
    case 'AssignmentExpression':
      return field === 'right' && telling.test(nameOf(node['left']));
    case 'ConditionalExpression':
      return isTold && field !== 'test';
    case 'LogicalExpression':
    case 'TemplateLiteral':
    case 'BinaryExpression':
      return isTold;
    default:
      return false;
  }
}

/**
 * Takes the last part of a member chain, so `this.lastError` gives `lastError`, and the text of a
 * quoted key. Anything else gives an empty name, which matches none of the patterns.
 */
function nameOf(node: unknown): string {
  const { name, property, value } = node as { name?: string; property?: unknown; value?: unknown };
  if (property) return nameOf(property);
  return name ?? (typeof value === 'string' ? value : '');
}

function textOf(node: Node): string | undefined {
  if (node.type === 'Literal') return typeof node['value'] === 'string' ? node['value'] : undefined;
  if (node.type !== 'TemplateLiteral') return undefined;
  // A template such as `还有 ${count} 天` becomes `还有 {} 天`.
  return (node['quasis'] as { value: { cooked: string } }[]).map(({ value }) => value.cooked).join('{}');
}
