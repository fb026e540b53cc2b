import type { MatterStore } from '../record/matter-store.ts';

/** All passages of a case lie in memory, several times while they are saved. A case of 500 ordinary texts has 100,000. */
const mostPassages = 250_000;
/** Letters are read in a full case, too: 500 of them take 100,000 at most. */
const alwaysRead = 200;

/** What is being read for a case, and how many passages it will have then. */
interface Reading {
  works: number;
  passages: Promise<{ count: number }>;
}

const readings = new Map<string, Reading>();

/** Is told how many passages a paper has, and throws where the case has no room for them. */
export type TakePassages = (count: number) => void;

/** Reads a paper for a case. Others may be read for it at the same time, and share the room that is left. */
export async function withRoomForPassages<Result>(
  store: Pick<MatterStore, 'get'>,
  id: string,
  read: (take: TakePassages) => Promise<Result>,
): Promise<Result> {
  const reading = readings.get(id) ?? { works: 0, passages: countPassages(store, id) };
  readings.set(id, reading);
  reading.works++;
  try {
    const passages = await reading.passages;
    return await read((count) => {
      if (count > alwaysRead && passages.count + count > mostPassages)
        throw new Error('本案材料的文字过多，此文件未解析。请将大型目录分为多个案件。');
      passages.count += count;
    });
  } finally {
    if (--reading.works === 0) readings.delete(id);
  }
}

async function countPassages(store: Pick<MatterStore, 'get'>, id: string): Promise<{ count: number }> {
  const { documents } = await store.get(id);
  return { count: documents.reduce((sum, { anchors }) => sum + anchors.length, 0) };
}
