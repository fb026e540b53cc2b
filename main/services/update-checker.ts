/*
 * Keeps one update state and moves it from finding a release through downloading to opening its
 * installer, handing each change to onState. A check reads the feeds, picks the newest release and
 * looks for an installer downloaded earlier; downloading and opening then work on the release held
 * in the state. The status doubles as the lock: steps that don't fit it return without doing
 * anything. Choices and the record of the last download are saved in the preferences, which
 * initialize must read before the first check, or a switched-off automatic check would still run.
 */
import { hasCode } from '../../base/has-code.ts';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { changed, type Changes } from '../../common/changed.ts';
import type { ReleaseManifest, UpdateAction, UpdateState } from '../../common/services.ts';
import { writeFileAtomicQueued } from '../../base/atomic-json.ts';
import { readStoredFile } from '../../base/stored-file.ts';
import { isRecord } from '../../common/read-json.ts';
import { compareSemver, fetchFromOrigins, parseRelease, readManifest } from './release-feed.ts';
import { IntegrityError, matches, saveInstaller } from './update-download.ts';

const HOUR = 3_600_000;
const FIRST_CHECK_MS = 15_000;
const CHECK_TIMEOUT_MS = 15_000;
const DOWNLOAD_TIMEOUT_MS = 30 * 60_000;

export interface UpdateCheckerOptions {
  version: string;
  platform: string;
  arch: string;
  /** Where downloads and preferences are kept. */
  directory: string;
  portable: boolean;
  fetch: typeof fetch;
  /** Where releases are published. Without any, this copy is renewed where it came from. */
  origins: readonly string[];
  onState: (state: UpdateState) => void;
  /** Fails with "busy" while work is under way that would be lost. */
  openInstaller: (path: string) => Promise<void>;
}

/** Of the form of the preferences. */
const VERSION = 1;

interface UpdatePreferences {
  automatic?: boolean;
  skipped?: string;
  snoozed?: string;
  remindAfter?: number;
  downloaded?: unknown;
}

/**
 * Shared by the check under way and the actions that arrive meanwhile: they change the flags, and
 * the check reads them when its answers are in.
 */
interface RunningCheck {
  /** Also when the user has asked only after it had begun. */
  isManual: boolean;
  /** The user has decided meanwhile: what it finds doesn't count. */
  isVoid: boolean;
  abort: AbortController;
}

/** Finds newer releases, fetches their installers and opens them, each when the user says so. */
export class UpdateChecker {
  state: UpdateState;
  private readonly options: UpdateCheckerOptions;
  private preferences: UpdatePreferences = {};
  /** Then they stay as they are, and nothing can be chosen here. */
  private isOfNewerVersion = false;
  private running: RunningCheck | undefined;
  private download: AbortController | undefined;
  /** The checked installer of the release in the state. */
  private installer: string | undefined;
  /** The version that an automatic check has shown last. */
  private notified: string | undefined;
  private timers: NodeJS.Timeout[] = [];
  private isDisposed = false;

  constructor(options: UpdateCheckerOptions) {
    this.options = options;
    this.state = {
      status: 'idle',
      currentVersion: options.version,
      automatic: true,
      visible: false,
      installerMode: installerMode(options),
    };
  }

  async initialize(): Promise<void> {
    // A file that can't be read counts as no preferences. Each field is then taken only if its
    // type fits, so one bad field doesn't cost the others; downloaded is kept as it is, since
    // findDownload judges it. Automatic checks are on unless false was stored.
    const reading = await readStoredFile(this.preferencesPath, { version: VERSION, isSound: isRecord }).catch(
      () => undefined,
    );
    this.isOfNewerVersion = reading?.state === 'newer';
    const value = reading?.state === 'sound' ? reading.value : {};
    const { automatic, skipped, snoozed, remindAfter, downloaded } = value;
    this.preferences = {
      ...(automatic === false ? { automatic } : {}),
      ...(typeof skipped === 'string' ? { skipped } : {}),
      ...(typeof snoozed === 'string' ? { snoozed } : {}),
      ...(typeof remindAfter === 'number' ? { remindAfter } : {}),
      ...(downloaded === undefined ? {} : { downloaded }),
    };
    this.emit({ automatic: automatic !== false });
  }

