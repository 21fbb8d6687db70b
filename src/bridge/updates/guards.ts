/*
 * Checks at runtime that an unknown value has the shape of an update snapshot, so that code behind
 * the guard can use it as the typed one. The snapshot check runs the release notes check on both
 * the current and the latest notes, and each stops at the first part that doesn't fit.
 */
import { supportedLocales } from "@corvane/localization/locales.ts";
import type { DesktopUpdateSnapshot } from "../../shared/updates/types.ts";
import { absentOr, isOneOf, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";

const updateKinds = [
  "idle",
  "checking",
  "up-to-date",
  "available",
  "downloading",
  "ready",
  "installing",
  "restarting",
  "failed",
  "rolled-back",
] as const;

function isUpdateReleaseNotes(value: unknown): boolean {
  if (!isRecord(value) || !isString(value["version"]) || !absentOr(isString)(value["publishedAt"]))
    return false;
  const locales = value["locales"];
  // Each supported locale must have its own record with all three texts. If one locale lacks only
  // its `summary`, the notes are refused, and the snapshot with them.
  return (
    isRecord(locales) &&
    supportedLocales.every((locale) => {
      const notes = locales[locale];
      return isRecord(notes) && ["title", "summary", "details"].every((key) => isString(notes[key]));
    })
  );
}

export function isUpdateSnapshot(value: unknown): value is DesktopUpdateSnapshot {
  if (!isRecord(value)) return false;
  const { preferences, state } = value;
  return (
    isString(value["currentVersion"]) &&
    isRecord(preferences) &&
    isOneOf(preferences["channel"], ["stable", "beta"]) &&
    typeof preferences["automaticChecks"] === "boolean" &&
    typeof preferences["automaticDownloads"] === "boolean" &&
    absentOr(isUpdateReleaseNotes)(value["currentReleaseNotes"]) &&
    absentOr(isUpdateReleaseNotes)(value["latestReleaseNotes"]) &&
    isRecord(state) &&
    isOneOf(state["kind"], updateKinds)
  );
}
