import { compareStarts } from './compare-starts.ts';

/** From `npm start` to the first painted page, against an empty application window of the same browser. */
export const measure = () => compareStarts('start-ratio');
