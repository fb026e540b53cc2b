import { compareStarts, untilContent } from './compare-starts.ts';

/** From `npm start` until one can read and type, against an empty application window. */
export const measure = () => compareStarts('composer-ratio', untilContent);
