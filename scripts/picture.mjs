// Takes the README's picture of the window anew, from the built program.
import { loadSource } from './load-source.mjs';

const { takePicture } = await loadSource('scripts/window-picture.ts');
await takePicture(process.argv[2] ?? 'resources/window.png');
process.exit();
