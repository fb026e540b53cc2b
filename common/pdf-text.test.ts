import { expect, test } from 'vitest';
import { repairRadicals } from './pdf-text.ts';

test('Radicals become the characters that were written, and nothing else changes', () => {
  expect(repairRadicals('⻅⻓⻢⻔⻚⺠⻋⻰⻬⻳ ⽅⽇⼾㬵')).toBe('见长马门页民车龙齐龟 方日户胶');
  expect(repairRadicals('，（）：①㎡')).toBe('，（）：①㎡');
  expect(repairRadicals('the tenant\x92s \x93rent\x94: £500\x96600')).toBe('the tenant’s “rent”: £500–600');
  expect(repairRadicals('︵一︶付款︔︽合同︾︒')).toBe('（一）付款；《合同》。');
});
