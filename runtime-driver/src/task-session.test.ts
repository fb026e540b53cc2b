/*
 * Runs tasks end to end: a real driver and agent talk to a local model server whose answers each
 * test scripts beforehand. The tests then compare three views of the same work: the requests the
 * server got, the events the session emitted and the messages read back from its transcript.
 * Drivers and servers collect in one shared list that is emptied after each test.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import type { TaskEvent, TaskSessionOptions } from './task-session.ts';
import { createTestDriver, partsFor } from './testing/test-driver.ts';

const ends: (() => Promise<void>)[] = [];
// `splice(0)` empties the list while handing over its content, so no later test ends the same
// driver twice. The order of pushing counts: a driver is closed before the server it talks to.
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

async function startTask(options: Partial<TaskSessionOptions> = {}, trusted = true) {
  const server = await startModelServer();
  const { driver, workspace, folder, end } = await createTestDriver(partsFor(server, 'chat', { trusted }));
  ends.push(end, server.close);
  const sessionsFolder = join(folder, 'sessions');
  const { session } = await driver.createTaskSession({
    workspace,
    sessionsFolder,
    systemPrompt: 'Be exact.',
    tools: [],
    ...options,
  });
  const events: TaskEvent[] = [];
  // Updates are left out because their number depends on how the answer is cut into pieces; what
  // remains can be compared as an exact list.
  session.subscribe((event) => event.type !== 'message_update' && events.push(event));
  return { server, session, events, sessionsFolder };
}

test('a task has its own prompt, tools and record, and tells how it ended', async () => {
  const { server, session, events, sessionsFolder } = await startTask({
    tools: ['read', 'save'],
    customTools: [
      {
        name: 'save',
        label: 'Save',
        description: 'Saves.',
        parameters: { type: 'object' },
        // The tool itself returns normally. The `tool_result` handler below sees `failed` in the
        // details and turns the result into an error, which the events must then show.
        execute: async () => ({ content: [{ type: 'text', text: 'Half of it.' }], details: { failed: true } }),
      },
    ],
    extensionFactories: [
      (api) =>
        api.on('tool_result', ({ details }) =>
          (details as { failed?: boolean }).failed ? { isError: true } : undefined,
        ),
    ],
  });
  expect(existsSync(session.sessionFile)).toBe(true);
  // One entry for each request: the first prompt uses two, the tool call and the answer after its
  // result, and 'Again' gets the 503.
  server.script({ pieces: ['Saving.', { tool: 'save' }] }, 'Saved.', { status: 503, error: 'Overloaded' });
  await session.prompt('/skill:x as it is', { images: [{ data: 'iVBORw==', mimeType: 'image/png' }] });
  expect(server.requests[0]).toMatchObject({
    system: 'Be exact.',
    tools: ['read', 'save'],
    messages: [{ text: '/skill:x as it is', images: 1 }],
  });
  expect(events).toMatchObject([
    { type: 'message_end', message: { role: 'assistant', content: [{ text: 'Saving.' }, { type: 'toolCall' }] } },
    { type: 'tool_execution_start', toolName: 'save' },
    { type: 'tool_execution_end', toolName: 'save', isError: true, result: { details: { failed: true } } },
    { type: 'message_end', message: { content: [{ type: 'text', text: 'Saved.' }] } },
  ]);
  expect(session.lastAssistantText).toBe('Saved.');
  // A provider's failure ends the work at once; nothing is repeated.
  await session.prompt('Again');
  expect(session.messages.at(-1)).toEqual({
    role: 'assistant',
    stopReason: 'error',
    errorMessage: expect.stringContaining('overloaded'),
  });
  // Two requests for the first prompt and one for the second; a retry would make it four.
  expect(server.requests).toHaveLength(3);
  expect(readFileSync(session.sessionFile, 'utf8')).toContain('Saved.');
  expect(session.sessionFile.startsWith(sessionsFolder)).toBe(true);
  await session.dispose();
});

test('a stopped task says so, also when the model was never asked', async () => {
  let begun: () => void = () => {};
  const { session } = await startTask({
    extensionFactories: [
      (api) =>
        api.on('before_agent_start', () => {
          begun();
          // This promise never settles, so the run hangs before any request to the model and only
          // the abort can end it.
          return new Promise(() => {});
        }),
    ],
  });
  // The executor runs at once, so `begun` is the real resolver before `prompt` can reach the
  // handler.
  const waiting = new Promise<void>((resolve) => (begun = resolve));
  const done = session.prompt('Go');
  await waiting;
  await session.abort();
  await done;
  expect(session.messages.at(-1)).toEqual({ role: 'assistant', stopReason: 'aborted' });
  await session.dispose();
});

test('a task asks whether its folder is trusted before git works there', async () => {
  const { server, session } = await startTask({ tools: ['bash'] }, false);
  server.script({ pieces: [{ tool: 'bash', arguments: { command: 'git status 2>&1; echo "$PYTHONSAFEPATH"' } }] });
  await session.prompt('What has changed?');
  // The second request carries the tool's output back to the model. Its last line, 1, is the value
  // the command echoed.
  expect(server.requests[1]?.messages.at(-1)?.text).toMatch(/Git is off until .*\n1$/);
});
