/*
 * Draws a page of mixed languages under an English root and lists which elements `markLanguages`
 * gave a `lang`. The first marks are there at once; those after a redraw are polled for, because a
 * mutation observer reports later.
 */
import { expect, test } from 'vitest';
import { show } from '../testing/show.tsx';
import { markLanguages } from './mark-languages.ts';

test('what is in another language than the text around it says so, also when it changes', async () => {
  document.documentElement.lang = 'en';
  const draw = (name: string, note = 'Version 2') => (
    <main>
      <h1>Case files</h1>
      <button type="button">
        <span>{name}</span>
        <small>{note}</small>
      </button>
      <p>
        合同自双方签字之日起生效。<em>force majeure</em>
        <i>1</i>
      </p>
      <button type="button" aria-label="查看" />
      <p>The clause on “不可抗力” is missing from this contract.</p>
    </main>
  );
  const next = show(draw('租赁合同及附件.docx'));
  const stop = markLanguages(document.body);
  const marked = () =>
    [...document.querySelectorAll('main [lang]')].map(
      (element) => `${element.getAttribute('lang')}: ${element.ariaLabel ?? element.textContent}`,
    );
  // These stay the same throughout. The lone "1" has no words to judge, and the last paragraph has
  // eight Latin words against four characters: English like the page, so neither is marked.
  const rest = ['zh-CN: 合同自双方签字之日起生效。force majeure1', 'en: force majeure', 'zh-CN: 查看'];
  expect(marked()).toEqual(['zh-CN: 租赁合同及附件.docxVersion 2', 'en: Version 2', ...rest]);
  next(draw('Lease.docx'));
  await expect.poll(marked).toEqual(rest);
  // Four Latin words outweigh two characters, so the button counts as English and only the note is
  // marked.
  next(draw('Lease.docx of 1 September', '版本 2'));
  await expect.poll(marked).toEqual(['zh-CN: 版本 2', ...rest]);
  stop();
});