  start(firstDelayMs = FIRST_CHECK_MS): void {
    const check = () => {
      this.check(false).catch((error: unknown) => console.error('corvelane: a check for updates failed:', error));
    };
    // Both timers count from here: with the default delay, checks come after 15 seconds, then at 4
    // hours, 8 hours and so on. Unref keeps them from holding the process open.
    this.timers = [setTimeout(check, firstDelayMs), setInterval(check, 4 * HOUR)];
    for (const timer of this.timers) timer.unref();
  }

  dispose(): void {
    // Set before the aborts, so that the check or download they end can no longer report a state.
    this.isDisposed = true;
    for (const timer of this.timers) clearInterval(timer);
    this.running?.abort.abort();
    this.download?.abort();
  }

  /**
   * Joins a check already under way instead of starting a second one, and then answers at once
   * with the state as it is, not with the result. Failures end up in the state; an automatic check
   * that fails leaves no error there.
   */
  async check(isManual: boolean): Promise<UpdateState> {
    if (isManual) this.emit({ visible: true });
    if (this.running) {
      this.running.isManual ||= isManual;
      return this.state;
    }
    const { status, release, automatic } = this.state;
    if (status === 'downloading' || status === 'opening' || (!isManual && !automatic)) return this.state;
    if (this.state.installerMode === 'unsupported') return this.emit({ status: 'idle', error: 'check-failed' });

    // The status to return to when the check fails or is voided. The release stays in the state
    // during a check, so an offer already made survives a server that doesn't answer.
    const before = release ? (this.installer ? 'downloaded' : 'available') : 'idle';
    const check: RunningCheck = { isManual, isVoid: false, abort: new AbortController() };
    this.running = check;
    this.emit({ status: 'checking', error: undefined });
    const timer = setTimeout(() => check.abort.abort(), CHECK_TIMEOUT_MS);
    try {
      const found = await this.findRelease(check.abort.signal);
      const isNewer = found && compareSemver(found.version, this.options.version) > 0;
      const installer = isNewer && !check.isVoid ? await this.findDownload(found) : undefined;
      if (check.isVoid) this.emit({ status: before });
      else this.settle(check, isNewer ? found : undefined, installer);
    } catch {
      this.emit({ status: before, error: check.isManual && !check.isVoid ? 'check-failed' : undefined });
    } finally {
      clearTimeout(timer);
      this.running = undefined;
    }
    return this.state;
  }

  async action(action: UpdateAction): Promise<UpdateState> {
    switch (action) {
      case 'check':
        return this.check(true);
      case 'download':
        await this.fetchInstaller();
        break;
      case 'cancel':
        this.download?.abort(new Cancelled());
        break;
      case 'install':
        await this.openInstaller();
        break;
      case 'later':
      case 'skip':
        await this.putOff(action);
        break;
      case 'enable':
      case 'disable': {
        const automatic = action === 'enable';
        if (await this.prefer({ automatic })) this.emit({ automatic });
        break;
      }
    }
    return this.state;
  }

