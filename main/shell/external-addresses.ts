import type { Shell } from '@corvelane/desktop-shell';

/** The normalised address, when it is one for a browser: any other kind could start a program or open a file. */
function webAddress(address: string): string | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : undefined;
}

/** Opens a web address in the system's browser; ends when the system has taken it. */
export async function openExternalAddress(shell: Shell, address: string): Promise<void> {
  const accepted = webAddress(address);
  if (!accepted) throw new Error(`Refusing to open unsupported URL: ${address}`);
  await shell.openExternal(accepted);
}

/** The same for links of a page, which nobody waits for. Answers whether it is a web address. */
export function openExternalWebUrl(shell: Shell, address: string): boolean {
  const accepted = webAddress(address);
  if (!accepted) return false;
  shell.openExternal(accepted).catch((error: unknown) => {
    console.error(`Failed to open external URL: ${accepted}`, error);
  });
  return true;
}
