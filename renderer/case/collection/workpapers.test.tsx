/*
 * Runs `Workpapers` in a browser page, under a small parent that keeps the matter and can take the
 * list away. The tests play the lawyer through the page and the agent through
 * `bridges.cases.change`, then read from `bridges.asked` what was requested. They cover what
 * happens to typed words when the list goes away, when the record changes beneath them, when a
 * save fails and when a button is pressed twice.
 */
import axe from 'axe-core';
import { useEffect, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Matter } from '../../../common/case.ts';
import { showPane } from '../../testing/show.tsx';
import { Workpapers } from './workpapers.tsx';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
const onError = vi.fn();

/**
 * The button takes `Workpapers` out of the tree altogether, so what is there again after a second
 * press can't have come from the state of the component.
 */
function Held({ onSource }: { onSource: (id: string) => void }) {
  const [matter, setMatter] = useState<Matter>();
  const [isShown, setShown] = useState(true);
  useEffect(() => {
    window.legalApp?.project('harbour').then(setMatter, onError);
    // What `onChanged` returns becomes the cleanup of the effect.
    return window.legalApp?.onChanged(setMatter);
  }, []);
  return (
    <>
      <button type="button" onClick={() => setShown(!isShown)}>
        Other tab
      </button>
      {matter && isShown && <Workpapers matter={matter} onUpdate={setMatter} onSource={onSource} onError={onError} />}
    </>
  );
}

/**
 * Local storage and the one `onError` are shared by the tests, so both are emptied before anything
 * is drawn. The button appears only once the matter has arrived, so waiting for it means that the
 * list is ready.
 */
async function showWorkpapers(onSource = vi.fn()) {
  localStorage.clear();
  onError.mockClear();
  await page.viewport(1000, 900);
  const bridges = showPane(<Held onSource={onSource} />);
  await expect.element(button('Add issue')).toBeVisible();
  return bridges;
}

test('a half-written issue outlives other tabs and the changes of the agent; its sources keep their order', async () => {
  const onSource = vi.fn();
  const bridges = await showWorkpapers(onSource);
  await button('Add issue').click();
  await expect.element(field('Issue')).toHaveFocus();
  // Typed at the keyboard and not filled in: the words reach the field only because opening the
  // editor moved the focus there.
  await userEvent.keyboard('Who keeps the door in repair?');
  // By the names of today.
  bridges.cases.change('matter-harbour', ({ files = [] }) => ({
    files: files.map((file) => (file.name === 'Lease 2019.docx' ? { ...file, name: 'Lease (signed).docx' } : file)),
  }));
  await page.getByText('Lease (signed).docx · Version 2').click();
  await page.getByRole('checkbox', { name: /To keep the inside/ }).click();
  await page.getByRole('checkbox', { name: /To pay the rent/ }).click();
  await button('Other tab').click();
  // The matter changes while the editor isn't mounted.
  bridges.cases.change('matter-harbour', () => ({
    facts: [{ id: 'f', text: 'Rent was late.', kind: 'record', sources: [], history: [] }],
  }));
  await button('Other tab').click();
  await expect.element(field('Issue')).toHaveValue('Who keeps the door in repair?');
  await button('Save').click();
  // The first argument is the id of the matter, the second is the issue.
  const saved = bridges.asked.find(({ name }) => name === 'saveWorkpaper')?.args[1] as { sources: string[] };
  expect(saved).toMatchObject({ kind: 'question', status: 'open', notes: '' });
  expect(saved).not.toHaveProperty('id');
  // Just the part after the last hyphen is compared: an id that ends in `-3` gives '3'.
  expect(saved.sources.map((id) => id.split('-').at(-1))).toEqual(['3', '4']);
  await expect.element(field('Issue')).not.toBeInTheDocument();
  await button('Source 2').click();
  expect(onSource).toHaveBeenCalledExactlyOnceWith(saved.sources[1]);
  const { violations } = await axe.run();
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([]);
});

test('an untouched field follows the record, so that saving never undoes what the agent corrected', async () => {
  const bridges = await showWorkpapers();
  const fact = { id: 'f', text: 'Rent came in April.', kind: 'record', sources: [], history: [] } as const;
  const paper = {
    id: 'w',
    kind: 'clause',
    status: 'open',
    text: 'Thirty days?',
    notes: '',
    sources: [],
    history: [],
  } as const;
  // Each change replaces both lists whole, with new empty arrays in place of the readonly ones
  // that `as const` makes.
  const change = (factText: string, notes: string) =>
    bridges.cases.change('matter-harbour', () => ({
      facts: [{ ...fact, text: factText, sources: [], history: [] }],
      workpapers: [{ ...paper, notes, sources: [], history: [] }],
    }));
  change(fact.text, '');
  await page.getByText('Correct', { exact: true }).click();
  await button('Edit').click();
  // Touches the text alone, so the notes that change next must still come through from the record.
  await field('Issue').fill('Thirty days from when?');
  change('Rent came in June.', 'The bank has confirmed it.');
  await expect.element(field('Correct')).toHaveValue('Rent came in June.');
  await expect.element(field('Notes')).toHaveValue('The bank has confirmed it.');
  await expect.element(field('Issue')).toHaveValue('Thirty days from when?');
  await button('Save correction').click();
  // Nobody typed in this field, so the words sent must be those of June that the agent put there,
  // not those of April that it opened with.
  await expect
    .poll(() => bridges.asked.filter(({ name }) => name === 'updateFact'))
    .toEqual([{ name: 'updateFact', args: ['matter-harbour', 'f', 'Rent came in June.', 'record'] }]);

  // Throws before there is a promise, which the `try` around the call catches all the same.
  bridges.legal.saveWorkpaper = () => {
    throw new Error('备注过长');
  };
  await button('Save').click();
  await expect.poll(() => onError.mock.calls.length).toBe(1);
  // A failed save must not drop the typed words: they are forgotten only after a success or on
  // Cancel.
  await expect.element(field('Issue')).toHaveValue('Thirty days from when?');
  // The open editor has a select of the same name, so the first one is the filter above it. Any
  // chosen type leaves the facts out of the list.
  await page.getByRole('combobox', { name: 'Issue type' }).first().selectOptions('question');
  await expect.element(page.getByText('Rent came in June.').first()).not.toBeInTheDocument();
});

test('a double click on a correction doesn’t confirm the new words', async () => {
  const bridges = await showWorkpapers();
  bridges.cases.change('matter-harbour', () => ({
    facts: [{ id: 'f', text: 'Rent came in April.', kind: 'confirmed', sources: [], history: [] }],
  }));
  // Never settles, so the first correction is still under way when the second click comes.
  bridges.legal.updateFact = () => new Promise(() => undefined);
  await page.getByText('Correct', { exact: true }).click();
  await field('Correct').fill('Rent came in June.');
  await button('Save correction').dblClick();
  expect(bridges.asked.filter(({ name }) => name === 'updateFact')).toHaveLength(1);
});
