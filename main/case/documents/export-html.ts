/*
 * Builds a complete HTML page from one result of a matter. The text passes through three steps in
 * a fixed order: citations are resolved, the outcome is read as a paper with its headline apart,
 * and the rest is rendered. Title, headline and subtitle are escaped here, whereas the rendered
 * paper goes in as it comes.
 */
import { isForOthers, type ArtifactRecord, type Matter } from '../../../common/case.ts';
import { escapeHtml, paperHtml } from './paper-html.ts';
import { readPaper } from './read-paper.ts';
import { readableBody } from './readable-body.ts';
import { resultWords } from './result-words.ts';

/**
 * A list's number hangs in the margin: li is padded by --out and .sign moves back by as much, so a
 * wider number needs only another --out. The sign resets text-indent because it would inherit the
 * -1.4em of an .item around it.
 */
const printStyle = `
  @page { size: A4; margin: 22mm; @bottom-center { content: counter(page); font: 10pt serif; } }
  body { font: 12pt/1.8 "Songti SC", "SimSun", serif; color: #111; overflow-wrap: anywhere; }
  [lang="en"] { font-family: "Times New Roman", "Songti SC", "SimSun", "Noto Serif CJK SC", serif; }
  [lang="zh-CN"] { font-family: "Songti SC", "SimSun", serif; }
  :lang(en) body { font-family: inherit; line-height: 1.5; }
  h1 { font-size: 21pt; text-align: center; }
  h2 { font-size: 14pt; break-after: avoid; }
  p { margin: 0 0 8pt; white-space: pre-wrap; orphans: 3; widows: 3; }
  pre { margin: 0 0 8pt; font: inherit; white-space: pre-wrap; } /* Who sets a signature to the right with blanks means no code. */
  .headline { break-after: avoid; }
  ol, ul { padding: 0; list-style: none; }
  li { --out: 1em; padding-left: var(--out); }
  .sign { display: inline-block; min-width: var(--out); margin-left: calc(-1 * var(--out)); text-indent: 0; }
  .line { display: block; }
  .item { display: block; padding-left: 1.4em; text-indent: -1.4em; }
  .to-sign { margin-top: 36pt; }
  table { border-collapse: collapse; width: 100%; margin-bottom: 8pt; font-size: 10pt; }
  .dense { font-size: 8.5pt; }
  thead { display: table-header-group; }
  tr, .signed { break-inside: avoid; }
  th, td { border: 1px solid #aaa; padding: 6pt; vertical-align: top; overflow-wrap: break-word; }
  th { background: #eee; }
  .group { background: none; text-align: left; }
  #sources ~ p { font-size: 9pt; line-height: 1.4; }
  sup { line-height: 0; }
  .notes { margin-top: 24pt; padding: 8pt 0 0 2em; border-top: 1px solid #aaa; font-size: 10pt; list-style: decimal; }
  .notes > li { padding: 0; }
  .meta { text-align: center; font-size: 10pt; color: #555; }
`;

/** A result as a page to be printed. It loads nothing and runs nothing, whatever the text says. */
export function exportHtml(matter: Matter, artifact: ArtifactRecord): string {
  const title = escapeHtml(artifact.title);
  // Throws when a citation leads to no passage; nothing catches it here, so no page is made.
  const text = readableBody(matter, artifact);
  const { language, subtitle } = resultWords(artifact);
  // The title is passed along so that a heading in the text that repeats it isn't printed twice.
  const paper = readPaper(text, artifact.title);
  const headline = paper.headline === undefined ? '' : `<h1>${escapeHtml(paper.headline)}</h1>`;
  // Papers for others leave out the matter's name and position, which an analysis shows below its
  // title.
  const meta = isForOthers(artifact) ? '' : `\n<p class="meta">${escapeHtml(subtitle(matter))}</p>`;
  // The policy must allow inline styles: the style sheet and the widths set on single elements are
  // both inline.
  return `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${title}</title>
<style>${printStyle}</style>
</head>
<body>
${headline}${meta}
${paperHtml(paper)}
</body>
</html>
`;
}
