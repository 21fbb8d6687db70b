/*
 * Sends error reports to the control plane and searches the production logs. A report is compared
 * with the current session, checked field by field and rebuilt, and then sent; its receipt is
 * checked last. A failure after the sending therefore does not mean that the report was not
 * received.
 */
import { normalizeClientDiagnostic } from "@corvane/client-sdk/desensitization/diagnostics.ts";
import {
  toProductionLogPage,
  type CheckedProductionErrorReport,
  type ProductionErrorReport,
  type ProductionLogPage,
} from "@corvane/client-sdk/governance/productionLogs.ts";
import type { ProductionLogQuery } from "@corvane/client-sdk/governance/queries.ts";
import { PRODUCTION_LOG_LEVELS } from "@corvane/client-sdk/governance/vocabulary.ts";
import { isOneOf, isPlainText, isString } from "@corvane/client-sdk/validation/values.ts";
import { GOVERNANCE_SCOPE_DENIED, type GovernanceContext } from "./context.ts";

/**
 * A longer stack refuses the report; it is not shortened.
 */
const MAX_FRAMES = 16;

/** The session in which the reporter saw the failure. */
export interface ExpectedScope {
  readonly actorId: string;
  readonly tenantId: string;
}

/**
 * The declared `never` lets the compiler treat the checked values as narrowed after a call.
 */
function refuseReport(): never {
  throw new Error("DESKTOP_PRODUCTION_ERROR_INVALID");
}

/**
 * The length counts after trimming, and a value that is no string is refused like an empty one.
 * Line breaks and tabs pass, but an escape character does not.
 */
function boundedDiagnosticText(value: unknown, maximum: number): string {
  const text = isString(value) ? value.trim() : "";
  return text !== "" && text.length <= maximum && isPlainText(text) ? text : refuseReport();
}

function normalizeProductionError(report: ProductionErrorReport): CheckedProductionErrorReport {
  const { level, stack, diagnostic } = report;
  if (!isOneOf(level, PRODUCTION_LOG_LEVELS)) refuseReport();
  const errorCode = boundedDiagnosticText(report.errorCode, 128);
  // "RUN_FAILED" passes, and "1_FAILED" does not, because the first character must be a letter.
  if (!/^[A-Za-z][A-Za-z0-9._:-]*$/.test(errorCode)) refuseReport();
  if (!Array.isArray(stack) || stack.length > MAX_FRAMES) refuseReport();
  // Built from named fields, so other members of the report are not sent.
  return {
    level,
    errorCode,
    exceptionType: boundedDiagnosticText(report.exceptionType, 512),
    message: boundedDiagnosticText(report.message, 8192),
    stack: stack.map((frame) => boundedDiagnosticText(frame, 1024)),
    route: boundedDiagnosticText(report.route, 512),
    ...(diagnostic !== undefined && { diagnostic: normalizeClientDiagnostic(diagnostic) }),
  };
}

/**
 * " abc-1 " is returned as "abc-1", while "not_one" is refused for its underscore.
 */
function productionTraceId(value: unknown): string {
  const traceId = boundedDiagnosticText(value, 64);
  if (!/^[A-Za-z0-9-]+$/.test(traceId)) throw new Error("DESKTOP_PRODUCTION_ERROR_RESPONSE_INVALID");
  return traceId;
}

/** Sends one report, or nothing when a field breaks its bounds. Returns the trace id. */
export async function reportProductionError(
  { api, actorId, tenantId }: GovernanceContext,
  report: ProductionErrorReport,
  expected?: ExpectedScope,
): Promise<string> {
  // The user may have switched accounts since the failure, and the report would then be sent under
  // the wrong actor or tenant.
  if (expected && (expected.actorId !== actorId || expected.tenantId !== tenantId))
    throw new Error(GOVERNANCE_SCOPE_DENIED);
  const checked = normalizeProductionError(report);
  const receipt = await api.reportWorkspaceClientErrorV1(checked);
  const { diagnostic } = checked;
  // A report with a diagnostic counts as delivered only when the receipt confirms that it was
  // stored, under the same operation id.
  if (diagnostic && (receipt.persisted !== true || receipt.operationId !== diagnostic.operationId))
    throw new Error("CLIENT_DIAGNOSTIC_NOT_PERSISTED");
  return productionTraceId(receipt.traceId);
}

export const searchProductionLogs = async (
  { api }: GovernanceContext,
  query: ProductionLogQuery,
): Promise<ProductionLogPage> => toProductionLogPage(await api.searchWorkspaceProductionLogsV1(query));
