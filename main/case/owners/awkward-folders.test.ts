/*
 * Runs the agent's save against folders that are too full, unreachable or hold a damaged case
 * record. A helper looks up the project's case as a session would and returns the notice together
 * with the tool's answer. The tests then compare these with what really lies in the folder or in
 * the store.
 */
import { readdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openCaseSide, type OpenCaseSide } from '../testing/open-case-side.ts';
import { createCaseTools } from '../agent/tools/case-tools.ts';

/** A question of a lawyer, as far as the case side goes: the case is found, and the agent saves a document. */
async function work({ bridge, folder }: OpenCaseSide, title: string) {
  const project = await bridge.forPath(folder);
  const save = createCaseTools(async () => project).find(({ name }) => name === 'save_result')!;
  const call = save.execute(title, { facts: [], artifacts: [{ kind: 'draft', title, body: '请求付款。' }] });
  // A failed save becomes its message, so tests can check either outcome as text. A failure of
  // `forPath` above is not caught and rejects the helper.
  const answer = await call.then(
    ({ content }) => content[0].text,
    (error: Error) => error.message,
  );
  return { notice: project.notice, answer };
}

test(
  'In a folder with more than is read, the agent works and its own documents are kept',
  { timeout: 180_000 },
  async () => {
    const side = await openCaseSide();
    // Numbers 0 to 500 make 501 files, one more than the notice says are read.
    for (let number = 0; number < 501; number++) await writeFile(join(side.folder, `${number}.txt`), `第 ${number} 份`);
    await writeFile(join(side.folder, '录像.pdf'), Buffer.alloc(60 * 1024 * 1024));
    const { notice, answer } = await work(side, '起诉状');
    expect(notice).toContain('前 500 份材料');
    expect(answer).toContain('"saved":true');
    expect(await readdir(join(side.folder, '文书'))).toEqual(['起诉状.docx']);
  },
);

test('While a drive is away the agent still answers, and its document is there when the drive is back', async () => {
  const side = await openCaseSide();
  await writeFile(join(side.folder, '借条.txt'), '今借到五万元。');
  await work(side, '第一份');
  // A sibling path, so that a plain rename takes the folder away and brings it back.
  const away = `${side.folder} away`;
  await rename(side.folder, away);
  const { notice, answer } = await work(side, '第二份');
  expect(notice).toContain('无法访问案件文件夹');
  expect(answer).toMatch(/成果记录已保存.*无法访问案件文件夹/s);
  await rename(away, side.folder);
  // This run finds the folder again and also brings in the second document, which until now
  // existed only as a record.
  const third = await work(side, '第三份');
  expect([third.notice, third.answer.includes('"saved":true')]).toEqual([undefined, true]);
  // `readdir` promises no order, so both sides are sorted.
  expect((await readdir(join(side.folder, '文书'))).toSorted()).toEqual(
    ['第一份.docx', '第二份.docx', '第三份.docx'].toSorted(),
  );
});

test('A damaged case is told as such, takes no other with it, and no empty one takes its place', async () => {
  const side = await openCaseSide();
  const { bridge, folder, legal } = side;
  const other = await legal.create({ name: '旧案', position: '原告', objective: '付款' });
  const { store } = await bridge.forPath(folder);
  // Overwrites everything whose name starts with `matter.json`, so that no copy under that prefix
  // can stand in for the record.
  const damage = async (id: string) => {
    const names = (await readdir(store.directory(id))).filter((name) => name.startsWith('matter.json'));
    for (const name of names) await writeFile(join(store.directory(id), name), '{"schema');
  };
  // The project's own case exists already and must still take a save while another one is broken.
  await damage(other.id);
  expect((await work(side, '起诉状')).answer).toContain('"saved":true');

  const { id } = await legal.project('case');
  await damage(id);
  await expect(bridge.forPath(folder)).rejects.toThrow('案件记录损坏，请保留文件并联系支持。');
  await expect(bridge.forPath(folder)).rejects.toThrow('案件记录损坏');
  // Two folders with an id as name are the two damaged cases; a third would be an empty
  // replacement.
  expect((await readdir(store.root)).filter((name) => /^[\da-f-]{36}$/.test(name))).toHaveLength(2);
});
