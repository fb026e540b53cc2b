/*
 * Checks writtenSign one character at a time, and on whole strings where a pair or a ligature
 * matters.
 */
import { expect, test } from 'vitest';
import { writtenSign } from './pdf-text.ts';

/**
 * A character that comes back empty shows as a blank here.
 */
const written = (text: string) => Array.from(text, (sign) => writtenSign(sign) || ' ').join('');

test('Radicals become the characters that were written, and nothing else changes', () => {
  expect(written('⻅⻓⻢⻔⻚⺠⻋⻰⻬⻳ ⽅⽇⼾㬵')).toBe('见长马门页民车龙齐龟 方日户胶');
  expect(written('，（）：①㎡')).toBe('，（）：①㎡');
  expect(written('the tenant\x92s \x93rent\x94: £500\x96600')).toBe('the tenant’s “rent”: £500–600');
  expect(written('︵一︶付款︔︽合同︾︒')).toBe('（一）付款；《合同》。');
  expect(['⼩小', '小小', 'ﬁ', '\x03', '\u00a0'].map(writtenSign)).toEqual(['小', '小', 'fi', '\ufffd', '']);
});
