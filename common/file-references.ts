export const URL_SCHEME = /^[a-z][a-z\d+.-]*:/i;
export const WINDOWS_ABSOLUTE_PATH = /^[a-z]:[\\/]/i;
const COMMON_FILE_EXTENSION = /\.[a-z\d][\w.-]{0,15}$/i;
const LINE_SUFFIX = /(?::\d+(?::\d+)?|#L\d+(?:C\d+)?)$/i;

/** The file that a link or a piece of code in a message names, if it names one on this machine. */
export function localFilePathFromReference(reference: string): string | undefined {
  let path = reference.trim();
  if (/[\n\r]/.test(path)) return undefined;
  if (path.startsWith('file://')) {
    const decoded = pathOfFileAddress(path);
    if (decoded === undefined) return undefined;
    path = decoded;
  }
  // First, since "lease.txt:12" begins like the address "mailto:ann" does.
  path = path.replace(LINE_SUFFIX, '');
  if (URL_SCHEME.test(path) && !WINDOWS_ABSOLUTE_PATH.test(path)) return undefined;
  path = path.replace(/^["']/, '').replace(/["']$/, '').trim();
  if (path === '' || path === '.' || path === '..' || /^\.\.[\\/]/.test(path)) return undefined;
  return /[\\/]/.test(path) || COMMON_FILE_EXTENSION.test(path) ? path : undefined;
}

/** Markdown writes paths as addresses: "合同.docx" and "C:\\a.docx" arrive escaped. */
export function decodedAddress(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

function pathOfFileAddress(address: string): string | undefined {
  try {
    // "file:///C:/a.docx" names C:/a.docx, not /C:/a.docx.
    return decodeURIComponent(new URL(address).pathname).replace(/^\/(?=[a-z]:\/)/i, '');
  } catch {
    return undefined;
  }
}
