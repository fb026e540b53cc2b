/** A line that begins or ends a piece of code, with what it says of its language. */
const fence = /^ {0,3}`{3,}([^`\n]*)\n?$/;
/** The beginning of a line that may become one. */
const begun = /^(?: {0,3}`{0,2}| {0,3}`{3}.{0,100})$/;

/**
 * Models like to put a text that they have written for somebody between the marks of code: its headings and sources
 * would be signs. Takes an answer piece by piece and leaves these marks out; real code keeps its own. `rest` gives what
 * was held back.
 */
export function createFenceFilter(): { take(piece: string): string; rest(): string } {
  /** The beginning of a line, for as long as it may become such a mark. */
  let held = '';
  let isLineBegun = false;
  let hasBegun = false;
  let isInText = false;
  let isInCode = false;

  const endLine = (): string => {
    const line = held;
    held = '';
    const info = fence.exec(line)?.[1]?.trim().toLowerCase();
    if (info === undefined) return line;
    if (isInCode) {
      isInCode = info !== '';
      return line;
    }
    if (isInText ? info === '' : info === 'markdown' || info === 'md') {
      isInText = !isInText;
      // What stood inside is a paragraph of its own.
      return hasBegun ? '\n' : '';
    }
    isInCode = true;
    return line;
  };
  const takePart = (part: string): string => {
    const isWhole = part.endsWith('\n');
    const isWithin = isLineBegun;
    isLineBegun = !isWhole && (isWithin || !begun.test(held + part));
    if (isWithin) return part;
    held += part;
    if (isWhole) return endLine();
    const text = isLineBegun ? held : '';
    if (isLineBegun) held = '';
    return text;
  };
  return {
    rest: endLine,
    take(piece) {
      let said = '';
      for (const part of piece.split(/(?<=\n)/)) {
        said += takePart(part);
        hasBegun ||= said !== '';
      }
      return said;
    },
  };
}
