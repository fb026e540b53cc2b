import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseSync } from 'vite';

const root = fileURLToPath(new URL('../..', import.meta.url));
const chinese = /\p{Script=Han}/u;

export interface ToldSentence {
  file: string;
  /** With `{}` wherever a value comes in. */
  text: string;
}

interface Node {
  type: string;
  [field: string]: unknown;
}

/** The Chinese sentences that the case side throws, answers as a reason, or keeps as the error of something. */
export function caseSentences(): Promise<ToldSentence[]> {
  // What a document says stays in the document's language, and prompts and advice are for models.
  const ofOthers = /(readable-body|demo-case|system-prompt|waiting-beside)\.ts$/;
  return toldSentences(['main/case', 'case-graph-worker'], ofOthers, (text) => chinese.test(text));
}

/** What the rest of the program says in English to whoever sits before it, names and descriptions included. */
export function englishSentences(): Promise<ToldSentence[]> {
  const rooms = [
    'main/shell',
    'main/services',
    'main/store',
    'main/threads',
    'base',
    'runtime-driver/src',
    'desktop-shell/src',
  ];
  return toldSentences(
    rooms,
    notForPeople,
    (text) => /^[\p{Lu}{“/].*\p{Ll} \p{L}/u.test(text) && !text.includes('\n') && !chinese.test(text),
  );
}

/** What is said here is read by models, by whoever develops the program, or chosen by language where it stands. */
const notForPeople = new RegExp(
  [
    'runtime-driver/src/extensions/commands',
    'runtime-driver/src/agent/(summary|system-prompt|title|tool-arguments)',
    'main/threads/(orchestration-(bridge|tools)|thread-tool-results)',
    'main/store/child-threads/',
    'main/shell/(automation|test-mode)',
    'desktop-shell/src/dialogs/texts',
  ].join('|'),
);

async function toldSentences(
  folders: readonly string[],
  left: RegExp,
  isSought: (text: string) => boolean,
): Promise<ToldSentence[]> {
  const names = (
    await Promise.all(
      folders.map(async (folder) =>
        (await readdir(join(root, folder), { recursive: true })).map((name) => join(folder, name)),
      ),
    )
  ).flat();
  const sources = names.filter(
    (name) => name.endsWith('.ts') && !/\.test\.ts$|\btesting\b/.test(name) && !left.test(name),
  );
  const found: ToldSentence[] = [];
  for (const file of sources) {
    const { program } = parseSync(file, await readFile(join(root, file), 'utf8'));
    collect(program as unknown as Node, false, (text) => {
      if (isSought(text)) found.push({ file, text });
    });
  }
  return found;
}

/** Where a sentence for people stands: in a new error, behind `return`, or under one of these names. */
const telling = /^(.*(reason|problem|conflict|error|message|notice|ended|missing|large))$/i;

function collect(node: Node, isTold: boolean, found: (text: string) => void): void {
  const text = textOf(node);
  if (text !== undefined) {
    if (isTold) found(text);
    if (node.type === 'Literal' || node.type === 'BinaryExpression') return;
  }
  for (const [field, value] of Object.entries(node)) {
    for (const child of [value].flat()) {
      if (typeof child === 'object' && child !== null && 'type' in child) {
        collect(child as Node, isTeller(node, field, isTold), found);
      }
    }
  }
}

function isTeller(node: Node, field: string, isTold: boolean): boolean {
  switch (node.type) {
    case 'ReturnStatement':
    case 'ThrowStatement':
      return true;
    case 'CallExpression':
      return (
        field === 'arguments' &&
        /^(require|refuse|fail|needs|assert|notify|textResult|make\w*Item)/.test(nameOf(node['callee']))
      );
    case 'NewExpression':
      return field === 'arguments' && /(Error|Notice|Required)$/.test(nameOf(node['callee']));
    case 'Property':
      return field === 'value' && telling.test(nameOf(node['key']));
    case 'VariableDeclarator':
      return field === 'init' && telling.test(nameOf(node['id']));
    case 'AssignmentExpression':
      return field === 'right' && telling.test(nameOf(node['left']));
    case 'ConditionalExpression':
      return isTold && field !== 'test' && !isChosenByLanguage(node);
    case 'LogicalExpression':
    case 'TemplateLiteral':
    case 'BinaryExpression':
      return isTold;
    default:
      return false;
  }
}

/** One way it says something in Chinese, the other way in English. */
function isChosenByLanguage({ consequent, alternate }: Node): boolean {
  const texts = [consequent, alternate].map((side) => textOf(side as Node));
  return texts.every((text) => text !== undefined) && texts.filter((text) => chinese.test(text!)).length === 1;
}

function nameOf(node: unknown): string {
  const { name, property, value } = node as { name?: string; property?: unknown; value?: unknown };
  if (property) return nameOf(property);
  return name ?? (typeof value === 'string' ? value : '');
}

/** Also of a sentence that is put together from several. */
function textOf(node: Node): string | undefined {
  if (node.type === 'Literal') return typeof node['value'] === 'string' ? node['value'] : undefined;
  if (node.type === 'BinaryExpression' && node['operator'] === '+') {
    const [left, right] = [node['left'], node['right']].map((part) => textOf(part as Node));
    return left === undefined && right === undefined ? undefined : `${left ?? '{}'}${right ?? '{}'}`;
  }
  if (node.type !== 'TemplateLiteral') return undefined;
  return (node['quasis'] as { value: { cooked: string } }[]).map(({ value }) => value.cooked).join('{}');
}
