import { citation, replacePapers } from '../../common/links.ts';
import { useLabels } from '../ui/i18n.tsx';

/** A text of the case with its citations as numbers that open the cited passage. */
export function CitedText({ text, onSource }: { text: string; onSource: (anchorId: string) => void }) {
  const { l } = useLabels();
  const cited: string[] = [];
  // Every second piece is the id of a passage.
  const withPapers = replacePapers(text, (paper) => ` (${paper})`);
  return withPapers.split(citation).map((piece, index) => {
    if (index % 2 === 0) return piece;
    if (!cited.includes(piece)) cited.push(piece);
    const title = l('查看原文', 'View original source');
    return (
      <button key={index} type="button" className="citation" title={title} onClick={() => onSource(piece)}>
        {cited.indexOf(piece) + 1}
      </button>
    );
  });
}
