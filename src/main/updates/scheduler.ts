/*
 * Drives the updater from one timer: a first check soon after the start, then one per interval,
 * with growing waits after failures. Each run checks the stable channel, may download what it
 * finds, and sets the next timer when it settles. It installs nothing. The update's state and the
 * preferences in force live in the updater, so the decision to arm the timer asks it; the store
 * only keeps the preferences between starts.
 */
import { updateErrorCode } from "../../shared/updates/errors.ts";
import type { DesktopUpdateSnapshot, UpdatePreferences } from "../../shared/updates/types.ts";
import { checkUpdatePreferences, DEFAULT_UPDATE_PREFERENCES, type DesktopUpdater } from "./updater.ts";

const AUTOMATIC_UPDATE_RETRY_BASE_MS = 60_000;
const AUTOMATIC_UPDATE_RETRY_MAX_MS = 30 * 60_000;
const HOUR_MS = 60 * 60_000;

/** After these, the same installer would fail again at every start. */
const AUTOMATIC_UPDATE_BLOCKING_FAILURES = new Set([
  "UPDATE_APPLICATION_PATH_INVALID",
  "UPDATE_HOST_DRAIN_FAILED",
  "UPDATE_INSTALL_FAILED",
  "UPDATE_INSTALL_PERMISSION_REQUIRED",
  "UPDATE_INSTALL_PLATFORM_UNSUPPORTED",
  "UPDATE_INSTALLER_HANDOFF_FAILED",
  "UPDATE_INSTALLER_LAUNCH_FAILED",
  "UPDATE_RECOVERY_FAILED",
  "UPDATE_PREPARATION_TIMEOUT",
]);

/** An update is under way, or waits for the user. */
const OCCUPIED_STATES = new Set(["downloading", "ready", "installing", "restarting"]);

export interface UpdatePreferencesStore {
  load(): Promise<UpdatePreferences>;
  save(preferences: UpdatePreferences): Promise<void>;
}

export interface UpdateSchedulerOptions {
  readonly initialDelayMs?: number;
  readonly intervalMs?: number;
  readonly resumeThresholdMs?: number;
  readonly random?: () => number;
  readonly now?: () => number;
  readonly onAutomaticUpdateFailure?: (
    reason: string,
    consecutiveFailures: number,
    operation: "check" | "download",
  ) => void;
}

/**
 * Doubles the wait per failure and spreads it by up to a fifth either way. Three failures give
 * 60,000 * 2 ** 2 = 240,000 ms, so between 192,000 and 288,000. The cap applies again after the
 * jitter, which could lift 30 minutes to 36.
 */
export function automaticUpdateRetryDelay(consecutiveFailures: number, random = Math.random): number {
  const exponent = Math.min(20, Math.max(0, Math.trunc(consecutiveFailures) - 1));
  const base = Math.min(AUTOMATIC_UPDATE_RETRY_MAX_MS, AUTOMATIC_UPDATE_RETRY_BASE_MS * 2 ** exponent);
  const jitter = 0.8 + 0.4 * Math.min(1, Math.max(0, random()));
  return Math.min(AUTOMATIC_UPDATE_RETRY_MAX_MS, Math.max(1000, Math.round(base * jitter)));
}

/** Checks and downloads in the background, and keeps the user's update preferences. */
export class DesktopUpdateScheduler {
  readonly #updater: DesktopUpdater;
  readonly #store: UpdatePreferencesStore;
  readonly #options: UpdateSchedulerOptions;
  readonly #intervalMs: number;
  readonly #random: () => number;
  #timer: NodeJS.Timeout | undefined;
  /**
   * The run in progress, shared by the timer and `resume` so that they can't start two.
   */
  #run: Promise<void> | undefined;
  #isStarted = false;
  #failures = 0;

  constructor(updater: DesktopUpdater, store: UpdatePreferencesStore, options: UpdateSchedulerOptions = {}) {
    this.#updater = updater;
    this.#store = store;
    this.#options = options;
    this.#intervalMs = options.intervalMs ?? HOUR_MS;
    this.#random = options.random ?? Math.random;
  }

