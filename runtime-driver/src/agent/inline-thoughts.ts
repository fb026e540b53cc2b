/**
 * Some model servers leave a model's thoughts in its answer, between marks, instead of sending them apart. Most models
 * have the first ones.
 */
const MARKS = [
  ['<think>', '</think>'],
  ['<thinking>', '</thinking>'],
  ['[THINK]', '[/THINK]'],
  ['<seed:think>', '</seed:think>'],
] as const;
const [[, USUAL_END]] = MARKS;

export interface Split {
  thought: string;
  said: string;
}

/** Takes an answer piece by piece and parts what is thought from what is said. `rest` gives what was held back. */
export function createThoughtFilter(): { take(piece: string): Split; rest(): Split } {
  let place: 'start' | 'thoughts' | 'answer' = 'start';
  let held = '';
  let end: string = USUAL_END;
  const rest = (): Split => {
    const text = held;
    held = '';
    return place === 'thoughts' ? { thought: text, said: '' } : { thought: '', said: text };
  };
  return {
    rest,
    take(piece) {
      if (place === 'answer') return { thought: '', said: piece };
      held += piece;
      if (place === 'start') {
        const text = held.trimStart();
        const marks = MARKS.find(([begin]) => text.startsWith(begin));
        if (!marks && MARKS.some(([begin]) => begin.startsWith(text))) return { thought: '', said: '' };
        place = marks ? 'thoughts' : 'answer';
        if (!marks) return rest();
        end = marks[1];
        held = text.slice(marks[0].length);
      }
      const split = splitAtEnd(held, end);
      if (split) {
        place = 'answer';
        held = '';
        return split;
      }
      // The mark itself may come in two pieces.
      const thought = held.slice(0, 1 - end.length);
      held = held.slice(thought.length);
      return { thought, said: '' };
    },
  };
}

/** Where the first mark belongs to the question, only the second one is in the answer. */
export function splitAtEnd(text: string, mark: string = USUAL_END): Split | undefined {
  const end = text.indexOf(mark);
  return end < 0 ? undefined : { thought: text.slice(0, end), said: text.slice(end + mark.length).trimStart() };
}
