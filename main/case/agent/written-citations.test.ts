/*
 * Pins down which spellings of a passage id become a sign, which citations become "?" and what
 * stays untouched, then what is dropped from the end of an unfinished answer.
 */
import { expect, test } from 'vitest';
import { replaceCitations, withoutCutCitation } from './written-citations.ts';

const document = '6ff932f2-0d59-4080-8a41-18af7305c5ce';
const [one, two] = [`${document}-7`, `${document}-12`];

// An undefined second entry lets the default take over, so the text must come back unchanged.
test.each([
  [`付款[[${one}]]，[[${two}]]。`, '付款①，②。'],
  [`[[${one}, ${two}]]`, '①②'],
  [`[[${one}], [${two}]]`, '①, ②'],
  [`[[来源标识：${one}|合同]]`, '①'],
  [`[[${one}]](corvelane-file:a:b)，[[${two}]](两万元)`, '①，②(两万元)'],
  [`［［${one}］］【${two}】`, '①②'],
  [`\\[\\[${one.toUpperCase()}\\]\\]（${two}）`, '①（②）'],
  [`\`[[${one}]]\``, '①'],
  [`[合同](${one})，[7](#corvelane-source-${two})`, '合同①，②'],
  [`[[${document}]]、[[3]]、[[6ff932f2-gg]]、[[20250315-4080-ghj]]`, '?、?、?、?'],
  // Cut off, "-1" may have been the beginning of "-12".
  [`付款[[${one}]][[${document}-1`, '付款①'],
  [`付款[[${document.slice(0, 11)}`, '付款'],
  [`付款[[${two}，到期`, '付款，到期'],
  // Nothing here is a citation.
  [`[[注]]、[1]、\`x[[1]]\`、[文](corvelane-file:${document}:${document})、originals/${one}.pdf`, undefined],
  [`\`\`\`\n[[${one}]] x[[1]]\n\`\`\``, undefined],
])('%s', (text, shown = text) => {
  // Keys are in lower case because replaceCitations lowers every id before it asks.
  const signs = new Map([
    [one, '①'],
    [two, '②'],
  ]);
  expect(replaceCitations(text, (id) => signs.get(id) ?? '?')).toBe(shown);
});

test.each([`付款[[${one}`, `付款（${one}`, `付款 ${document}-`])(
  'An answer that was cut off at %j cites nothing there',
  (text) => {
    expect(withoutCutCitation(text)).toBe('付款');
  },
);

// A whole id needs a hyphen after its last twelve digits, and a short one ends in letters from g
// to z; neither number fits.
test.each(['Envelope ID: 9C3B2E1F-5A2B-4C0D-8E11-AB12CD34EF56', 'Order 20250815-12'])(
  'An answer that was cut off behind the number of a paper keeps it: %s',
  (text) => expect(withoutCutCitation(text)).toBe(text),
);
