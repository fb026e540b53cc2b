import { measureStreamedPiece } from './streamed-piece.ts';

/** How long one piece of an answer keeps the main process from anything else, on its way to the window. */
export const measure = async () => (await measureStreamedPiece()).ms;
