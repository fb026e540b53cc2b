import { hasCode } from '../../../base/has-code.ts';

/** Why something could not be written into a folder, as a person can act on it. */
export function writeFailure(error: unknown): string {
  if (hasCode(error, 'EACCES', 'EPERM', 'EROFS')) return '文件夹不可写入，请检查权限，或确认磁盘不是只读的。';
  if (hasCode(error, 'EBUSY')) return '文件正被其他程序占用，请关闭后重试。';
  if (hasCode(error, 'EEXIST', 'ENOTDIR', 'EISDIR')) return '所需文件夹的名称已被一个文件占用，请将该文件改名或移走。';
  if (hasCode(error, 'ENOSPC', 'EDQUOT')) return '磁盘空间不足，请释放空间。';
  return error instanceof Error ? error.message : String(error);
}
