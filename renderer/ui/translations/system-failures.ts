/**
 * What the system and its libraries say in their own words when something fails, with what a person can do about it:
 * first in English, then in Chinese.
 */
const failures: Readonly<Record<string, readonly [english: string, chinese: string]>> = {
  'ENOSPC: {reason}': ['The disk is full. Free some space and try again.', '磁盘空间不足，请释放空间后重试。'],
  'EDQUOT: {reason}': ['Your share of the disk is full. Free some space.', '磁盘配额已用完，请释放空间后重试。'],
  "EACCES: permission denied, {step} '{place}'": [
    'You have no access to {place}. Check its permissions.',
    '没有权限访问 {place}，请检查其权限。',
  ],
  "EPERM: operation not permitted, {step} '{place}'": [
    "This isn't allowed with {place}. Another program may be using it, or it is protected.",
    '无法更改 {place}：它可能正被其他程序使用，或受到保护。',
  ],
  'EROFS: {reason}': ['The disk is read-only. Choose another place.', '磁盘为只读，请选择其他位置。'],
  "EBUSY: resource busy or locked, {step} '{place}'": [
    'Another program is using {place}. Close it there and try again.',
    '{place} 正被其他程序占用，请关闭后重试。',
  ],
  "ENOENT: no such file or directory, {step} '{place}'": [
    "It can't be found any more: {place}",
    '找不到 {place}，它可能已被移动或删除。',
  ],
  "EEXIST: file already exists, {step} '{place}'": [
    'There is a file with this name already: {place}',
    '已有同名文件：{place}',
  ],
  'ENAMETOOLONG: {reason}': ['The name is too long. Choose a shorter one.', '名称过长，请缩短。'],
  'EIO: {reason}': [
    "The disk can't be read or written. Check that it is connected and sound.",
    '磁盘读写出错，请检查其连接和状态。',
  ],
  'EMFILE: {reason}': ['Too many files are open. Try again in a moment.', '打开的文件过多，请稍后重试。'],
  'Path escapes workspace': ['This place lies outside of the project folder.', '该位置不在案件文件夹内。'],
  'Select a file to preview': ['This is a folder. Choose a file in it.', '这是文件夹，请选择其中的文件。'],
};

/** What concerns two places, as renaming does, names both; the first is the one that matters. */
const wording = (language: 0 | 1) =>
  Object.fromEntries(
    Object.entries(failures).flatMap(([failure, texts]) => [
      ...(failure.endsWith("'") ? [[`${failure} -> '{target}'`, texts[language]]] : []),
      [failure, texts[language]],
    ]),
  ) as Readonly<Record<string, string>>;

export const systemFailuresEnglish = wording(0);
export const systemFailuresChinese = wording(1);
