/** Services know tools by such names only, and refuse every question that holds another one. */
export function plainName(name: string): string {
  return name.replace(/[^\w-]/g, '_').slice(0, 64) || '_';
}
