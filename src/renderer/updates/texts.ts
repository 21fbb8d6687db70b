/*
 * Turns updater states, error codes and interrupted work into localized text, and a snapshot into
 * the model that the updates page draws. Codes go through desktopUpdateFailureKey first, then
 * through the maps here, and end at a default message, so an unknown code still gives a sentence.
 * Nothing here keeps state: locale and translator come in with each call.
 */
import type { Locale, MessageKey, Translate } from "@corvane/localization";
import type { ProductReleaseNotes, ProductUpdateModel } from "@corvane/product-ui/updates/model.ts";
import { desktopUpdateErrorCode, desktopUpdateFailureKey } from "../../shared/updates/errors.ts";
import type {
  DesktopUpdateSnapshot,
  DesktopUpdateState,
  InterruptedWork,
  UpdateReleaseNotes,
} from "../../shared/updates/types.ts";

/**
 * Last part of the message keys for a state: "rolled-back" leads to
 * desktop.settings.updateState.rolledBack. The satisfies clause makes a new kind without a name
 * fail to compile, and as const keeps the names literal, so that the keys built from them can be
 * type-checked.
 */
const STATE_NAMES = {
  idle: "idle",
  checking: "checking",
  "up-to-date": "upToDate",
  available: "available",
  downloading: "downloading",
  ready: "ready",
  installing: "installing",
  restarting: "restarting",
  failed: "failed",
  "rolled-back": "rolledBack",
} as const satisfies Record<DesktopUpdateState["kind"], string>;

/**
 * Consulted for a failed state only; updateErrorText doesn't look here. The keys are plain
 * strings, so the compiler won't notice a misspelt code, which would end at the default text.
 */
const failureKeys = new Map<string, MessageKey>([
  ["UPDATE_DOWNLOAD_INCOMPLETE", "desktop.settings.updateError.downloadIncomplete"],
  ["UPDATE_FILE_TOO_LARGE", "desktop.settings.updateError.fileTooLarge"],
  ["UPDATE_HASH_MISMATCH", "desktop.settings.updateFailure.hash"],
  ["UPDATE_FILE_INVALID", "desktop.settings.updateFailure.file"],
  ["UPDATE_APPLICATION_PATH_INVALID", "desktop.settings.updateError.applicationPathInvalid"],
  ["UPDATE_INSTALL_PERMISSION_REQUIRED", "desktop.settings.updateError.installPermissionRequired"],
  ["UPDATE_INSTALLER_FORMAT_DENIED", "desktop.settings.updateError.installerFormatDenied"],
  ["UPDATE_HOST_DRAIN_FAILED", "desktop.settings.updateFailure.hostDrain"],
  ["UPDATE_PREPARATION_TIMEOUT", "desktop.settings.updateFailure.preparationTimeout"],
  ["UPDATE_RECOVERY_FAILED", "desktop.settings.updateFailure.recovery"],
  ["UPDATE_INSTALL_FAILED", "desktop.settings.updateFailure.install"],
]);

/**
 * Serves both lookups: a refused request looks here, and so does a failed state whose reason isn't
 * in failureKeys.
 */
const errorKeys = new Map<string, MessageKey>([
  ["UPDATE_MANIFEST_URL_REQUIRED", "desktop.settings.updateError.manifestUrlRequired"],
  ["UPDATE_MANIFEST_URL_DENIED", "desktop.settings.updateError.manifestUrlDenied"],
  ["UPDATE_MANIFEST_FETCH_FAILED", "desktop.settings.updateError.manifestFetchFailed"],
  ["UPDATE_MANIFEST_INVALID", "desktop.settings.updateError.manifestInvalid"],
  ["UPDATE_DISABLED", "desktop.settings.updateError.disabled"],
  ["UPDATE_BUSY", "desktop.settings.updateError.busy"],
  ["UPDATE_CHANNEL_DENIED", "desktop.settings.updateError.channelDenied"],
  ["UPDATE_NOT_CHECKED", "desktop.settings.updateError.notChecked"],
  ["UPDATE_NOT_READY", "desktop.settings.updateError.notReady"],
  ["UPDATE_PREFERENCES_INVALID", "desktop.settings.updateError.preferencesInvalid"],
  ["UPDATE_ROLLBACK_DENIED", "desktop.settings.updateError.rollbackDenied"],
]);

/** Why the updater is in its failed state. */
export const updateFailureText = (reason: string, t: Translate): string =>
  t(
    (desktopUpdateFailureKey(reason) as MessageKey | undefined) ??
      failureKeys.get(reason) ??
      errorKeys.get(reason) ??
      "desktop.settings.updateFailure.default",
  );

