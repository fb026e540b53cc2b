import type { ModelAnswer, ModelServerRequest } from './model-server.ts';

interface Passage {
  id: string;
  name: string;
  text: string;
}

/**
 * A model that looks for each of these words in the case and then answers with citations, as an agent does. In its answer
 * `[02: 签收日期]` stands for the passage of the second paper in which these words are, `[02: 签收日期 #2]` for the
 * second of several.
 */
export function answerWithCitations(searches: readonly string[], answer: string, title: string) {
  return ({ messages, tools }: ModelServerRequest): ModelAnswer => {
    if (tools.length === 0) return title;
    const results = messages.filter(({ role }) => role === 'tool');
    if (results.length === 0)
      return { pieces: searches.map((query) => ({ tool: 'case_search', arguments: { query } })) };
    const found = results.flatMap(({ text }) => (JSON.parse(text) as { matches: Passage[] }).matches);
    const unique = [...new Map(found.map((passage) => [passage.id, passage])).values()];
    return answer.replaceAll(/\[(\d\d): ([^\]#]+?)(?: #(\d))?\]/g, (_, paper: string, words: string, number = '1') => {
      const passages = unique.filter(({ name, text }) => name.startsWith(paper) && text.includes(words));
      const passage = passages[Number(number) - 1];
      if (!passage) throw new Error(`No passage of paper ${paper} was found with: ${words}`);
      return `[[${passage.id}]]`;
    });
  };
}
