import { WorkerProcesses } from '../../base/worker-processes.ts';
import type { PictureWork } from '../../runtime-driver/src/sessions/picture-work.ts';

/** One, so that a batch of photographs takes the memory of a single one. */
const processes = new WorkerProcesses<PictureWork>({
  size: 1,
  program: 'pictures.worker.js',
  sentences: {
    tooLarge: 'The picture is too large to be opened.',
    tooLong: 'Opening the picture took too long.',
    ended: 'The process that opens pictures has ended.',
  },
});

/** Does the work on pictures outside the main process, which goes on answering meanwhile. */
export const pictureProcess: PictureWork = {
  keep: (input) => processes.run('keep', input),
  copyForModels: (input) => processes.run('copyForModels', input),
  copySmall: (input) => processes.run('copySmall', input),
  copyToShow: (input) => processes.run('copyToShow', input),
  findNamed: (input) => processes.run('findNamed', input),
};
