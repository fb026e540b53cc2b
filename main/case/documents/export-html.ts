import { isForOthers, type ArtifactRecord, type Matter } from '../../../common/case.ts';
import { escapeHtml, paperHtml } from './paper-html.ts';
import { hasOwnTitle, readPaper } from './read-paper.ts';
import { readableBody } from './readable-body.ts';
import { resultWords } from './result-words.ts';

const printStyle = `
  @page { size: A4; margin: 22mm; @bottom-center { content: counter(page); font: 10pt serif; } }
  body { font: 12pt/1.8 "Songti SC", "SimSun", serif; color: #111; overflow-wrap: anywhere; }
  :lang(en) body { font-family: "Times New Roman", serif; line-height: 1.5; }
  h1 { font-size: 21pt; text-align: center; }
  h2 { font-size: 14pt; break-after: avoid; }
  p { margin: 0 0 8pt; white-space: pre-wrap; orphans: 3; widows: 3; }
  pre { margin: 0 0 8pt; font: inherit; white-space: pre-wrap; } /* Who sets a signature to the right with blanks means no code. */
  .headline { break-after: avoid; }
  .item { display: block; padding-left: 1.4em; text-indent: -1.4em; }
  .to-sign { margin-top: 36pt; }
  table { border-collapse: collapse; width: 100%; margin-bottom: 8pt; font-size: 10pt; }
  thead { display: table-header-group; }
  tr, .signed { break-inside: avoid; }
  th, td { border: 1px solid #aaa; padding: 6pt; vertical-align: top; overflow-wrap: break-word; }
  th { background: #eee; }
  .group { background: none; text-align: left; }
  .meta { text-align: center; font-size: 10pt; color: #555; }
`;

/** A result as a page to be printed. It loads nothing and runs nothing, whatever the text says. */
export function exportHtml(matter: Matter, artifact: ArtifactRecord): string {
  const title = escapeHtml(artifact.title);
  const text = readableBody(matter, artifact);
  const { language, subtitle } = resultWords(artifact);
  // As in the Word file, a part of the paper isn't set as its title is.
  const paper = paperHtml(readPaper(text)).replace(/<h1>(.*)<\/h1>/g, (heading, words: string) =>
    words.trim() === title.trim() ? heading : `<h2>${words}</h2>`,
  );
  const meta = isForOthers(artifact) ? '' : `\n<p class="meta">${escapeHtml(subtitle(matter))}</p>`;
  return `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${title}</title>
<style>${printStyle}</style>
</head>
<body>
${hasOwnTitle(text, artifact.title) ? '' : `<h1>${title}</h1>`}${meta}
${paper}
</body>
</html>
`;
}
