/*
 * Checks the one plain line that a message is reduced to, from finished Markdown as well as from
 * text that breaks off in bold, a link or a citation.
 */
import { expect, test } from 'vitest';
import { plainPreview } from './plain-preview.ts';

// Tables, lists and quotes come both with their line breaks and run together on one line, where
// the parser no longer sees them as such. Signs that belong to the words must survive: in "5 * 3 *
// 2" a blank follows each asterisk, so none opens emphasis.
test.each([
  ['**解除很可能不成立**，违约金可以请求调减。', '解除很可能不成立，违约金可以请求调减。'],
  ['付款**已经到期**。**现在可', '付款已经到期。现在可'],
  ['## 一、基本案情\n\n1. `合同` 已签\n- *甲方* 未付款', '一、基本案情 1. 合同 已签 甲方 未付款'],
  ['| 项 | 金额 |\n| --- | ---: |\n| 租金 | 51万 |', '项 金额 租金 51万'],
  ['结论 | 项目 | 金额 | |-|--:| | 货款 | 5 - 3 |', '结论 项目 金额 货款 5 - 3'],
  ['已付清 [[0f3e1a52-7b1c-4f0e-9d2a-5b6c7d8e9f01-3]]，见[合同](文书/合同.md)。', '已付清，见合同。'],
  ['£1,200*12*0.5 = £7,200，签名：____日期：____', '£1,200*12*0.5 = £7,200，签名：____日期：____'],
  ['已付清 [[0f3e1a52-7b1c-4f0e-9d2a-5b6c7d8e9f01-4', '已付清'],
  ['5 * 3 * 2 = 30, rent_2024_final.xlsx', '5 * 3 * 2 = 30, rent_2024_final.xlsx'],
  ['请核对。\n\n<corvelane_case_context>\n{"files":[]}\n</corvelane_case_context>', '请核对。'],
  ['已写好： - [时间线.docx](corvelane-file:a:b) - [证据清…', '已写好： 时间线.docx 证据清…'],
  ['已写好：[时间线.docx](corvelane-file:a…', '已写好：时间线.docx'],
  ['已改：\n- [起诉状](corvelane-file:a:b)。\n- [证', '已改： 起诉状。 证'],
  ['可以这样回复： > 贵所来函收悉。 > > 我方不同意。', '可以这样回复： 贵所来函收悉。 我方不同意。'],
  ['Interest > 4% is void, 5 > 3', 'Interest > 4% is void, 5 > 3'],
  ['---\n> Quoted\n```ts\ncode\n```', 'Quoted code'],
])('%j reads %j', (message, plain) => {
  expect(plainPreview(message)).toBe(plain);
});
