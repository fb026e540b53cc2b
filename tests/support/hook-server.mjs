// Loaded into the program before its own code: lets the test that started it call the operations that the program offers
// to tests.
import './no-model-servers.mjs';
import './slow-window.mjs';

// Children of the program must not load it too.
process.execArgv = process.execArgv.filter((argument) => !argument.includes('hook-server'));

async function call(/** @type {string} */ hook, /** @type {unknown[]} */ args) {
  const operation = globalThis.__CORVELANE_TEST_HOOKS?.[hook];
  if (!operation) throw new Error(`The program offers no operation "${hook}" to tests.`);
  return operation(...args);
}

process.on('message', (message) => {
  const { hook, id, args } = message ?? {};
  if (typeof hook !== 'string') return;
  call(hook, args).then(
    (result) => process.send({ id, result }),
    (error) => process.send({ id, error: error instanceof Error ? error.message : String(error) }),
  );
});
process.channel?.unref();