/** Why a request was refused. */
export function updateErrorText(error: unknown, t: Translate): string {
  // The code is found even inside the wrapping of a remote call: "Error invoking remote method
  // 'updates:check': Error: UPDATE_MANIFEST_FETCH_FAILED" yields the text for a manifest that
  // couldn't be fetched.
  const code = desktopUpdateErrorCode(error) ?? "";
  return t(
    (desktopUpdateFailureKey(code) as MessageKey | undefined) ??
      errorKeys.get(code) ??
      "desktop.settings.updateError.default",
  );
}

/** The updater keeps the offer, and what has arrived of its installer. */
export const hasFailedDownload = (state: DesktopUpdateState): boolean =>
  state.kind === "failed" &&
  (state.reason.startsWith("UPDATE_DOWNLOAD_") ||
    ["UPDATE_HASH_MISMATCH", "UPDATE_FILE_INVALID"].includes(state.reason));

/**
 * A failed state is described by its reason, set into a longer sentence when a rollback is
 * allowed. Returning early also narrows the type, so the key below is never built for "failed".
 */
function description(state: DesktopUpdateState, t: Translate): string {
  if (state.kind === "failed") {
    const reason = updateFailureText(state.reason, t);
    return state.rollbackAllowed
      ? t("desktop.settings.updateDescription.failedRollback", { reason })
      : reason;
  }
  const key = `desktop.settings.updateDescription.${STATE_NAMES[state.kind]}` as const;
  // One call serves the states with and without a version: downloading 2.0.0 uses
  // updateDescription.downloading with version 2.0.0.
  return t(key, { version: "version" in state ? state.version : "" });
}

/**
 * Answers beyond this number are counted instead of named.
 */
const MAX_NAMED = 5;

/**
 * An empty result means that nothing would be interrupted, and useInterruptionConsent then asks no
 * question. A new kind of work therefore needs a line here, or it would be ended without a word.
 */
export function interruptedWorkTexts(
  { answers, runs, meeting, recording }: InterruptedWork,
  t: Translate,
): string[] {
  // With 7 answers this is 2: five titles, then one line that counts 2 more. With 5 or fewer it is
  // zero or negative, and that line is left out.
  const more = answers.length - MAX_NAMED;
  return [
    ...answers.slice(0, MAX_NAMED).map((title) => t("desktop.settings.updateInterrupts.answer", { title })),
    ...(more > 0 ? [t("desktop.settings.updateInterrupts.more", { count: more })] : []),
    ...(runs > 0 ? [t("desktop.settings.updateInterrupts.runs", { count: runs })] : []),
    ...(meeting ? [t("desktop.settings.updateInterrupts.meeting")] : []),
    ...(recording ? [t("desktop.settings.updateInterrupts.recording")] : []),
  ];
}

/**
 * Lifts the texts of one locale to the top level beside the version. An unknown publication date
 * leaves the field out rather than setting it to undefined.
 */
const productReleaseNotes = (
  { locales, publishedAt, version }: UpdateReleaseNotes,
  locale: Locale,
): ProductReleaseNotes => ({
  version,
  ...(publishedAt === undefined ? {} : { publishedAt }),
  ...locales[locale],
});

/**
 * Fields that don't apply to the current state are left out of the model: progress exists only
 * while downloading, and targetVersion only for states that carry a version. The flags are always
 * present, and rollbackAllowed is false outside the failed state.
 */
export function productUpdateViewModel(
  snapshot: DesktopUpdateSnapshot,
  locale: Locale,
  t: Translate,
): ProductUpdateModel {
  const { currentReleaseNotes, currentVersion, lastCheckedAt, latestReleaseNotes, preferences, state } =
    snapshot;
  return {
    automaticChecks: preferences.automaticChecks,
    automaticDownloads: preferences.automaticDownloads,
    currentVersion,
    ...(currentReleaseNotes && { currentReleaseNotes: productReleaseNotes(currentReleaseNotes, locale) }),
    description: description(state, t),
    ...(latestReleaseNotes && { latestReleaseNotes: productReleaseNotes(latestReleaseNotes, locale) }),
    ...(lastCheckedAt !== undefined && { lastCheckedAt }),
    ...(state.kind === "downloading" && { progress: state.progress }),
    canRetryDownload: hasFailedDownload(state),
    rollbackAllowed: state.kind === "failed" && state.rollbackAllowed,
    stage: state.kind,
    ...("version" in state && { targetVersion: state.version }),
    title: t(`desktop.settings.updateState.${STATE_NAMES[state.kind]}`),
  };
}
