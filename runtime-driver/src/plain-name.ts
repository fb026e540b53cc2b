/** Services know tools by such names only, and refuse every question that holds another one. */
export function plainName(name: string): string {
  return name.replace(/[^\w-]/g, '_').slice(0, 64) || '_';
}

/** What stands behind the "/": a command ends at its first blank. */
export function commandName(name: string): string {
  return name.trim().replace(/^\/+/, '').replaceAll(/\s+/g, '-');
}
