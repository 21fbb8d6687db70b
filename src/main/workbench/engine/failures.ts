import { waitForSettlement } from "../../../shared/async/waitFor.ts";
import type { WorkbenchErrorCode } from "@corvane/client-sdk/workbench/history.ts";
import { classifyWorkbenchExecutionFailure } from "../sessions/workbenchFailures.ts";
import type { StateUpdate } from "../records/history.ts";
import type { WorkbenchEngine } from "./state.ts";

const REPORT_TIMEOUT_MS = 2000;

export const hasMessage = (error: unknown, code: string): boolean =>
  error instanceof Error && error.message === code;

/** Never rejects: a report must not replace or hide the workbench's own error. */
export async function report(
  engine: WorkbenchEngine,
  workspaceId: string,
  code: string,
  error: unknown,
): Promise<void> {
  const reporter = engine.ports.errorReporter;
  if (!reporter) return;
  await waitForSettlement(
    Promise.resolve().then(() => reporter.report(workspaceId, code, error)),
    REPORT_TIMEOUT_MS,
  );
}

export function reportFailure(
  engine: WorkbenchEngine,
  workspaceId: string,
  source: WorkbenchErrorCode,
  error: unknown,
): Promise<void> {
  const area = source === "delegation" ? "AGENT_DELEGATION_EXECUTION" : source.toUpperCase();
  return report(engine, workspaceId, `WORKBENCH_${area}_FAILED`, error);
}

/** Reports a failure of the runtime and returns the state to record for it. */
export async function reportExecutionFailure(
  engine: WorkbenchEngine,
  workspaceId: string,
  error: unknown,
): Promise<StateUpdate> {
  const { message, code } = classifyWorkbenchExecutionFailure(error);
  await reportFailure(engine, workspaceId, code, error);
  return { state: "failed", kind: "error", message, code };
}

/** Whether the runtime has lost the session that it was asked to load. */
export function isAgenticSessionUnavailable(error: unknown, visited = new Set<Error>()): boolean {
  if (!(error instanceof Error) || visited.has(error)) return false;
  visited.add(error);
  const members: unknown[] = error instanceof AggregateError ? error.errors : [];
  return (
    /\bAGENTIC_SESSION_UNAVAILABLE\b/.test(error.message) ||
    [error.cause, ...members].some((each) => isAgenticSessionUnavailable(each, visited))
  );
}
