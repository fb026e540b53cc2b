import { keepPrivate, resolveCorvelaneHome } from '../runtime-driver/src/config/home.ts';
import { launchShell } from './shell/launch.ts';
import { userDataDir } from './store/user-data-dir.mjs';

// Set before anything of the runtime is loaded: some of its parts read it while they load.
const home = resolveCorvelaneHome();
process.env['CORVELANE_CODING_AGENT_DIR'] = home;
keepPrivate(home);
// The record of every case lies there, and a folder that was made by hand is open to all users of the computer.
keepPrivate(userDataDir());
const launch = launchShell();
const { startApplication } = await import('./shell/start-application.ts');
await startApplication(launch);
