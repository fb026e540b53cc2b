import { graphTimes } from './graph-case.ts';

/** The first page of a text search among 10,000 nodes, right after a change. */
export const measure = async (): Promise<number> => (await graphTimes()).query;
