import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { textOf } from "@corvane/client-sdk/validation/values.ts";

const isSystemErrorCode = textOf(/^[A-Z][A-Z0-9_]{0,39}$/);

export interface UpdateInstallerDetails<Launch = unknown> {
  readonly exitCode?: number | null | undefined;
  readonly systemError?: unknown;
  readonly launcherPid?: number | undefined;
  /** How the Windows launcher was started. */
  readonly helperLaunch?: Launch | undefined;
}

export interface UpdateInstallerDiagnostic<Launch = unknown> {
  readonly cause: string;
  readonly exitCode?: number;
  readonly systemErrorCode?: string;
  readonly launcherPid?: number;
  readonly helperLaunch?: Launch;
}

/** The hand-off to the installer failed. Of a system error only its code is kept: its text names paths. */
export class UpdateInstallerError<Launch = unknown> extends Error {
  declare readonly cause: string;
  readonly diagnostic: UpdateInstallerDiagnostic<Launch>;

  constructor(cause: string, details: UpdateInstallerDetails<Launch> = {}) {
    const launched = cause !== "launcher-start-failed";
    super(launched ? "UPDATE_INSTALLER_HANDOFF_FAILED" : "UPDATE_INSTALLER_LAUNCH_FAILED", { cause });
    const { exitCode, systemError, launcherPid, helperLaunch } = details;
    const systemErrorCode = failureField(systemError, "code");
    this.diagnostic = {
      cause,
      ...(typeof exitCode === "number" ? { exitCode } : {}),
      ...(isSystemErrorCode(systemErrorCode) ? { systemErrorCode } : {}),
      ...(launcherPid === undefined ? {} : { launcherPid }),
      ...(helperLaunch === undefined ? {} : { helperLaunch }),
    };
  }
}

const failureKeys = new Map([
  ["UPDATE_DOWNLOAD_PROXY_CONNECTION_FAILED", "desktop.settings.updateFailure.proxyConnection"],
  ["UPDATE_DOWNLOAD_FAILED", "desktop.settings.updateFailure.download"],
  ["UPDATE_INSTALLER_HANDOFF_FAILED", "desktop.settings.updateError.installerHandoffFailed"],
  ["UPDATE_INSTALLER_LAUNCH_FAILED", "desktop.settings.updateError.installerLaunchFailed"],
]);

/** The message for a reason that every screen words alike. */
export const desktopUpdateFailureKey = (reason: string): string | undefined => failureKeys.get(reason);

const UPDATE_CODE = /^(?:Error invoking remote method 'updates:[a-z-]+': )?(?:Error: )?(UPDATE_[A-Z0-9_]+)$/;

/** The update code of a failure, which may come from another context and be no error there. */
export function desktopUpdateErrorCode(error: unknown): string | undefined {
  const message = failureField(error, "message");
  return typeof message === "string" ? UPDATE_CODE.exec(message)?.[1] : undefined;
}

const BARE_CODE = /^UPDATE_[A-Z0-9_]+$/;

/** Anything without a code could name paths or addresses. */
export const updateErrorCode = (failure: unknown, fallback = "UPDATE_CHECK_FAILED"): string =>
  failure instanceof Error && BARE_CODE.test(failure.message) ? failure.message : fallback;
