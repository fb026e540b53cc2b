import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { defineConfig, type Plugin } from 'vite';

const at = (path: string) => resolve(import.meta.dirname, path);
// No hashes in names: a rebuild must not delete the lazy parts that open windows still ask for. No minifying either, so
// that stack traces keep their names; only the scripts of the page are long enough for a window to wait for them.
const shared = { sourcemap: true, minify: false, emptyOutDir: false } as const;
const names = { entryFileNames: '[name].js', chunkFileNames: '[name].js', assetFileNames: '[name][extname]' };

const pdfFolders = ['cmaps', 'standard_fonts', 'wasm', 'iccs'];

/** Character maps, fonts and decoders that the PDF reader of the page fetches when a document needs them. */
export function pdfData(): Plugin {
  return {
    name: 'pdf-data',
    applyToEnvironment: (environment) => environment.name === 'client',
    // The test bench and the page tests run without a build.
    configureServer(server) {
      server.middlewares.use('/pdf/', (request, response, next) => {
        const [folder, name] = (request.url ?? '').replace(/\?.*/, '').split('/').filter(Boolean);
        if (!folder || !name || !pdfFolders.includes(folder)) return next();
        readFile(at(`node_modules/pdfjs-dist/${folder}/${basename(name)}`)).then(
          (data) => response.end(data),
          () => response.writeHead(404).end(),
        );
      });
    },
    async generateBundle() {
      for (const folder of pdfFolders) {
        const source = at(`node_modules/pdfjs-dist/${folder}`);
        if (!existsSync(source)) continue;
        for (const name of await readdir(source)) {
          this.emitFile({
            type: 'asset',
            fileName: `pdf/${folder}/${name}`,
            source: await readFile(`${source}/${name}`),
          });
        }
      }
    },
  };
}

/** Has the browser fetch and read the application while the outline of the page is drawn. */
function applicationAhead(): Plugin {
  return {
    name: 'application-ahead',
    transformIndexHtml: {
      order: 'post',
      handler(_html, { bundle = {} }) {
        const chunks = Object.values(bundle).filter((output) => output.type === 'chunk');
        const application = chunks.find(({ name }) => name === 'application');
        const isOwn = (file: string) => !chunks.some(({ fileName, isEntry }) => isEntry && fileName === file);
        const files = application ? [application.fileName, ...application.imports.filter(isOwn)] : [];
        return files.map((file) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', href: `./${file}` },
          injectTo: 'head',
        }));
      },
    },
  };
}

/** Programs that run as their own process or thread, by the name their built file gets. */
const nodeEntries = Object.fromEntries(
  Object.entries({
    main: 'main/main.ts',
    'document-parser.worker': 'main/case/documents/document-parser.worker.ts',
    'case-graph-worker': 'case-graph-worker/worker.ts',
    'graph-migration.worker': 'main/case/graph/graph-migration.worker.ts',
    'pictures.worker': 'main/store/pictures.worker.ts',
    'reading.worker': 'main/store/reading.worker.ts',
    'git-history.worker': 'main/case/files/git-history.worker.ts',
  }).flatMap(([name, path]) => (existsSync(at(path)) ? [[name, at(path)]] : [])),
);

/** A script that the program puts into its pages as text. There a source map would name the wrong lines. */
const pageScript = (name: string, path: string) => ({
  build: {
    ...shared,
    sourcemap: false,
    outDir: at('build'),
    target: 'chrome130',
    rolldownOptions: {
      input: { [name]: at(path) },
      output: { format: 'iife' as const, entryFileNames: '[name].js' },
    },
  },
});

export default defineConfig({
  root: at('renderer'),
  builder: {},
  // Advice for whoever writes plugins, which a slow machine would show to everybody who starts the program.
  build: { rolldownOptions: { checks: { pluginTimings: false } } },
  plugins: [pdfData(), applicationAhead()],
  worker: { rolldownOptions: { output: names } },
  environments: {
    client: {
      build: {
        ...shared,
        minify: true,
        outDir: at('build/renderer'),
        target: 'chrome130',
        modulePreload: { polyfill: false },
        // Nothing travels over a network here; what the first script may hold is tested.
        chunkSizeWarningLimit: 10_000,
        rolldownOptions: {
          output: names,
          // "use client" and the like speak to servers that draw pages; here there is none.
          onLog: (level, log, handle) => (log.code === 'MODULE_LEVEL_DIRECTIVE' ? undefined : handle(level, log)),
        },
      },
    },
    node: {
      consumer: 'server',
      build: {
        ...shared,
        outDir: at('build'),
        target: 'node20',
        rolldownOptions: {
          input: nodeEntries,
          output: { entryFileNames: '[name].js', chunkFileNames: 'shared-[name].js' },
        },
      },
    },
    bridge: pageScript('bridge', 'bridge/inject.ts'),
    shellWindow: pageScript('shell-window', 'desktop-shell/src/window-page/window-script.ts'),
    shellDialog: pageScript('shell-dialog', 'desktop-shell/src/dialogs/page/dialog-script.ts'),
  },
});
