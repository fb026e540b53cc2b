/** A text to be edited: its citations stand there by the numbers under which it is shown, not by the ids of passages. */
export function withNumbers(body: string): { text: string; restore: (edited: string) => string } {
  const ids: string[] = [];
  const text = body.replaceAll(/\[\[([\da-f-]+)\]\]/g, (_, id: string) => {
    if (!ids.includes(id)) ids.push(id);
    return `[[${ids.indexOf(id) + 1}]]`;
  });
  const restore = (edited: string) =>
    edited.replaceAll(/\[\[(\d+)\]\]/g, (mark, number) => {
      const id = ids[Number(number) - 1];
      return id === undefined ? mark : `[[${id}]]`;
    });
  return { text, restore };
}
