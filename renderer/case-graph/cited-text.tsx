import { citation, cite, papersIn } from '../../common/links.ts';
import { useLabels } from '../ui/i18n.tsx';

/** A text of the case with its citations as numbers that open the cited passage. */
export function CitedText({ text, onSource }: { text: string; onSource: (anchorId: string) => void }) {
  const { l } = useLabels();
  const cited: string[] = [];
  // Every second piece is the id of a passage.
  return text.split(citation).map((piece, index) => {
    if (index % 2 === 0) return piece;
    // Not a passage, but a paper without any.
    if (papersIn(cite(piece)).length > 0) return ` (${piece})`;
    if (!cited.includes(piece)) cited.push(piece);
    const title = l('查看原文', 'View original source');
    return (
      <button key={index} type="button" className="citation" title={title} onClick={() => onSource(piece)}>
        {cited.indexOf(piece) + 1}
      </button>
    );
  });
}
