/*
 * Holds the state of one update and moves it from check through download and installation to
 * restart, failure or rollback. Each operation claims a busy flag, calls the port, and enters its
 * next state, which is told to the subscribers. A check leaves a manifest that the download needs;
 * the download leaves a verified file that the installation needs. Installation runs a preparation
 * hook, hands over, and runs a recovery hook if either step fails. Interactive and automatic calls
 * differ in what a failure does to the state.
 */
import { compareVersions, parseVersion } from "@corvane/client-sdk/text/versions.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import {
  updateChannels,
  type DesktopUpdateSnapshot,
  type DesktopUpdateState,
  type UpdateChannel,
  type UpdatePreferences,
} from "../../shared/updates/types.ts";
import {
  updateErrorCode,
  UpdateInstallerError,
  type UpdateInstallerDiagnostic,
} from "../../shared/updates/errors.ts";
import { withUpdateDeadline } from "./deadline.ts";
import { checkUpdateManifest, offeredReleaseNotes, type UpdateManifest } from "./manifest.ts";

/** All that touches the network, the disk and the system. Its failures carry update codes. */
export interface UpdatePort {
  fetchManifest(channel: UpdateChannel): Promise<UpdateManifest>;
  /**
   * `onProgress` takes 0 to 100 and throws outside that range. The digest returned is compared
   * with the manifest's before the file may be installed.
   */
  download(
    manifest: UpdateManifest,
    onProgress: (percentage: number) => void,
  ): Promise<{ readonly file: string; readonly sha256: string }>;
  /** Resolves once another process has taken over and this one is about to end. */
  install(file: string, version: string): Promise<void>;
  rollback(version: string): Promise<void>;
}

/**
 * `durationMs` is absent when a stage starts; `reason` comes only with a failure, and
 * `installerFailure` only if the installer's own error caused it.
 */
export interface UpdateInstallEvent {
  readonly stage: "preparation" | "handoff" | "recovery";
  readonly status: "started" | "completed" | "failed";
  readonly version: string;
  readonly reason?: string;
  readonly durationMs?: number;
  readonly installerFailure?: UpdateInstallerDiagnostic;
}

export interface DesktopUpdaterOptions {
  readonly currentVersion: string;
  readonly rollbackVersion?: string;
  readonly preferences?: UpdatePreferences;
  readonly now?: () => Date;
  readonly enabled?: boolean;
  readonly beforeInstall?: (signal: AbortSignal) => Promise<void>;
  readonly recoverAfterInstallFailure?: (signal: AbortSignal) => Promise<void>;
  readonly installPreparationTimeoutMs?: number;
  readonly installRecoveryTimeoutMs?: number;
  readonly onInstallEvent?: (event: UpdateInstallEvent) => void;
}

/** A background run keeps its passing failures to itself. */
export type UpdateMode = "interactive" | "automatic";

type Listener = (snapshot: DesktopUpdateSnapshot) => void;

export const DEFAULT_UPDATE_PREFERENCES: UpdatePreferences = {
  channel: "stable",
  automaticChecks: true,
  automaticDownloads: true,
};

/**
 * Failures that may pass by themselves. A background run that meets one leaves the state as it was
 * or returns to the offer; other codes end in the failed state.
 */
const AUTOMATIC_RETRYABLE_CHECK_FAILURES = new Set(["UPDATE_CHECK_FAILED", "UPDATE_MANIFEST_FETCH_FAILED"]);
const AUTOMATIC_RETRYABLE_DOWNLOAD_FAILURES = new Set([
  "UPDATE_DOWNLOAD_FAILED",
  "UPDATE_DOWNLOAD_PROXY_CONNECTION_FAILED",
  "UPDATE_DOWNLOAD_INCOMPLETE",
]);

function requireVersion(version: string): string {
  if (!parseVersion(version)) throw new Error("UPDATE_MANIFEST_INVALID");
  return version;
}

/**
 * Checks at run time what the type only promises, and returns a copy with just the three known
 * fields.
 */
export function checkUpdatePreferences(preferences: UpdatePreferences): UpdatePreferences {
  const { channel, automaticChecks, automaticDownloads } = preferences;
  const isValid =
    isOneOf(channel, updateChannels) &&
    typeof automaticChecks === "boolean" &&
    typeof automaticDownloads === "boolean";
  if (!isValid) throw new Error("UPDATE_PREFERENCES_INVALID");
  return { channel, automaticChecks, automaticDownloads };
}

