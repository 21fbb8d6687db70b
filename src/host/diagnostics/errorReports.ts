import type { ProductionErrorReport } from "@corvane/client-sdk/governance/productionLogs.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { waitFor } from "../../shared/async/waitFor.ts";
import { serviceToken, type DesktopHost } from "../lifecycle/host.ts";
import { recordDesktopError } from "./log.ts";

const TIMEOUT_MS = 2000;
const MAXIMUM_FRAMES = 16;

/**
 * Sends a report to the workspace's production log and returns its trace id. Given the session in which the
 * failure was seen, it refuses to report in another's name.
 */
export const productionErrorLog = serviceToken<
  (
    workspaceId: string,
    report: ProductionErrorReport,
    expected?: { readonly actorId: string; readonly tenantId: string },
  ) => Promise<string>
>("IPC_CAPABILITY_UNAVAILABLE");

/**
 * Logs the error, and reports its codes: administrators read them, and a message may quote what the member has written.
 * A report that takes longer goes on by itself.
 */
export async function reportProductionError(
  host: DesktopHost,
  workspaceId: string,
  code: string,
  error: unknown,
  route: string,
): Promise<void> {
  const { failure, codes } = recordDesktopError(code, error, { route, workspaceId });
  const sending = host.find(productionErrorLog)?.(workspaceId, {
    level: "ERROR",
    errorCode: code,
    // One invalid field would have the whole report refused.
    exceptionType: failure.type || "Error",
    message: codes.join(", ") || code,
    stack: failure.stack
      .map((frame) => toPlainText(frame).trim())
      .filter(Boolean)
      .slice(0, MAXIMUM_FRAMES),
    route,
  });
  if (sending) await waitFor(sending, TIMEOUT_MS);
}
