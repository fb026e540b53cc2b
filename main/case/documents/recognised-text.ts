/** What models are asked to answer for a page of which nothing can be read. */
export const nothingReadable = '【整页无法辨认】';

/** For a single place; beside other text it tells the lawyer where to look. */
export const placeUnreadable = '【无法辨认】';

const marks = /【[^】]*(无法|不能|难以)(辨认|识别)[^】]*】|\[[^\]]*(illegible|unreadable)[^\]]*\]/gi;

/** A refusal is a sentence or two; a letter that begins like one goes on. */
const longestRefusal = 400;

/** What models say of themselves or of the picture instead of copying it. */
const refusals = [
  /^(i['’]?m|i am|we['’]?re)?\s*(very |really |so )?(sorry|afraid|unable|not able)\b.{0,80}(help|assist|comply|fulfil|(read|see|view|process|transcribe|identify|recogni[sz]e|extract|provide)\b.{0,60}\b(image|picture|photo|page|scan|document|text|request|content|that|this)\b)/is,
  /^(unfortunately,? )?i (can['’]?t|cannot|can not|am unable to|won['’]?t) (help|assist|comply|fulfil|(read|see|view|process|transcribe|identify|recogni[sz]e|extract|provide)\b.{0,60}\b(image|picture|photo|page|scan|document|text|request|content)\b)/is,
  /^(the|this) (image|picture|photo|page|scan)\b.{0,40}(\bblank\b|\bempty\b|\bno\b.{0,20}\btext\b|unreadable|illegible)/is,
  /^(很|非常|十分)?(抱歉|对不起|不好意思)[，,。！!\s]*(但是?)?我?(目前|暂时)?(无法|不能|没法|没有办法)[^。\n]{0,30}(帮助|协助|帮你|帮您|请求|要求|图片|图像|照片|扫描|页面|文字|识别|辨认)/,
  /^我?(无法|不能)(查看|看到|看清|识别|辨认|读取|处理)[^。\n]{0,20}(图片|图像|照片|扫描|页面|文字)/,
  /^(这|该|此|本)?(一?张|一?页)?(图片|图像|照片|页面)(中|上|里|内)?(为|是)?(空白|没有|未发现|不包含|无)[^。\n]{0,12}(文字|文本|内容)?[。.]?$/,
];

/** Nothing of the page stands in such an answer, though it has words. */
export function isNothingReadable(answer: string): boolean {
  const text = answer.trim();
  if (!/[\p{L}\p{N}]/u.test(text.replaceAll(marks, ''))) return true;
  return text.length <= longestRefusal && refusals.some((refusal) => refusal.test(text));
}
