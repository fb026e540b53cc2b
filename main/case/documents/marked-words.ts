/** Marks words that are struck out: "within [-30-] 60 days". */
export const struck = (text: string): string => text.replace(/\S(?:[^]*\S)?/, '[-$&-]');

/** Several parts that follow each other are marked as one. */
export const joinStruck = (text: string): string => text.replace(/-\]( *)\[-/g, '$1');
