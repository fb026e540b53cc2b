/** The text of a file in UTF-8. Anything else would come out as other words than the author's. */
export function decodeText(bytes: Uint8Array): string {
  try {
    // Two bytes for each letter are no mistake in UTF-8, but no word would ever be found.
    if (bytes.includes(0)) throw new Error('The file holds a null character.');
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch (cause) {
    throw new Error('文本不是 UTF-8 编码，请另存为 UTF-8 后重新导入。', { cause });
  }
}
