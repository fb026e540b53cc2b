import { citation, cite, citedIds } from '../../common/links.ts';

/** A text to be edited: its citations stand there by the numbers under which it is shown, not by the ids of passages. */
export function withNumbers(body: string): { text: string; restore: (edited: string) => string } {
  const ids = citedIds(body);
  return {
    text: body.replaceAll(citation, (mark, id: string) =>
      ids.includes(id) ? cite(String(ids.indexOf(id) + 1)) : mark,
    ),
    restore: (edited) =>
      edited.replaceAll(citation, (mark, number: string) => {
        const id = ids[Number(number) - 1];
        return id === undefined ? mark : cite(id);
      }),
  };
}
