import type { AppLanguage, AppView, ThemeMode, ThemePresetId } from '../../common/state.ts';
import { installFakeBridges } from './fake-bridges.ts';
import { sampleDesk } from './sample-cases.ts';
import { largeGraph, sampleGraph, type SampleGraph } from './sample-graph.ts';

/**
 * The whole page in any browser tab, over a state in memory. `npx vite` serves it at /testing/bench.html; the address
 * may say more, for example ?language=zh-CN&theme=dark&preset=nord&view=settings&platform=darwin&managed&graph=sample (or large)
 * &files shows the files of a project alone
 */
const asked = new URLSearchParams(location.search);
const language = (asked.get('language') ?? 'en') as AppLanguage;
const theme = (asked.get('theme') ?? 'light') as ThemeMode;

const graphs: Readonly<Record<string, () => SampleGraph>> = {
  sample: () => sampleGraph(language === 'zh-CN'),
  large: largeGraph,
};
const graph = graphs[asked.get('graph') ?? '']?.();

const bridges = installFakeBridges({
  desk: sampleDesk(language),
  platform: asked.get('platform') ?? 'linux',
  ...(graph && { graph }),
  managedModels: asked.has('managed'),
});
await bridges.corvelaneApp.setThemeMode(theme);
bridges.change({
  themePresetId: (asked.get('preset') ?? 'default') as ThemePresetId,
  activeView: (asked.get('view') ?? 'threads') as AppView,
  enableTransparency: asked.has('transparent'),
});
// For the console: bridges.push('onCommand', 'toggle-sidebar')
Object.assign(window, { bridges });

if (asked.has('files')) (await import('./files-bench.tsx')).showFiles();
else await import('../main.ts');
