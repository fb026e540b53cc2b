import { fileScheme, linkedFile } from '../../common/links.ts';
import { isRecord, parseJson } from '../../common/read-json.ts';

export interface OutputFileLink {
  /** `corvelane-file:<fileId>:<versionId>` */
  url: string;
  name: string;
}

/** The case files that a tool's output names, in their order. */
export function outputFiles(output: unknown): OutputFileLink[] {
  const links: OutputFileLink[] = [];
  // A list to work off instead of a function that calls itself: outputs may be nested as deep as their makers like.
  const waiting = [output];
  while (waiting.length > 0) {
    const value = waiting.pop();
    if (typeof value === 'string') waiting.push(parsed(value));
    else if (Array.isArray(value)) for (const part of value.toReversed()) waiting.push(part);
    else if (isRecord(value)) {
      const link = outputLink(value);
      if (link) links.push(link);
      else waiting.push(value['text'], value['content'], value['outputs']);
    }
  }
  return links;
}

function outputLink({ url, name }: Record<string, unknown>): OutputFileLink | undefined {
  if (typeof url !== 'string' || !linkedFile(url)) return undefined;
  return { url, name: typeof name === 'string' ? name : 'Updated document.docx' };
}

/** Prose that mentions a link is no JSON and gives nothing. */
function parsed(text: string): unknown {
  return text.includes(fileScheme) ? parseJson(text) : undefined;
}
