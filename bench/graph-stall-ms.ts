import { graphTimes } from './graph-case.ts';

/** The longest time that the main process answered nobody while a case of 10,000 nodes was saved, searched and read. */
export const measure = async (): Promise<number> => (await graphTimes()).stall;
