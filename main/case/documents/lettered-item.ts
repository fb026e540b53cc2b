/** Markdown knows no items "(a)" and "(ii)", which English papers are full of. Their lines stand below each other. */
export const letteredItem = /^\([a-z]{1,4}\) (?=\S)/;
