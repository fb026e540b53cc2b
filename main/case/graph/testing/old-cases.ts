/*
 * Builds case folders on disk and takes them through a `MatterStore` opened without a graph. The
 * steps depend on one another: the first sync yields the passages that the fact and the draft
 * cite, and the second yields the Word file that is edited, reviewed and delivered. What comes
 * back are the matters as the `deliver` calls returned them, in order of creation.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Matter } from '../../../../common/case.ts';
import { caseFiles } from '../../files/case-files.ts';
import { makePdf } from '../../testing/make-pdf.ts';
import { MatterStore } from '../../record/matter-store.ts';

/** Cases as they were kept before there was a graph: printed, written and typed materials, facts and results with their sources. */
export async function writeOldCases(ownerRoot: string, folder: string, count = 3): Promise<Matter[]> {
  const store = new MatterStore(ownerRoot);
  await store.initialize();
  const files = caseFiles(store);
  const cases: Matter[] = [];
  for (let number = 1; number <= count; number++) {
    const projectPath = join(folder, `案件 ${number}`);
    await mkdir(join(projectPath, '证据'), { recursive: true });
    await writeFile(
      join(projectPath, '证据', '合同.pdf'),
      makePdf([['第一条 月租金五千元。'], ['第二条 押金一万元。']]),
    );
    await writeFile(join(projectPath, '聊天记录.txt'), '王某：下月一定付。\n\n张某：请尽快。');
    const { id } = await store.create({ name: `张某诉王某 ${number}`, position: '原告', objective: '收回租金' });
    // The sync below is given the id alone, so the record has to name the folder by then.
    await store.mutate(id, (matter) => (matter.projectPath = projectPath));
    const { documents } = await files.sync(id);
    // Passages of the documents in one flat list; the first two are cited, so the materials above
    // must yield at least two.
    const [passage, other] = documents.flatMap(({ anchors }) => anchors);
    await store.mutate(id, (matter) => {
      const sources = [passage!.id];
      matter.facts.push({ id: randomUUID(), text: '月租金五千元', kind: 'confirmed', sources, history: [] });
      const body = `被告应付租金[[${passage!.id}]]，并曾承诺支付[[${other!.id}]]。`;
      const rest = { kind: 'draft', status: 'draft', basedOnRevision: matter.revision } as const;
      matter.artifacts.push({ id: randomUUID(), title: '起诉状', body, createdAt: new Date().toISOString(), ...rest });
    });
    // The result becomes a Word file, and that one is read back.
    const file = (await files.sync(id)).files!.find(({ name }) => name.endsWith('.docx'))!;
    // The replaced words are part of the draft's body above; change the two together.
    await files.edit(id, { fileId: file.id, versionId: file.currentVersionId }, '并曾承诺支付', '并曾书面承诺支付');
    await files.review(id, { fileId: file.id }, 'review');
    cases.push(await files.review(id, { fileId: file.id }, 'deliver'));
  }
  await files.drain();
  await store.drain();
  return cases;
}