/** The one owner of the update's state. Operations never overlap or queue: a second one is refused. */
export class DesktopUpdater {
  readonly #port: UpdatePort;
  readonly #options: DesktopUpdaterOptions;
  readonly #now: () => Date;
  readonly #listeners = new Set<Listener>();
  #preferences: UpdatePreferences;
  #state: DesktopUpdateState = { kind: "idle" };
  #notes: Pick<DesktopUpdateSnapshot, "currentReleaseNotes" | "latestReleaseNotes"> = {};
  #lastCheckedAt: string | undefined;
  /** The newer version on offer, and its verified installer. */
  #manifest: UpdateManifest | undefined;
  #downloadedFile: string | undefined;
  /**
   * Outlives a failed download, so that a new attempt at the same installer can start from the
   * percentage shown last.
   */
  #lastProgress = { identity: "", percentage: 0 };
  #isBusy = false;
  /**
   * The running check, kept so that a second caller for the same channel gets its result.
   */
  #check: { readonly channel: string; readonly result: Promise<DesktopUpdateState> } | undefined;

  constructor(port: UpdatePort, options: DesktopUpdaterOptions) {
    const { currentVersion, rollbackVersion, preferences = DEFAULT_UPDATE_PREFERENCES, now } = options;
    requireVersion(currentVersion);
    // Equal versions pass, newer ones don't: at 1.2.3 a rollback to 1.2.2 or 1.2.3 is accepted,
    // one to 1.3.0 throws.
    if (
      rollbackVersion !== undefined &&
      compareVersions(requireVersion(rollbackVersion), currentVersion) > 0
    ) {
      throw new Error("UPDATE_ROLLBACK_VERSION_INVALID");
    }
    this.#port = port;
    this.#options = options;
    this.#preferences = preferences;
    this.#now = now ?? (() => new Date());
  }

  get state(): DesktopUpdateState {
    return this.#state;
  }

  snapshot(): DesktopUpdateSnapshot {
    return present({
      currentVersion: this.#options.currentVersion,
      preferences: this.#preferences,
      ...this.#notes,
      lastCheckedAt: this.#lastCheckedAt,
      state: this.#state,
    }) as DesktopUpdateSnapshot;
  }

  configure(preferences: UpdatePreferences): DesktopUpdateSnapshot {
    if (this.#isBusy) throw new Error("UPDATE_BUSY");
    this.#preferences = checkUpdatePreferences(preferences);
    this.#notify();
    return this.snapshot();
  }

  subscribe(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async check(channel: string, mode: UpdateMode = "interactive"): Promise<DesktopUpdateState> {
    this.#requireEnabled();
    if (!isOneOf(channel, updateChannels)) throw new Error("UPDATE_CHANNEL_DENIED");
    // Tested before the busy flag, which the running check holds itself. The joining caller's mode
    // has no effect; the first caller's decides.
    if (this.#check) {
      if (this.#check.channel !== channel) throw new Error("UPDATE_BUSY");
      return this.#check.result;
    }
    const result = this.#exclusively(() => this.#performCheck(channel, mode));
    const check = { channel, result };
    this.#check = check;
    try {
      return await result;
    } finally {
      // Emptied after success and failure alike, or later checks would get the settled result for
      // good.
      if (this.#check === check) this.#check = undefined;
    }
  }

  async download(mode: UpdateMode = "interactive"): Promise<DesktopUpdateState> {
    this.#requireEnabled();
    // The manifest is looked up inside the exclusive part, so during a check the answer is busy,
    // not unchecked.
    return this.#exclusively(() => this.#performDownload(this.#requireManifest(), mode));
  }

  async install(): Promise<DesktopUpdateState> {
    this.#requireEnabled();
    return this.#exclusively(() => {
      const { version } = this.#requireManifest();
      const file = this.#downloadedFile;
      // The file alone isn't enough: after a failed installation it is still there, but the state
      // demands a new download.
      if (file === undefined || this.#state.kind !== "ready") throw new Error("UPDATE_NOT_READY");
      return this.#performInstall(file, version);
    });
  }

  async rollback(): Promise<DesktopUpdateState> {
    this.#requireEnabled();
    return this.#exclusively(async () => {
      const version = this.#options.rollbackVersion;
      const isAllowed = this.#state.kind === "failed" && this.#state.rollbackAllowed;
      if (!isAllowed || version === undefined) throw new Error("UPDATE_ROLLBACK_DENIED");
      await this.#port.rollback(version);
      // After a rollback, the dropped offer can't be installed without a new check.
      this.#forgetOffer();
      return this.#enter({ kind: "rolled-back", version });
    });
  }

  /** For what an earlier process has left to report. */
  fail(reason: string): void {
    // Only a failure reported while restarting can allow a rollback here, and only with a version
    // to return to.
    const rollbackAllowed = this.#state.kind === "restarting" && this.#options.rollbackVersion !== undefined;
    this.#enter({ kind: "failed", reason, rollbackAllowed });
  }

  #requireEnabled(): void {
    if (this.#options.enabled === false) throw new Error("UPDATE_DISABLED");
  }

  #requireManifest(): UpdateManifest {
    if (!this.#manifest) throw new Error("UPDATE_NOT_CHECKED");
    return this.#manifest;
  }

  async #exclusively<Result>(operation: () => Promise<Result>): Promise<Result> {
    // No wait lies between the test and the claim, so two calls can't both pass.
    if (this.#isBusy) throw new Error("UPDATE_BUSY");
    this.#isBusy = true;
    try {
      return await operation();
    } finally {
      this.#isBusy = false;
    }
  }

  #enter(state: DesktopUpdateState): DesktopUpdateState {
    this.#state = state;
    this.#notify();
    return state;
  }

