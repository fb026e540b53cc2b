#!/usr/bin/env node
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { createServer } from 'vite';

const usage = `Runs one prompt and prints what happens, one event a line.

  node runtime-driver/prompt.mjs [options] "What is the rent?"

  --folder DIR     the folder to work in (here)
  --url URL        a model server, for example http://localhost:11434/v1; without it the configured default model
  --model ID       the model to ask
  --api FORM       "openai-completions" (as it is), "openai-responses" or "anthropic-messages"
  --key-env NAME   the environment variable that holds the server's key
  --json           events as they are
`;

/**
 * Parsing is strict by default, so an unknown option throws here, before anything has been
 * started.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    folder: { type: 'string', default: '.' },
    url: { type: 'string' },
    model: { type: 'string' },
    api: { type: 'string', default: 'openai-completions' },
    'key-env': { type: 'string' },
    json: { type: 'boolean', default: false },
    help: { type: 'boolean', default: false },
  },
});
/**
 * Words without quotes become one prompt: What is "the rent?" arrives as two positionals and is
 * joined with a space.
 */
const text = positionals.join(' ').trim();
// A server address needs a model ID, as no configured default stands in for it. Help that was
// asked for exits with 0, a wrong call with 2.
if (values.help || !text || (values.url && !values.model)) {
  console.log(usage);
  process.exit(values.help ? 0 : 2);
}

// Runs the sources as they are; some of them are loaded only when they are needed.
const sources = await createServer({
  configFile: false,
  root: import.meta.dirname,
  logLevel: 'error',
  appType: 'custom',
  optimizeDeps: { noDiscovery: true },
  server: { middlewareMode: true, hmr: false, ws: false, watch: null },
});
/**
 * Paths start from this script's folder, so the command works from any directory.
 */
const load = (file) => sources.ssrLoadModule(join(import.meta.dirname, 'src', file));
const { CorvelaneSdkDriver, JsonCatalogStore, CLI_SURFACE } = await load('index.ts');
const { ConfigStore, CredentialStore, resolveCorvelaneHome } = await load('config.ts');

// With a server of its own the run needs nothing of the user's settings and leaves nothing behind.
const own = values.url ? mkdtempSync(join(tmpdir(), 'corvelane-prompt-')) : undefined;
/**
 * Only the temporary folder is removed at the end; `own` stays undefined when the user's home is
 * used.
 */
const home = own ?? resolveCorvelaneHome();
const model = values.url ? { provider: 'prompt', modelId: values.model } : undefined;
const driver = new CorvelaneSdkDriver({
  catalogStorage: new JsonCatalogStore(join(home, 'prompt-catalog.json')),
  configStore: new ConfigStore(home),
  credentialStore: new CredentialStore(home),
  builtinSkills: [],
  builtinSkillSettingsPath: join(home, 'prompt-skills.json'),
  managedModels: false,
  surface: CLI_SURFACE,
  hasWindow: false,
  // Without --url this leaves the choice of model alone. Otherwise the provider is registered
  // first, because the model is then selected under that provider's name.
  async beforePrompt(session) {
    if (!model) return;
    // The command line carries the variable's name, so the key itself doesn't appear among the
    // arguments.
    const apiKey = values['key-env'] ? process.env[values['key-env']] : '';
    session.registerProvider(model.provider, {
      baseUrl: values.url,
      apiKey,
      api: values.api,
      models: [{ id: model.modelId, input: ['text', 'image'] }],
    });
    if (!(await session.setModel(model))) throw new Error('The model could not be set up.');
  },
});

/**
 * Pieces of the answer are written without line breaks and join into running text; every other
 * event begins with a line break to stand apart from it.
 */
function show(event) {
  if (values.json) return console.log(JSON.stringify(event));
  const { type } = event;
  if (type === 'assistantDelta') return process.stdout.write(event.text);
  // A toolStarted event for "read" with input {"path":"a"} prints [toolStarted read] {"path":"a"}.
  // Types without an entry or value here show the snapshot's status, or nothing.
  const told = {
    toolStarted: event.input,
    toolUpdated: event.text,
    toolFinished: event.output?.content ?? event.output,
    runFailed: event.error?.message,
    hostUiRequest: event.request,
  };
  console.log(
    `\n[${type}${event.toolName ? ` ${event.toolName}` : ''}] ${told[type] === undefined ? (event.snapshot?.status ?? '') : JSON.stringify(told[type])}`,
  );
}

// Handles the first interrupt only; a second one meets Node's default and ends the process at
// once.
process.once('SIGINT', () => driver.close());
try {
  const { workspace } = await driver.syncWorkspace(resolve(values.folder));
  const { ref } = await driver.createSession(workspace, { title: text.slice(0, 60) });
  await driver.openSession(ref);
  // Subscribed before the message is sent, so that the first events aren't missed.
  driver.subscribe(ref, show);
  await driver.sendUserMessage(ref, { text });
} catch (error) {
  console.error(`\n${error.message}`);
  // Sets the code without exiting, so the cleanup below still runs.
  process.exitCode = 1;
} finally {
  // The driver closes before the server its modules come from, and the folder holding its files
  // goes last.
  await driver.close();
  await sources.close();
  if (own) rmSync(own, { recursive: true, force: true });
}
