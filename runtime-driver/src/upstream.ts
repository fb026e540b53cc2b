/** Single tasks for a model, outside any thread, on models that need not be configured. */
export { createMemoryModelSource } from './models/model-source.ts';
export type { TaskEvent, TaskMessage, TaskSession, TaskSessionOptions } from './task-session.ts';

/** For services beside the models: requests that honour the firm's proxy, and answers that come through a browser. */
export { awaitBrowser } from './models/browser-callback.ts';
export type { BrowserCallback } from './models/browser-callback.ts';
export { modelsIn } from './models/listed-model.ts';
export { isCertificateProblem, modelFetch, networkCodeOf } from './models/network.ts';
