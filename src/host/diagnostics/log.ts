import path from "node:path";
import {
  recordClientError,
  recordWorkspaceMemberReadFailure,
  type ClientErrorEvent,
} from "@corvane/client-sdk/errors/clientErrors.ts";
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import {
  isRealtimeFailureCode,
  isRealtimeFailureDiagnostic,
  type RealtimeConnectionState,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { isFileSelectionDiagnostic } from "../../shared/files/fileSelection.ts";
import { JsonLinesFile } from "../files/jsonLines.ts";

/**
 * What went wrong on this desktop, for support to read: codes, counts and durations, never contents,
 * chosen paths or credentials. Nothing of it is sent anywhere, and no recorder ever fails its caller.
 */

const MAXIMUM_BYTES = 2 * 1024 * 1024;
const MAXIMUM_CONSOLE_LENGTH = 2000;

let file: JsonLinesFile | undefined;
let watchesProcess = false;

export interface DiagnosticContext {
  readonly route?: string;
  readonly workspaceId?: string;
}

const clientError = (code: string, failure: unknown, context: DiagnosticContext = {}) =>
  recordClientError(code, failure, { surface: "desktop", context: () => context });

/** Resolves once this record and all before it are written, or lost. */
export async function persistDesktopDiagnostic(event: object): Promise<void> {
  try {
    await file?.append(event);
  } catch {
    // Only this record is lost.
  }
}

export function recordDesktopError(
  code: string,
  failure: unknown,
  context?: DiagnosticContext,
): ClientErrorEvent {
  const event = clientError(code, failure, context);
  void persistDesktopDiagnostic(event);
  return event;
}

function watchProcess(): void {
  // A terminal that goes away before the host must not take it along.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
  process.on("unhandledRejection", (reason) => recordDesktopError("DESKTOP_UNHANDLED_REJECTION", reason));
  process.on("uncaughtExceptionMonitor", (failure) => {
    try {
      file?.appendAtOnce(clientError("DESKTOP_UNCAUGHT_EXCEPTION", failure));
    } catch {
      // The process ends with the failure itself.
    }
  });
}

export function configureDesktopDiagnostics(userDataRoot: string): void {
  file = new JsonLinesFile(path.join(userDataRoot, "diagnostics", "application.jsonl"), MAXIMUM_BYTES);
  if (!watchesProcess) watchProcess();
  watchesProcess = true;
}

export const desktopDiagnosticFile = (): string | undefined => file?.path;

/** For every control-plane client that the host makes. */
export const desktopTelemetryConfiguration = () => ({ onEvent: persistDesktopDiagnostic });

/** Levels: 2 is a warning, 3 an error. */
export function recordDesktopRendererConsole(level: number, message: string): void {
  if (level < 2) return;
  const code = level === 2 ? "DESKTOP_RENDERER_CONSOLE_WARNING" : "DESKTOP_RENDERER_CONSOLE_ERROR";
  recordDesktopError(code, redactSecrets(message).slice(0, MAXIMUM_CONSOLE_LENGTH));
}

export function recordDesktopProcessGone(
  code: string,
  { reason, exitCode }: { readonly reason: string; readonly exitCode: number },
  route?: string,
): void {
  const exitCodeHex = `0x${(exitCode >>> 0).toString(16).padStart(8, "0")}`;
  void persistDesktopDiagnostic({
    ...clientError(code, reason, route === undefined ? {} : { route }),
    processExit: { reason, exitCode, exitCodeHex },
  });
}

const operation = (kind: string) => ({
  schemaVersion: 1,
  occurredAt: new Date().toISOString(),
  surface: "desktop",
  kind,
});

export function recordDesktopWindowsGraphicsCompatibility(
  result: "default" | "software-rendering" | "probe-failed",
): Promise<void> {
  return persistDesktopDiagnostic({
    ...operation("windows.graphics-compatibility"),
    code: "DESKTOP_WINDOWS_GRAPHICS_COMPATIBILITY",
    result,
  });
}

export interface UpdateInstallFailure {
  readonly stage: string;
  readonly version: string;
  readonly durationMs?: number;
  readonly reason?: string;
  readonly installerFailure?: unknown;
}

export function recordDesktopUpdateInstallFailure(
  { stage, version, durationMs, reason, installerFailure }: UpdateInstallFailure,
  currentVersion: string,
  step: string | undefined,
): Promise<void> {
  return persistDesktopDiagnostic({
    ...clientError("DESKTOP_UPDATE_INSTALL_FAILED", reason ?? "UPDATE_INSTALL_FAILED"),
    updateInstall: { stage, step, currentVersion, targetVersion: version, durationMs, installerFailure },
  });
}

/** A read of members' names failed for pages, which go on without them. */
export function recordDesktopMemberReadFailure(failure: unknown, workspaceId: string, reason: string): void {
  const context = { workspaceId, route: `memberships:load-member-names/${reason}` };
  recordWorkspaceMemberReadFailure(failure, {
    surface: "desktop",
    context: () => context,
    onEvent: persistDesktopDiagnostic,
  });
}

export function recordDesktopFileSelection(event: unknown): void {
  if (!isFileSelectionDiagnostic(event)) return;
  const { operationId, source, phase, outcome, durationMs } = event;
  void persistDesktopDiagnostic({
    ...operation("file-selection"),
    operationId,
    source,
    phase,
    outcome,
    durationMs,
  });
}

/** Says why a workspace's realtime connection does without its first choice; a good one says nothing. */
export async function recordDesktopRealtimeFailure(
  workspaceId: string,
  { kind, transport, attempt, reason, ...state }: RealtimeConnectionState,
): Promise<void> {
  if (kind !== "fallback" && kind !== "degraded") return;
  const valid = (value: unknown) => (isRealtimeFailureDiagnostic(value) ? value : undefined);
  const diagnostic = valid(state.diagnostic);
  const initialDiagnostic = valid(state.initialDiagnostic);
  const message =
    diagnostic?.code ?? (isRealtimeFailureCode(reason) ? reason : "REALTIME_REASON_UNAVAILABLE");
  const code = kind === "fallback" ? "DESKTOP_REALTIME_FALLBACK" : "DESKTOP_REALTIME_DEGRADED";
  await persistDesktopDiagnostic({
    ...clientError(code, message, { workspaceId }),
    realtime: { transport, attempt, diagnostic, initialDiagnostic },
  });
}
