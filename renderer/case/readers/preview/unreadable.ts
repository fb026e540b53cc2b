/** Why a file can't be shown, in words for whoever opened it: Chinese and English. */
export type Reason = readonly [chinese: string, english: string];

export const reasons = {
  damaged: ['文件已损坏或不完整。', 'The file is damaged or incomplete.'],
  locked: ['文件设有密码。', 'The file is locked with a password.'],
  lockedOrOld: ['文件设有密码，或为旧版 DOC 格式。', 'The file is locked with a password, or has the old DOC format.'],
  tooMuch: ['文件内容过于复杂，无法在此显示。', 'The file is too complex to be shown here.'],
  tooMuchMemory: [
    '在此打开会占用过多内存。请使用其对应的程序打开。',
    'This takes too much memory to be read here. Open it with its own program.',
  ],
  noPicture: ['图片无法显示。', "The picture can't be shown."],
} as const satisfies Record<string, Reason>;

/** A file that can't be shown for a reason that its reader understands. */
export class Unreadable extends Error {
  readonly reason: Reason;

  constructor(reason: Reason, cause?: unknown) {
    super(reason[1], { cause });
    this.reason = reason;
  }
}