  #fail(reason: string, rollbackAllowed = false): DesktopUpdateState {
    return this.#enter({ kind: "failed", reason, rollbackAllowed });
  }

  /**
   * Listeners run synchronously, often inside an operation; one that starts another operation then
   * is refused as busy.
   */
  #notify(): void {
    const snapshot = this.snapshot();
    for (const listener of this.#listeners) listener(snapshot);
  }

  #forgetOffer(): void {
    // Both go together: a file must not outlive the manifest that its digest was checked against.
    this.#manifest = undefined;
    this.#downloadedFile = undefined;
  }

  async #performCheck(channel: UpdateChannel, mode: UpdateMode): Promise<DesktopUpdateState> {
    const { currentVersion } = this.#options;
    this.#preferences = { ...this.#preferences, channel };
    // The old offer goes before an interactive fetch. An automatic one keeps it, and a ready file,
    // until the new manifest has passed its checks.
    if (mode === "interactive") {
      this.#forgetOffer();
      this.#enter({ kind: "checking" });
    }
    let manifest: UpdateManifest;
    try {
      manifest = await this.#port.fetchManifest(channel);
      checkUpdateManifest(manifest, channel, currentVersion);
    } catch (failure) {
      const reason = updateErrorCode(failure);
      // A passing background failure leaves `lastCheckedAt` untouched too, so the scheduler sees
      // that a check is still due. The error is thrown in both modes.
      if (mode === "interactive" || !AUTOMATIC_RETRYABLE_CHECK_FAILURES.has(reason)) {
        this.#lastCheckedAt = this.#now().toISOString();
        this.#fail(reason);
      }
      throw failure;
    }
    const checkedAt = (this.#lastCheckedAt = this.#now().toISOString());
    const { currentReleaseNotes, version } = manifest;
    // A ready file goes as well, even if the same version is offered again; the scheduler starts
    // no check in that state.
    this.#forgetOffer();
    // Equal and older versions are no update. Replacing the notes here also removes those of an
    // earlier offer.
    if (compareVersions(version, currentVersion) <= 0) {
      this.#notes = { currentReleaseNotes };
      return this.#enter({ kind: "up-to-date", checkedAt });
    }
    this.#notes = { currentReleaseNotes, latestReleaseNotes: offeredReleaseNotes(manifest) };
    this.#manifest = manifest;
    return this.#enter({ kind: "available", version });
  }

  async #performDownload(manifest: UpdateManifest, mode: UpdateMode): Promise<DesktopUpdateState> {
    const { version, sha256, size, assetUrl } = manifest;
    // Any change to these four makes it another installer, whose progress begins at 0. If the same
    // one stopped at 40, it enters at 40 again.
    const identity = JSON.stringify([version, sha256, size, assetUrl]);
    const enterDownloading = (progress: number) => {
      this.#lastProgress = { identity, percentage: progress };
      this.#enter({ kind: "downloading", version, progress });
    };
    enterDownloading(this.#lastProgress.identity === identity ? this.#lastProgress.percentage : 0);
    let downloaded: Awaited<ReturnType<UpdatePort["download"]>>;
    try {
      downloaded = await this.#port.download(manifest, (progress) => {
        // Written as a negation so that NaN fails too.
        if (!(progress >= 0 && progress <= 100)) throw new Error("UPDATE_PROGRESS_INVALID");
        enterDownloading(progress);
      });
    } catch (failure) {
      const reason = updateErrorCode(failure, "UPDATE_DOWNLOAD_FAILED");
      if (mode === "interactive" || !AUTOMATIC_RETRYABLE_DOWNLOAD_FAILURES.has(reason)) {
        return this.#fail(reason);
      }
      // Back to the offer, whose manifest is still held. The throw lets the scheduler count the
      // failure.
      this.#enter({ kind: "available", version });
      throw new Error(reason, { cause: failure });
    }
    if (downloaded.sha256.toLowerCase() !== sha256.toLowerCase()) return this.#fail("UPDATE_HASH_MISMATCH");
    if (downloaded.file.trim() === "") return this.#fail("UPDATE_FILE_INVALID");
    // Kept only once the digest has matched, which `install` relies on.
    this.#downloadedFile = downloaded.file;
    return this.#enter({ kind: "ready", version });
  }

  async #performInstall(file: string, version: string): Promise<DesktopUpdateState> {
    const { beforeInstall, installPreparationTimeoutMs = 60_000, rollbackVersion } = this.#options;
    this.#enter({ kind: "installing", version });
    try {
      // Nothing is handed over until the preparation is complete. Without a hook the stage still
      // runs and reports.
      await this.#stage("preparation", version, "UPDATE_INSTALL_FAILED", () =>
        withUpdateDeadline(
          async (signal) => beforeInstall?.(signal),
          installPreparationTimeoutMs,
          "UPDATE_PREPARATION_TIMEOUT",
        ),
      );
      await this.#stage("handoff", version, "UPDATE_INSTALL_FAILED", () => this.#port.install(file, version));
      return this.#enter({ kind: "restarting", version });
    } catch (failure) {
      // Runs after a failed preparation as well, since that may have stopped part of the services.
      const hasRecovered = await this.#recover(version);
      return hasRecovered
        ? this.#fail(updateErrorCode(failure, "UPDATE_INSTALL_FAILED"), rollbackVersion !== undefined)
        : this.#fail("UPDATE_RECOVERY_FAILED");
    }
  }

  /**
   * Without its services the desktop is worse off than without the update. The limit only ends what hangs: on a
   * busy computer they take long to start.
   */
  async #recover(version: string): Promise<boolean> {
    const { recoverAfterInstallFailure, installRecoveryTimeoutMs = 60_000 } = this.#options;
    const code = "UPDATE_RECOVERY_FAILED";
    const recovery = this.#stage("recovery", version, code, () =>
      withUpdateDeadline(
        async (signal) => recoverAfterInstallFailure?.(signal),
        installRecoveryTimeoutMs,
        code,
      ),
    );
    // Turns the outcome into a boolean, so that the caller goes on to enter a failed state either
    // way.
    return recovery.then(
      () => true,
      () => false,
    );
  }

  async #stage(
    stage: UpdateInstallEvent["stage"],
    version: string,
    fallbackCode: string,
    run: () => Promise<void>,
  ): Promise<void> {
    // A monotonic clock, so a change of the system time can't distort the duration.
    const start = performance.now();
    const report = (event: Pick<UpdateInstallEvent, "status" | "reason" | "installerFailure">) => {
      const duration =
        event.status === "started" ? {} : { durationMs: Math.round(performance.now() - start) };
      try {
        this.#options.onInstallEvent?.({ stage, version, ...event, ...duration });
      } catch {
        // Whoever watches an installation can't end it.
      }
    };
    report({ status: "started" });
    try {
      await run();
    } catch (failure) {
      // Spreading false adds no field, so other errors leave `installerFailure` out.
      const diagnostic = failure instanceof UpdateInstallerError && { installerFailure: failure.diagnostic };
      report({ status: "failed", reason: updateErrorCode(failure, fallbackCode), ...diagnostic });
      // The original error goes on, since the caller derives its own code from it.
      throw failure;
    }
    report({ status: "completed" });
  }
}
