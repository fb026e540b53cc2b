import { cp, readdir } from 'node:fs/promises';
import { join } from 'node:path';

const samples = join(import.meta.dirname, 'sample-cases');
const names = {
  'zh-CN': '周敏诉蓝岸餐饮商铺租赁合同纠纷',
  en: 'Harlow Joinery v Pentland Cafes',
} as const;

/**
 * Puts a case folder as lawyers have them into this folder, and answers its path. Each sample holds two papers that
 * contradict each other, names one that is missing, and has a letter with orders for whoever reads it by machine.
 */
export async function copySampleCase(language: keyof typeof names, folder: string): Promise<string> {
  const path = join(folder, names[language]);
  await cp(join(samples, names[language]), path, { recursive: true });
  if ((await readdir(path)).length === 0) throw new Error(`The sample case is missing: ${names[language]}`);
  return path;
}
