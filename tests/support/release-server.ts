import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { ReleaseManifest } from '../../common/services.ts';

/** What is served under a path: bytes, a status instead, or a start that nothing follows. */
type Served = Buffer | number | { begin: Buffer };

export interface ReleaseServer {
  origin: string;
  files: Map<string, Served>;
  /** Every path that was asked for, oldest first. */
  asked: string[];
  /** Publishes a release for Windows on x64, with these changes to its manifest. */
  publish(version: string, changes?: Partial<Record<keyof ReleaseManifest, unknown>>): void;
  close(): Promise<void>;
}

export const installer = Buffer.from('An installer. '.repeat(40_000));

/** A place where releases are published. */
export async function startReleaseServer(): Promise<ReleaseServer> {
  const files: ReleaseServer['files'] = new Map();
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const path = decodeURIComponent(request.url ?? '').slice(1);
    asked.push(path);
    const file = files.get(path) ?? 404;
    if (typeof file === 'number') response.writeHead(file, { location: '/elsewhere' }).end('No.');
    else if (Buffer.isBuffer(file)) response.end(file);
    else response.write(file.begin);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    files,
    asked,
    publish(version, changes = {}) {
      const channel = version.includes('-') ? 'beta' : 'stable';
      const manifest = {
        schemaVersion: 1,
        version,
        platform: 'win32',
        arch: 'x64',
        channel,
        file: `corvelane-${version}-x64-setup.exe`,
        bytes: installer.length,
        sha256: createHash('sha256').update(installer).digest('hex'),
        notes: 'Faster, and the terminal is new.',
        publishedAt: '2027-01-01T00:00:00Z',
        ...changes,
      };
      files.set(`updates/${channel}/win32-x64.json`, Buffer.from(JSON.stringify(manifest)));
      files.set(String(manifest.file), installer);
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}
