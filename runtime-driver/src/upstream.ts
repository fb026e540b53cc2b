/** Single tasks for a model, outside any thread, on models that need not be configured. */
export { createMemoryModelSource } from './models/model-source.ts';
export type { TaskEvent, TaskMessage, TaskSession, TaskSessionOptions } from './task-session.ts';
