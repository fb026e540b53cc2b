/*
 * Follows one conversation through five questions while the papers in its system prompt are
 * reordered, replaced and finally summed up. `ask` returns the system prompt and all message texts
 * of the latest request that offers tools, so each answer can be compared with the one before.
 */
import { expect, test } from 'vitest';
import { extension, startDriver } from '../testing/start-driver.ts';

test('the beginning of a conversation stays as it was; what has changed stands before the question', async () => {
  // Long on purpose: a notice longer than the whole prompt makes the conversation start anew from
  // the current prompt, and the introduction alone would outgrow the short line of data.
  const rules = 'Work with care.\n'.repeat(100);
  let papers = [{ name: 'lease.pdf' }, { name: 'letter.pdf' }];
  const { driver, server, startThread } = await startDriver({
    resources: {
      extensions: [
        extension((api) => {
          api.on('before_agent_start', () => ({
            systemPrompt: `${rules}${JSON.stringify({ graph: { commit: papers.length }, papers })}`,
          }));
        }),
      ],
    },
  });
  const { ref } = await startThread();
  const ask = async (text: string) => {
    await driver.sendUserMessage(ref, { text });
    const { system, messages } = server.requests.findLast(({ tools }) => tools.length > 0)!;
    return [system, ...messages.map((message) => message.text)];
  };
  const first = await ask('What is the rent?');
  // The prompt's text differs now, but its records are the same ones in another order, so no
  // notice is due.
  papers = papers.toReversed();
  const second = await ask('And the deposit?');
  expect(second).toEqual([...first, 'Done.', 'And the deposit?']);
  papers = [{ name: 'letter.pdf' }, { name: 'invoice.pdf' }, { name: 'receipt.pdf' }];
  const third = await ask('And now?');
  expect(third.slice(0, -1)).toEqual([...second, 'Done.']);
  expect(third.at(-1)!.split('\n').slice(1)).toEqual([
    '- graph.commit: 2',
    '- papers: {"name":"lease.pdf"}',
    '+ graph.commit: 3',
    '+ papers: {"name":"invoice.pdf"}',
    '+ papers: {"name":"receipt.pdf"}',
    '',
    'And now?',
  ]);
  const long = 'The roof leaks. '.repeat(15_000).trim();
  expect(await ask(long)).toEqual([...third, 'Done.', long]);
  // With minutes in the place of the beginning, the conversation goes on from the prompt of today.
  await driver.compactSession(ref);
  // The context now begins with a compaction entry, whose id differs from the remembered
  // beginning, so the earlier notices are forgotten.
  const [system, minutes, ...rest] = await ask('And then?');
  expect(system).toBe(`${rules}${JSON.stringify({ graph: { commit: 3 }, papers })}`);
  expect(minutes).toContain('A short title');
  expect(rest.join()).not.toContain('graph.commit');
});
