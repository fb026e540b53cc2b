/** Some model servers leave a model's thoughts in its answer, between these marks, instead of sending them apart. */
const BEGIN = '<think>';
const END = '</think>';

export interface Split {
  thought: string;
  said: string;
}

/** Takes an answer piece by piece and parts what is thought from what is said. `rest` gives what was held back. */
export function createThoughtFilter(): { take(piece: string): Split; rest(): Split } {
  let place: 'start' | 'thoughts' | 'answer' = 'start';
  let held = '';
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
        if (text.length < BEGIN.length && BEGIN.startsWith(text)) return { thought: '', said: '' };
        place = text.startsWith(BEGIN) ? 'thoughts' : 'answer';
        if (place === 'answer') return rest();
        held = text.slice(BEGIN.length);
      }
      const split = splitAtEnd(held);
      if (split) {
        place = 'answer';
        held = '';
        return split;
      }
      // The mark itself may come in two pieces.
      const thought = held.slice(0, 1 - END.length);
      held = held.slice(thought.length);
      return { thought, said: '' };
    },
  };
}

/** Where the first mark belongs to the question, only the second one is in the answer. */
export function splitAtEnd(text: string): Split | undefined {
  const end = text.indexOf(END);
  return end < 0 ? undefined : { thought: text.slice(0, end), said: text.slice(end + END.length).trimStart() };
}
