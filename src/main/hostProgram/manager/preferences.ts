/*
 * Checks the two host preferences and keeps them in memory in front of an optional store. The
 * first load fills the cache; saves run one at a time, and each writes the store before it
 * replaces the cache, so a failed write leaves the cached value alone. Without a store, the
 * defaults hold until the first save.
 */
import { isBoolean } from "@corvane/client-sdk/validation/values.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import {
  DEFAULT_DESKTOP_HOST_PREFERENCES,
  type DesktopHostPreferences,
} from "../../../shared/hostProgram/preferences.ts";

export interface DesktopHostPreferencesStore {
  load(): Promise<DesktopHostPreferences | undefined>;
  save(preferences: DesktopHostPreferences): Promise<void>;
}

/**
 * Both fields must be booleans: a value with autoStart alone is refused, not completed from the
 * defaults.
 */
export function normalizePreferences(
  value: Partial<DesktopHostPreferences> | undefined,
): DesktopHostPreferences {
  const { autoStart, autoStop } = value ?? {};
  if (!isBoolean(autoStart) || !isBoolean(autoStop)) throw new Error("DESKTOP_HOST_PREFERENCES_INVALID");
  return { autoStart, autoStop };
}

/** One manager's cache of the stored preferences. */
export class HostPreferences {
  readonly #store: DesktopHostPreferencesStore | undefined;
  readonly #saves = createSerialQueue();
  #cached: DesktopHostPreferences | undefined;

  constructor(store: DesktopHostPreferencesStore | undefined) {
    this.#store = store;
  }

  /** Does not wait for a save in progress. */
  async load(): Promise<DesktopHostPreferences> {
    if (this.#cached) return this.#cached;
    const stored = await this.#store?.load();
    // A save that finished meanwhile is newer than what was read.
    return (this.#cached ??= normalizePreferences(stored ?? DEFAULT_DESKTOP_HOST_PREFERENCES));
  }

  loadAfterSaves(): Promise<DesktopHostPreferences> {
    return this.#saves(() => this.load());
  }

  async save(preferences: DesktopHostPreferences): Promise<DesktopHostPreferences> {
    // Checked before queueing, so an invalid value touches neither store nor cache.
    const normalized = normalizePreferences(preferences);
    return this.#saves(async () => {
      await this.#store?.save(normalized);
      return (this.#cached = normalized);
    });
  }
}
