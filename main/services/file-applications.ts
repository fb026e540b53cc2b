import type { FileApplication } from '../../common/workspace-files.ts';
import type { Shell } from '@corvelane/desktop-shell';
import { openDocument } from './open-document.ts';

const defaultApplication: FileApplication = { id: 'default', name: 'Default application', isDefault: true };

/** The applications that can open a file: the one the system would choose. */
export function listFileApplications(): readonly FileApplication[] {
  return [defaultApplication];
}

/** An application that was never listed opens nothing. */
export async function openFileApplication(
  shell: Shell,
  file: string,
  applicationId = defaultApplication.id,
): Promise<void> {
  if (applicationId === defaultApplication.id) await openDocument(shell, file);
}
