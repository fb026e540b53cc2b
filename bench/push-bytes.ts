import { measureStreamedPiece } from './streamed-piece.ts';

/** What one piece of an answer takes to the window that shows it. */
export const measure = async () => (await measureStreamedPiece()).bytes;
