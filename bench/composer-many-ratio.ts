import { compareStarts, untilContent } from './compare-starts.ts';

/** The same as `composer-ratio` with 200 projects and 2,000 threads. */
export const measure = () => compareStarts('composer-many-ratio', untilContent, 200);
