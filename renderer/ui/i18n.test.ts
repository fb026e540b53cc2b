/*
 * Checks the translator in both directions, since the program holds texts written in English and
 * in Chinese. The first two tests look at the tables themselves. The others call
 * `createTranslator` and cover its stages: looking up a whole text, reading a finished sentence by
 * its pattern, renaming the file manager and filling in values.
 */
import { expect, test } from 'vitest';
import { createTranslator } from './i18n.tsx';
import { caseViewsChinese } from './translations/case-views.ts';
import { chinese } from './translations/chinese.ts';
import { english } from './translations/english.ts';

/**
 * Sorted, because another language may put them in another order. Repeats are kept, so a
 * placeholder used twice must appear twice in the translation.
 */
const placeholders = (text: string) => (text.match(/\{\w+\}/g) ?? []).toSorted();

test('every text has the placeholders of its key', () => {
  // A blank translation counts as broken too.
  const broken = [...Object.entries(chinese), ...Object.entries(english)].filter(
    ([key, text]) => !text.trim() || placeholders(key).join() !== placeholders(text).join(),
  );
  expect(broken).toEqual([]);
});

test('a Chinese text of the case views comes back as one English text only', () => {
  const texts = Object.values(caseViewsChinese);
  // Finds texts that stand under more than one key. Turned round, such a text could lead to
  // several English ones, so the exceptions are listed by name and a new one fails here.
  const shared = texts.filter((text, index) => texts.indexOf(text) !== index);
  expect(new Set(shared)).toEqual(new Set(['工作底稿', '文书', '收件批次', '来源原文', '来源']));
});

// "constructor" would find something on a plain object, but the tables are Maps. Plain "zh" gets
// English, because the language must be exactly "zh-CN".
test.each([
  ['en', 'Show in folder', 'Show in folder'],
  ['en', '文书', 'Document'],
  ['en', '关闭提示', 'Dismiss'],
  ['en', '解析失败', 'Parsing failed'],
  ['zh-CN', 'Dismiss', '关闭'],
  ['zh-CN', 'Save changes', '保存更改'],
  ['zh-CN', '解析失败', '解析失败'],
  ['zh-CN', 'Not in any table', 'Not in any table'],
  ['zh-CN', 'constructor', 'constructor'],
  ['zh', 'Dismiss', 'Dismiss'],
])('in %s, "%s" reads "%s"', (language, message, shown) => {
  expect(createTranslator(language)(message)).toBe(shown);
});

// In Chinese the spaces around "Finder" go with it, since the names that replace it are Chinese
// words.
test.each([
  ['win32', 'Show in File Explorer', '在文件资源管理器中显示'],
  ['linux', 'Show in file manager', '在文件管理器中显示'],
  ['darwin', 'Show in Finder', '在 Finder 中显示'],
])('on %s the file manager has its own name', (platform, inEnglish, inChinese) => {
  expect(createTranslator('en', platform)('Show in Finder')).toBe(inEnglish);
  expect(createTranslator('zh-CN', platform)('Show in Finder')).toBe(inChinese);
  // This text is no key of the page's table, so its "Finder" may be somebody's own word and stays.
  // The cast to `string` lets a text through that the types would otherwise demand a translation
  // for.
  expect(createTranslator('en', platform)('Finder said no' as string)).toBe('Finder said no' as string);
});

