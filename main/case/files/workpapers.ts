import { randomUUID } from 'node:crypto';
import type { Matter, WorkpaperInput, WorkpaperRecord } from '../../../common/case.ts';
import { findPassage } from '../../../common/find-passage.ts';
import { now } from '../../../base/now.ts';
import { requireText } from '../record/required.ts';
import type { MatterStore } from '../record/matter-store.ts';

const kinds: readonly unknown[] = [
  'timeline',
  'evidence',
  'clause',
  'diligence',
  'question',
] satisfies WorkpaperRecord['kind'][];
const statuses: readonly unknown[] = ['open', 'received', 'confirmed'] satisfies WorkpaperRecord['status'][];

/** Adds an item to the workpapers, or changes one and keeps what it said before. */
export async function saveWorkpaper(store: MatterStore, id: string, input: WorkpaperInput): Promise<Matter> {
  const { kind, status, text, notes, sources } = input;
  return store.mutate(id, (matter) => {
    if (!kinds.includes(kind) || !statuses.includes(status)) throw new Error('工作底稿类型或状态无效');
    requireText(text, '事项', 10_000);
    if (typeof notes !== 'string' || notes.length > 20_000) throw new Error('备注过长');
    if (
      !Array.isArray(sources) ||
      !sources.every((source) => typeof source === 'string' && findPassage(matter, source))
    ) {
      throw new Error('来源不属于当前案件');
    }
    const content = { kind, status, text, notes, sources: [...sources] };
    matter.workpapers ??= [];
    if (input.id) {
      const item = matter.workpapers.find((item) => item.id === input.id);
      if (!item) throw new Error('事项不存在');
      // Who changes what was confirmed has yet to confirm the new words.
      const isEdited = item.text !== text || item.notes !== notes || String(item.sources) !== String(sources);
      const isConfirmedAnew = status === 'confirmed' && item.status === 'confirmed' && isEdited;
      item.history.push({ text: item.text, notes: item.notes, status: item.status, at: now() });
      Object.assign(item, content, isConfirmedAnew && { status: 'open' });
    } else {
      matter.workpapers.push({ id: randomUUID(), ...content, history: [] });
    }
    // What an agent asks the lawyer changes nothing that papers rest on, least of all the letter that it writes meanwhile.
    if (store.actor?.kind !== 'agent') matter.revision++;
  });
}
