/*
 * Describes what the updater reports: a snapshot holds the running version, the preferences,
 * optional release notes and one state. The state is a union told apart by `kind`, so a screen
 * picks its view by that field.
 */
import type { Locale } from "@corvane/localization/locales.ts";

export const updateChannels = ["stable", "beta"] as const;

/**
 * Derived from the array, so a channel added there widens this type too.
 */
export type UpdateChannel = (typeof updateChannels)[number];

export interface UpdatePreferences {
  readonly channel: UpdateChannel;
  readonly automaticChecks: boolean;
  readonly automaticDownloads: boolean;
}

/**
 * Narrow by `kind` before reading other fields: a version exists from "available" on but not in
 * "failed", which has a reason instead.
 */
export type DesktopUpdateState =
  | { readonly kind: "idle" | "checking" }
  | { readonly kind: "up-to-date"; readonly checkedAt: string }
  | {
      readonly kind: "available" | "ready" | "installing" | "restarting" | "rolled-back";
      readonly version: string;
    }
  /** The progress is a percentage. */
  | { readonly kind: "downloading"; readonly version: string; readonly progress: number }
  | { readonly kind: "failed"; readonly reason: string; readonly rollbackAllowed: boolean };

/** What an installation would end. */
export interface InterruptedWork {
  /** The names of conversations in which an answer is under way. */
  readonly answers: readonly string[];
  /** How many runs this computer executes. */
  readonly runs: number;
  readonly meeting: boolean;
  readonly recording: boolean;
}

export interface UpdateReleaseText {
  readonly title: string;
  readonly summary: string;
  readonly details: string;
}

export interface UpdateReleaseNotes {
  readonly version: string;
  readonly publishedAt?: string;
  /**
   * A text is required for every locale, so adding a locale makes notes without it fail to
   * compile.
   */
  readonly locales: Readonly<Record<Locale, UpdateReleaseText>>;
}

export interface DesktopUpdateSnapshot {
  readonly currentVersion: string;
  readonly preferences: UpdatePreferences;
  readonly currentReleaseNotes?: UpdateReleaseNotes;
  /** Of the offered version. */
  readonly latestReleaseNotes?: UpdateReleaseNotes;
  readonly lastCheckedAt?: string;
  readonly state: DesktopUpdateState;
}
