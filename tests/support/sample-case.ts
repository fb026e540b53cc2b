import { cp, readdir } from 'node:fs/promises';
import { join } from 'node:path';

const samples = join(import.meta.dirname, 'sample-cases');
const names = {
  'zh-CN': '恒岳诉沐泽 设备买卖纠纷',
  en: 'Whitlock v Pryce - tenancy deposit',
} as const;

/** Puts a case folder as lawyers have them into this folder, and answers its path. Its README tells what is in the papers. */
export async function copySampleCase(language: keyof typeof names, folder: string): Promise<string> {
  const path = join(folder, names[language]);
  await cp(join(samples, names[language]), path, { recursive: true });
  if ((await readdir(path)).length === 0) throw new Error(`The sample case is missing: ${names[language]}`);
  return path;
}