  /** The newest release of the feeds that this version follows. */
  private async findRelease(signal: AbortSignal): Promise<ReleaseManifest | undefined> {
    const { platform, arch, version } = this.options;
    // A version with a hyphen is a prerelease and follows both feeds, so 1.5.0-beta.1 is offered
    // 1.5.0-beta.2 as well as the final 1.5.0. Others see only stable releases.
    const channels = version.includes('-') ? ['beta', 'stable'] : ['stable'];
    const answers = await Promise.allSettled(
      channels.map(async (channel) => {
        const response = await fetchFromOrigins(this.options, `updates/${channel}/${platform}-${arch}.json`, signal);
        return response && parseRelease(await readManifest(response), platform, arch, channel);
      }),
    );
    const releases = answers.flatMap((answer) => (answer.status === 'fulfilled' && answer.value ? answer.value : []));
    // One good feed is enough even if the other fails. Without any release, a failed feed must not
    // pass for "up to date", so it throws; feeds that merely had nothing to offer yield undefined.
    if (releases.length === 0 && answers.some(({ status }) => status === 'rejected'))
      throw new Error('No valid release feed');
    return releases.toSorted((one, other) => compareSemver(other.version, one.version))[0];
  }

  private settle(check: RunningCheck, release: ReleaseManifest | undefined, installer: string | undefined): void {
    this.installer = installer;
    if (!release) {
      this.emit({ status: 'up-to-date', release: undefined, visible: check.isManual });
      return;
    }
    // Put off at hour 1, a version is quiet until hour 25: the automatic check at hour 24 stays
    // silent and the one at hour 28 shows it again. A skipped version stays quiet until another is
    // found. A manual check shows either, and a window already visible isn't hidden.
    const { skipped, snoozed, remindAfter = 0 } = this.preferences;
    const isDue = release.version !== skipped && !(release.version === snoozed && remindAfter > Date.now());
    const isPrompted = check.isManual || (this.state.automatic && isDue && this.notified !== release.version);
    if (isPrompted) this.notified = release.version;
    this.emit({
      status: installer ? 'downloaded' : 'available',
      release,
      progress: undefined,
      visible: this.state.visible || isPrompted,
    });
  }

  /** What was downloaded before, if it still is the release's installer. Its names lead to a file: they are judged first. */
  private async findDownload(release: ReleaseManifest): Promise<string | undefined> {
    // Object turns a missing record into an empty one, so taking it apart can't throw. The pattern
    // admits the form of a random UUID but no dots or slashes, which keeps the path inside the
    // downloads folder; the file name must be the one in the manifest.
    const { directory, file, sha256 } = Object(this.preferences.downloaded) as Record<string, unknown>;
    const isKnown = typeof directory === 'string' && /^[0-9a-f-]{36}$/.test(directory);
    if (!isKnown || file !== release.file || sha256 !== release.sha256) return undefined;
    const path = this.downloadPath(directory, release);
    return (await matches(path, release)) ? path : undefined;
  }

  private async fetchInstaller(): Promise<void> {
    const { release, status } = this.state;
    if (!release || this.running || ['downloading', 'downloaded', 'opening'].includes(status)) return;
    const abort = new AbortController();
    this.download = abort;
    this.emit({ status: 'downloading', progress: 0, error: undefined });
    const timer = setTimeout(() => abort.abort(), DOWNLOAD_TIMEOUT_MS);
    let isSaved = false;
    try {
      // A new folder for each download: the partial file is opened only if it doesn't exist, so
      // the remains of a cancelled attempt would otherwise block the next one.
      const directory = randomUUID();
      const path = this.downloadPath(directory, release);
      const response = await fetchFromOrigins(this.options, encodeURIComponent(release.file), abort.signal);
      if (!response?.body) throw new Error('No installer');
      await saveInstaller(path, release, response.body, abort.signal, (progress) => this.emit({ progress }));
      this.installer = path;
      // From here on the installer is whole and can be opened. If only the record of it can't be
      // saved, the status is still downloaded, with an error about the preferences.
      isSaved = true;
      const { file, sha256 } = release;
      await this.save({ ...this.preferences, downloaded: { directory, file, sha256 } });
      this.emit({ status: 'downloaded', progress: 100 });
    } catch (error) {
      // The user's cancel carries its own reason and shows no error. The time limit aborts without
      // one and so counts as a failed download.
      const isCancelled = abort.signal.reason instanceof Cancelled;
      const failure = error instanceof IntegrityError ? 'integrity-failed' : 'download-failed';
      this.emit({
        status: isSaved ? 'downloaded' : 'available',
        progress: undefined,
        error: isSaved ? 'preferences-failed' : isCancelled ? undefined : failure,
      });
    } finally {
      clearTimeout(timer);
      this.download = undefined;
    }
  }

