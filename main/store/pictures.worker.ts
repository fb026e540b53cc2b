import { limitMemory } from '../../base/limit-memory.ts';
import { serveRequests } from '../../base/serve-requests.ts';
import { pictureWork, type PictureWork } from '../../runtime-driver/src/sessions/picture-work.ts';

/** The largest photographs of telephones take 800 MB when they are opened. */
limitMemory(1.2e9);
// Ctrl+C in a terminal reaches this process too. The program ends it when everything is saved.
process.on('SIGINT', () => undefined);

serveRequests((method, input) => pictureWork[method as keyof PictureWork](input as never));
