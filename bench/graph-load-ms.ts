import { graphTimes } from './graph-case.ts';

/** The first look at a case with 10,000 nodes after a start of the program. */
export const measure = async (): Promise<number> => (await graphTimes()).load;