  private async openInstaller(): Promise<void> {
    const { release, status } = this.state;
    const { installer } = this;
    if (status !== 'downloaded' || !release || !installer) return;
    this.emit({ status: 'opening', error: undefined });
    // The file may have changed since it was downloaded or found, so it is compared again right
    // before opening. If it differs it is forgotten, and the release can be downloaded anew.
    if (!(await matches(installer, release))) {
      this.installer = undefined;
      this.emit({ status: 'available', error: 'integrity-failed' });
      return;
    }
    try {
      await this.options.openInstaller(installer);
      this.emit({ status: 'downloaded', visible: false });
    } catch (error) {
      this.emit({ status: 'downloaded', error: hasCode(error, 'BUSY') ? 'busy' : 'install-failed' });
    }
  }

  private async putOff(action: 'later' | 'skip'): Promise<void> {
    // A check still under way could bring back what the user is just putting away, so its result
    // is voided and its requests are aborted.
    if (this.running) {
      this.running.isVoid = true;
      this.running.abort.abort();
    }
    const version = this.state.release?.version;
    // Forgotten so that an automatic check can show the same version again once the day is over.
    this.notified = undefined;
    const choice = action === 'skip' ? { skipped: version } : { snoozed: version, remindAfter: Date.now() + 24 * HOUR };
    if (await this.prefer(version === undefined ? {} : choice)) this.emit({ visible: false });
  }

  /** Answers whether the choice was saved; else it doesn't hold. */
  private async prefer(choice: { [Name in keyof UpdatePreferences]: UpdatePreferences[Name] | undefined }) {
    const save = async () => this.save({ ...this.preferences, ...choice } as UpdatePreferences).then(() => true);
    // Preferences written by a newer version are never overwritten: the choice is refused before
    // save is tried.
    const isSaved = !this.isOfNewerVersion && (await save().catch(() => false));
    if (!isSaved) this.emit({ error: 'preferences-failed' });
    return isSaved;
  }

  private async save(preferences: UpdatePreferences): Promise<void> {
    const before = this.preferences;
    // Changed before the writing, so that a save begun meanwhile builds on this one. If the
    // writing fails, the earlier preferences are put back and the caller gets the error.
    this.preferences = preferences;
    try {
      const stored = JSON.stringify({ version: VERSION, ...preferences });
      // For a newer file this writes nothing and doesn't fail, so a download still succeeds but
      // isn't remembered after a restart.
      if (!this.isOfNewerVersion) await writeFileAtomicQueued(this.preferencesPath, stored);
    } catch (error) {
      this.preferences = before;
      throw error;
    }
  }

  private get preferencesPath(): string {
    return join(this.options.directory, 'preferences.json');
  }

  private downloadPath(directory: string, { file }: ReleaseManifest): string {
    return join(this.options.directory, 'downloads', directory, file);
  }

  /** A field without a value is cleared. */
  private emit(changes: Changes<UpdateState>): UpdateState {
    if (this.isDisposed) return this.state;
    this.state = changed(this.state, changes);
    this.options.onState(this.state);
    return this.state;
  }
}

class Cancelled extends Error {}

function installerMode({ platform, portable, origins }: UpdateCheckerOptions): UpdateState['installerMode'] {
  // Comes first because without origins no platform can be served; check then answers with an
  // error and asks no server.
  if (origins.length === 0) return 'unsupported';
  if (platform === 'darwin') return 'disk-image';
  if (platform === 'win32') return portable ? 'portable' : 'installer';
  return 'unsupported';
}
