import { passageId } from '../../../common/links.ts';

/** Code comes first: whatever stands there is meant as it is written. */
const forms = [
  String.raw`(?<code>(?:^|\n) *(?<fence>\`{3,}|~{3,})[^]*?(?:\n *\k<fence>|$))`,
  String.raw`\[(?<label>[^\][\n]*)\]\(<?(?:#corvelane-source-|\[\[)?(?<target>${passageId})(?:\]\])?>?\)`,
  String.raw`\[\[(?<linked>${passageId})\]\]\((?:https?:|#?corvelane)[^()\s]*\)`,
  String.raw`\`(?<span>[^\`\n]*)\``,
  String.raw`(?:\\?[[［【]){1,2}(?<inside>[^\][［］【】\n]*?)(?:\\?[\]］】]){1,2}`,
  // Never closed, it may have lost the end of its number: "-4" was "-42".
  String.raw`(?<open>(?:\\?[[［【]){2}(?:[\da-f]{8}-[\da-z-]*|[\da-f-]*$))`,
  String.raw`(?<![\w/#=.-])(?<bare>${passageId})(?![\w/]|\.\w)`,
];
const written = new RegExp(forms.join('|'), 'gi');
const ids = new RegExp(passageId, 'gi');
/** A whole one, or a short one that nobody could complete. Numbers of papers look otherwise. */
const cutCitation = new RegExp(
  String.raw`[ \t]*(?:\\?[[［【(（\`]){0,3}[\da-f]{8}(?:(?:-[\da-f]{4}){3}-[\da-f]{12}-\d*|(?:-[\da-f]{4})?-[g-z]+)$`,
);
const onlyCitation = new RegExp(String.raw`^[[\]\s]*${passageId}[[\]\s]*$`, 'i');

/**
 * Puts what `write` says in the place of every passage that an answer cites. Agents are told to write `[[<passage id>]]`,
 * and the window knows nothing else; but models also put several ids into one pair of brackets, take other brackets or
 * make a link of an id, and the lawyer would read thirty letters and digits instead of a number to press.
 */
export function replaceCitations(text: string, write: (id: string) => string): string {
  const writeAll = (cited: readonly string[]) => cited.map((id) => write(id.toLowerCase())).join('');
  return text.replace(written, (whole: string, ...rest: unknown[]) => {
    const { label, target, linked, span, inside, open, bare } = rest.at(-1) as Record<string, string | undefined>;
    if (target !== undefined) return (/\p{L}/u.test(label!) ? label : '') + writeAll([target]);
    if (linked !== undefined) return writeAll([linked]);
    if (open !== undefined) return '';
    if (bare !== undefined) return writeAll([bare]);
    if (span !== undefined && !onlyCitation.test(span)) return whole;
    const cited = (span ?? inside)?.match(ids);
    if (cited) return writeAll(cited);
    // A number, a piece of an id or a short one that nobody knows: the model made up what it cites, or has half forgotten it.
    return /^\[\[(?:[\da-f-]*\d[\da-f-]*|[\da-f]{8}(?:-[\da-f]{4})?-[a-z]+)\]\]$/i.test(whole) ? write(inside!) : whole;
  });
}

/** The beginning of an answer that was cut off, without the identifier in which it may have ended. */
export function withoutCutCitation(text: string): string {
  return text.replace(cutCitation, '');
}
