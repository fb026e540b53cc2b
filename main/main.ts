import { keepPrivate, resolveCorvelaneHome } from '../runtime-driver/src/config/home.ts';
import { launchShell } from './shell/launch.ts';

// Set before anything of the runtime is loaded: some of its parts read it while they load.
const home = resolveCorvelaneHome();
process.env['CORVELANE_CODING_AGENT_DIR'] = home;
keepPrivate(home);
const launch = launchShell();
const { startApplication } = await import('./shell/start-application.ts');
await startApplication(launch);
