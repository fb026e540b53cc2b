/*
 * Checks what readMarkdown makes of text in which Markdown's signs often mean themselves. The
 * first table compares the parsed tree in a compact notation, so that a sign wrongly taken for
 * markup shows up as a letter with brackets. The second reads the tree back as text, because that
 * notation leaves out the numbers of items.
 */
import type { Nodes } from 'mdast';
import { expect, test } from 'vitest';
import { readMarkdown } from './read-markdown.ts';
import { textOf } from './text-of.ts';

/** A short form of the tree, in which only signs that mean something are left. */
function shortForm(node: Nodes): string {
  // A break has neither children nor a value and would otherwise show up as "break()".
  if (node.type === 'break') return '⏎';
  const inside = 'children' in node ? node.children.map(shortForm).join(node.type === 'root' ? ' ¶ ' : '') : '';
  const signs: Partial<Record<Nodes['type'], string>> = { strong: 'b', emphasis: 'i', delete: 's', link: 'a' };
  // A type without a letter appears under its own name, as in "blockquote(…)", so an unexpected
  // node can't pass unnoticed. Root and paragraph add nothing.
  const sign = signs[node.type] ?? (['root', 'paragraph'].includes(node.type) ? undefined : node.type);
  if (node.type === 'text') return node.value;
  return sign ? `${sign}(${'value' in node ? node.value : inside})` : inside;
}

// Figures decide many of these: the four asterisks in "138****5678" are a longer run than emphasis
// allows, and "1.05**3" has a digit on both sides.
test.each([
  ['£1,200*12*0.5 = £7,200', '£1,200*12*0.5 = £7,200'],
  ['716000*0.0005*30，(1+5%)*2*(3+4)，单价*数量*税率', '716000*0.0005*30，(1+5%)*2*(3+4)，单价*数量*税率'],
  ['3*4 米，高 2*2 米；1.05**3 + 1.05**2', '3*4 米，高 2*2 米；1.05**3 + 1.05**2'],
  ['(1+5%)**2 和 (1+5%)**3', '(1+5%)**2 和 (1+5%)**3'],
  ['138****5678，3201**********1234，苏A**23、苏B**45', '138****5678，3201**********1234，苏A**23、苏B**45'],
  [
    '签名：____日期：____\n\n_____\n\n签名：__日期：__，第__页，共 __ 页',
    '签名：____日期：____ ¶ _____ ¶ 签名：__日期：__，第__页，共 __ 页',
  ],
  ['（_）是，（_）否；a_b_c', '（_）是，（_）否；a_b_c'],
  ['**甲方：**张三**《民法典》**第3条，**716,000**元', 'b(甲方：)张三b(《民法典》)第3条，b(716,000)元'],
  ['**甲方： **张三 **乙方：** 李四', 'b(甲方： )张三 b(乙方：) 李四'],
  ['**（1）**2024年**5月**，***全部***', 'b(（1）)2024年b(5月)，i(b(全部))'],
  [
    '*Roe v Doe* (2020), _Smith v Jones_. __Note__ *Re A*[2]',
    'i(Roe v Doe) (2020), i(Smith v Jones). b(Note) i(Re A)[2]',
  ],
  ['租金100~200元，押金300~400元，~~无~~', '租金100~200元，押金300~400元，s(无)'],
  ['2025. 4. 18 到货\n\n> 2024) 5', '2025. 4. 18 到货 ¶ blockquote(2024) 5)'],
  ['本金 100\n+ 利息 5\n= 105', '本金 100⏎+ 利息 5⏎= 105'],
  ['- a\n  + b 1', 'list(listItem(alist(listItem(b 1))))'],
  ['`2025. 4`\n\n```\n2025. 4\n___\n```', 'inlineCode(2025. 4) ¶ code(2025. 4\n___)'],
  ['已付款[1](2025年)，[2](2025/3/1)，[附件](a.docx)', '已付款[1](2025年)，[2](2025/3/1)，a(附件)'],
  ['见[1]。\n\n[1]: 租赁合同第三条', '见[1]。 ¶ [1]: 租赁合同第三条'],
  ['一月<br>二月 <b>**甲**</b>', '一月⏎二月 <b>b(甲)</b>'],
  [
    '见https://a.b/c，以及(www.d.e/f(1)). ann@firm.com, @甲',
    '见a(https://a.b/c)，以及(a(www.d.e/f(1))). a(ann@firm.com), @甲',
  ],
  ['https:// www. a@b', 'https:// www. a@b'],
])('%j', (text, expected) => {
  expect(shortForm(readMarkdown(text))).toBe(expected);
});

// A number above 1 is kept if it isn't below the next one due: after 4 comes 5, so 7 stays, and
// then 8. Repeated "1." is counted on to 1, 2, 3. A nested list counts for itself.
test.each([
  ['4. 付款\n7. 违约金\n8. 仲裁', '4. 付款\n7. 违约金\n8. 仲裁'],
  ['> 2) a\n>\n> 12) b', '2. a\n12. b'],
  ['1. a\n1. b\n1. c', '1. a\n2. b\n3. c'],
  ['3. a\n   1. b\n   5. c\n9. d', '3. a\n1. b\n5. c\n9. d'],
])('Items keep the numbers that they were given: %j', (text, expected) => {
  expect(textOf(readMarkdown(text))).toBe(expected);
});