// These are in no table as a whole and come without variables, so they reach the sentence reader.
// An unknown part stays as it is: "The tide is out." is kept while the sentence after it is
// translated. Quoted braces survive because nothing is filled in without variables.
test.each([
  [
    "firm doesn't accept the key. Check it in the settings under Providers.",
    'firm 不接受此密钥。请在“设置 > 服务商”中检查。',
  ],
  ["百度千帆 doesn't answer. Start it on this computer and try again.", '百度千帆没有应答。请在本机启动后重试。'],
  [
    'firm is overloaded or out of order at the moment (503). Trying again in 2 s.',
    'firm 当前繁忙或出现故障（503）。2 秒后重试。',
  ],
  [
    'firm refused the request (400). It says: "No (more) {tools}"',
    'firm 拒绝了请求（400）。对方提示：“No (more) {tools}”。',
  ],
  ['The tide is out. Trying again in 2 s.', 'The tide is out.2 秒后重试。'],
  ['Explored 3 files, 1 search', '查阅了 3 个文件，1 次检索'],
  ['Explored case files', '查阅 case files'],
  ['Ran bash: ls -l', '运行 bash：ls -l'],
  ['Read a saved result: 起诉状', '阅读已有成果：起诉状'],
  ['Read a saved result', '阅读已有成果'],
])('a sentence that came finished from the program: %s', (sentence, inChinese) => {
  expect(createTranslator('zh-CN')(sentence)).toBe(inChinese);
  expect(createTranslator('en')(sentence)).toBe(sentence);
});

// "租金：五千" has the form of a name with a message behind it, but no known message follows, so it
// comes back unchanged.
test.each([
  ['案名不能为空，且不能超过 160 字符', 'The name of the case is required, with at most 160 characters.'],
  [
    '以下文件超过单文件 50 MB 上限，未解析：a.pdf、b.pdf',
    'These files are larger than 50 MB and were not read: a.pdf, b.pdf',
  ],
  ['租金：五千', '租金：五千'],
  ['模型由管理后台统一配置。', 'Your administrator chooses the models.'],
  ['合同.docx：源文件不存在，请刷新文件列表', '合同.docx: The file is gone. Refresh the list.'],
  ['ENOSPC: no space left on device, write', 'The disk is full. Free some space and try again.'],
  [
    "EBUSY: resource busy or locked, rename '/a b' -> '/c'",
    'Another program is using /a b. Close it there and try again.',
  ],
])('what the case side and the system say is read in English: %s', (sentence, inEnglish) => {
  expect(createTranslator('en')(sentence)).toBe(inEnglish);
});

// The names contain the very signs that divide the sentences: "Exhibits 一、二.pdf" keeps its "、"
// while the one between the files becomes a comma, and in "甲方：乙方.docx：" just the last colon ends
// the name.
test.each([
  [
    '以下文件超过单文件 50 MB 上限，未解析：Exhibits 一、二.pdf、Statement.pdf',
    'These files are larger than 50 MB and were not read: Exhibits 一、二.pdf, Statement.pdf',
  ],
  [
    '等待律师放行阶段：任务。已保存成果保留，尚未完成后续任务。',
    'The stage "任务" waits for the lawyer\'s release. What is saved is kept.',
  ],
  [
    '案件 Miller v. Smith 的文书父版本缺失。',
    'The case Miller v. Smith: the earlier version of a document is missing.',
  ],
  ['甲方：乙方.docx：案件不存在', "甲方：乙方.docx: This case doesn't exist."],
])('what somebody named keeps its name: %s', (sentence, inEnglish) => {
  expect(createTranslator('en')(sentence)).toBe(inEnglish);
});

test('a name that could be taken apart in thousands of ways holds nobody up', () => {
  // 400 characters in which each "案件" could begin a sentence or belong to a name. Trying every
  // division would not end in time, so the test asks for a result and not for a particular reading
  // of the rest.
  const named = createTranslator('en')('案件 x '.repeat(80));
  expect(named).toContain('The case x');
});

test('values are put in as they are and never read again', () => {
  const t = createTranslator('en', 'linux');
  // The file manager is renamed before values go in, so "Finder" inside a value stays, even on
  // Linux. Values go in by a single pass, so the "{reason}" that came with the file isn't filled
  // again, and the one without a value remains.
  expect(t('Could not open {file}: {reason}', { file: '{reason} in Finder' })).toBe(
    'Could not open {reason} in Finder: {reason}',
  );
  expect(createTranslator('zh-CN')('{count} remaining', { count: 3 })).toBe('剩余 3 次');
  // The first two aren't placeholders, which need word characters alone. The third is one, but
  // `toString` is merely inherited by the empty object and so doesn't count as a value.
  expect(t('a {two words} {} {toString}' as string, {})).toBe('a {two words} {} {toString}');
});
