import { playwright } from '@vitest/browser-playwright';
import type { Plugin } from 'vite';
import { defineConfig } from 'vitest/config';
import { findBrowser } from './desktop-shell/src/find-browser.mjs';
import { onThisMachine } from './tests/support/busy-machine.ts';
import ClosingLines from './tests/support/closing-lines.ts';
import { pdfData } from './vite.config.ts';

const lazilyLoaded = [
  '@dagrejs/dagre',
  '@xterm/addon-clipboard',
  '@xterm/addon-fit',
  '@xterm/addon-web-links',
  '@xterm/xterm',
  '@xyflow/react',
  '@zip.js/zip.js',
  'axe-core',
  'diff',
  'docx',
  'docx-preview',
  'pdfjs-dist/legacy/build/pdf.mjs',
];

/** Vite takes the paths of the test files for patterns, and finds none of them in a folder such as "corvelane (1)". */
const pathsNotPatterns: Plugin = {
  name: 'paths-not-patterns',
  configResolved({ environments }) {
    const { optimizeDeps } = environments['client']!;
    optimizeDeps.entries = [optimizeDeps.entries ?? []]
      .flat()
      .map((path) => path.replaceAll(/[()[\]{}!*?@+|]/g, '\\$&'));
  },
};

export default defineConfig({
  test: {
    reporters: ['dot', new ClosingLines()],
    deps: { interopDefault: false },
    // On a busy machine everything takes its time; only a failure waits so long.
    setupFiles: ['tests/support/patient-tests.ts'],
    testTimeout: 240_000,
    hookTimeout: 240_000,
    expect: { poll: { timeout: 60_000 } },
    // Where nobody can look at a failure and start anew, a moment in which the machine was busy elsewhere doesn't fail the
    // run; its last lines name the tests that needed it. At one's own desk every failure is told at once.
    retry: process.env['CI'] ? 2 : 0,
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          include: ['{base,main,case-graph-worker,common,bridge,runtime-driver,desktop-shell,scripts}/**/*.test.ts'],
        },
      },
      {
        extends: true,
        // The whole built program in a real browser: few tests, each a thing a lawyer does. They come after the others,
        // whose work would slow them down.
        test: {
          name: 'program',
          sequence: { groupOrder: 1 },
          include: ['tests/**/*.test.ts'],
          maxWorkers: 4,
        },
      },
      {
        extends: true,
        plugins: [pdfData(), pathsNotPatterns],
        // Word documents are drawn in a frame without an origin, which fetches its script as a stranger would.
        server: { cors: true },
        // What only some views load, and only when shown: found in the middle of a run, each would load all pages anew.
        optimizeDeps: { include: lazilyLoaded },
        test: {
          name: 'page',
          isolate: false,
          include: ['renderer/**/*.test.{ts,tsx}'],
          browser: {
            enabled: true,
            headless: true,
            // Its page is loaded while all others build theirs.
            connectTimeout: 240_000,
            screenshotFailures: false,
            commands: { onThisMachine: (_, milliseconds: number) => onThisMachine(milliseconds) },
            provider: playwright({ launchOptions: { executablePath: findBrowser() ?? 'chromium' } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
