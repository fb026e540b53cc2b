import { statfs } from 'node:fs/promises';

/** A full disk stops all cases, and whatever else is open on this machine. */
const keptFree = 2 * 1000 ** 3;
/** As many of these as a case takes in fill no disk, and a lawyer whose disk is nearly full must still get the letters read. */
const alwaysTaken = 1000 ** 2;

/** Of a paper that isn't taken in for want of room on the disk. */
export class NoRoomOnDisk extends Error {
  constructor() {
    super('磁盘剩余空间不足 2 GB');
    this.name = 'NoRoomOnDisk';
  }
}

/**
 * A case keeps a copy of each paper. A received folder may hold files with holes, which take no room where they are and 50 MB
 * each among our own.
 */
export async function assertRoomOnDisk(folder: string, bytes: number): Promise<void> {
  if (bytes <= alwaysTaken) return;
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize - bytes < keptFree) throw new NoRoomOnDisk();
}