  /** Without `enabled` it only applies the preferences. */
  async start(enabled: boolean): Promise<DesktopUpdateSnapshot> {
    let preferences = DEFAULT_UPDATE_PREFERENCES;
    let isStored = false;
    try {
      preferences = await this.#store.load();
      // A stored beta channel counts as not stored, so the corrected preferences are written back.
      isStored = preferences.channel === "stable";
    } catch {
      // A damaged file must not keep the application from starting.
    }
    // Background updates never leave the stable channel.
    const applied: UpdatePreferences = { ...preferences, channel: "stable" };
    if (!isStored) await this.#store.save(applied).catch(() => undefined);
    // Must come before `#arm`, which reads `automaticChecks` from the updater.
    const snapshot = this.#updater.configure(applied);
    this.#failures = 0;
    this.#isStarted = enabled;
    const initialDelayMs = this.#options.initialDelayMs ?? 30_000;
    // With the defaults this falls between 30 and 60 seconds.
    this.#arm(initialDelayMs + Math.round(this.#random() * initialDelayMs));
    return snapshot;
  }

  stop(): void {
    // A run in flight goes on, but its final `#arm` finds the flag down and sets no timer.
    this.#isStarted = false;
    clearTimeout(this.#timer);
  }

  async configure(input: UpdatePreferences): Promise<DesktopUpdateSnapshot> {
    const preferences: UpdatePreferences = { ...checkUpdatePreferences(input), channel: "stable" };
    const previous = this.#updater.snapshot().preferences;
    // The updater goes first because it refuses while busy, and then nothing has been written.
    const snapshot = this.#updater.configure(preferences);
    try {
      await this.#store.save(preferences);
    } catch (failure) {
      try {
        this.#updater.configure(previous);
      } catch {
        // Something has begun meanwhile; the next start reads the stored ones.
      }
      throw failure;
    }
    this.#failures = 0;
    // Also takes the old timer away when automatic checks were switched off.
    this.#arm(this.#intervalMs);
    return snapshot;
  }

  /** The machine has woken up. */
  resume(): Promise<void> | undefined {
    if (!this.#isActive()) return undefined;
    const { resumeThresholdMs = HOUR_MS, now = Date.now } = this.#options;
    const { lastCheckedAt } = this.#updater.snapshot();
    const isRecent = lastCheckedAt !== undefined && now() - Date.parse(lastCheckedAt) < resumeThresholdMs;
    return isRecent ? undefined : this.runAutomaticCheck();
  }

  runAutomaticCheck(): Promise<void> {
    this.#run ??= this.performAutomaticCheck().finally(() => {
      // Without this, the next firing would get the settled promise and check nothing.
      this.#run = undefined;
      const delay =
        this.#failures === 0 ? this.#intervalMs : automaticUpdateRetryDelay(this.#failures, this.#random);
      // A custom interval shorter than the retry wait wins.
      this.#arm(Math.min(delay, this.#intervalMs));
    });
    return this.#run;
  }

  async performAutomaticCheck(): Promise<void> {
    if (this.#isBlocked()) return;
    if (OCCUPIED_STATES.has(this.#updater.state.kind)) {
      this.#failures = 0;
      return;
    }
    let operation: "check" | "download" = "check";
    try {
      // Rejects on failure even in automatic mode, which is how failures get counted here.
      const { kind } = await this.#updater.check("stable", "automatic");
      if (kind === "available" && this.#updater.snapshot().preferences.automaticDownloads) {
        operation = "download";
        await this.#updater.download("automatic");
      }
      this.#failures = 0;
    } catch (failure) {
      this.#failures += 1;
      this.#options.onAutomaticUpdateFailure?.(updateErrorCode(failure), this.#failures, operation);
    }
  }

  /**
   * Lasts until the updater leaves that state, for example through an interactive check.
   */
  #isBlocked(): boolean {
    const { state } = this.#updater;
    return state.kind === "failed" && AUTOMATIC_UPDATE_BLOCKING_FAILURES.has(state.reason);
  }

  #isActive(): boolean {
    return this.#isStarted && this.#updater.snapshot().preferences.automaticChecks && !this.#isBlocked();
  }

  #arm(delayMs: number): void {
    clearTimeout(this.#timer);
    if (!this.#isActive()) return;
    this.#timer = setTimeout(() => void this.runAutomaticCheck(), delayMs);
    // A waiting check must not keep the process alive.
    this.#timer.unref();
  }
}
