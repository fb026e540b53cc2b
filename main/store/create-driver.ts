/*
 * Puts together the options of the SDK driver: file locations under the user data folder, the
 * helpers for pictures and reading, and whatever else the caller hands over.
 */
import { join } from 'node:path';
import { promptLine } from '../../common/case-context.ts';
import { CorvelaneSdkDriver, JsonCatalogStore } from '../../runtime-driver/src/index.ts';
import type { BuiltinSkill } from '../../runtime-driver/src/types.ts';
import { pictureProcess } from './picture-process.ts';
import { readingProcess } from './reading-process.ts';

type DriverOptions = ConstructorParameters<typeof CorvelaneSdkDriver>[0];
/**
 * These options are set below and taken out of `driverOptions` by type. The caller's options are
 * spread after most of them, so a name missing here could silently replace a value given here.
 */
type GivenHere =
  | 'catalogStorage'
  | 'pictureWork'
  | 'readingWork'
  | 'promptLine'
  | 'builtinSkills'
  | 'builtinSkillSettingsPath'
  | 'generateThreadTitleOverride';

/** The driver over the application's own files. Nothing is started and nothing written by this. */
export function createRuntimeDriver(options: {
  userDataDir: string;
  builtinSkills: BuiltinSkill[];
  driverOptions: Omit<DriverOptions, GivenHere>;
  generateThreadTitleOverride?: NonNullable<DriverOptions['generateThreadTitleOverride']>;
}): CorvelaneSdkDriver {
  // Taken out separately so that the key is passed only when there is a function, never as an
  // explicit undefined.
  const { generateThreadTitleOverride } = options;
  return new CorvelaneSdkDriver({
    catalogStorage: new JsonCatalogStore(join(options.userDataDir, 'catalogs.json')),
    builtinSkills: options.builtinSkills,
    builtinSkillSettingsPath: join(options.userDataDir, 'builtin-skills.json'),
    pictureWork: pictureProcess,
    readingWork: readingProcess,
    promptLine,
    ...options.driverOptions,
    ...(generateThreadTitleOverride ? { generateThreadTitleOverride } : {}),
  });
}
