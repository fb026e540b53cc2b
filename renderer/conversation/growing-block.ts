import { createContext } from 'react';

/** True inside the last block of a message that is still being written. */
export const GrowingBlock = createContext(false);
