/*
 * Reduces whatever was thrown on the way to a brief to one failure with a code, a stage and
 * details. The classifier walks the error and the objects it wraps through a queue; for each,
 * codeOf picks a code string and classOf maps it, or failing that the error's name or validation
 * issues, to a known code. Code, stage, status and details gather in local variables along the
 * way, and some keep the outermost value while others take the last one seen. The HTTP status
 * decides only when no object gave a usable code.
 */
import { isCount, isOneOf, isRecord, isString, textOf, type ValueRecord } from "../validation/values.ts";

/** Every failure on the way to a brief, however deeply wrapped, is one of these codes and the stage it happened at. */
export const TODAY_BRIEF_FAILURE_CODES = [
  "AUTH_CHANGED",
  "PERMISSION_REVOKED",
  "USER_CANCELLED",
  "CONFIG_MISSING",
  "MODEL_NOT_CONFIGURED",
  "TIMEOUT",
  "RATE_LIMIT",
  "UPSTREAM_5XX",
  "TRUNCATED",
  "CONTENT_FILTERED",
  "JSON_PARSE",
  "SCHEMA",
  "ENUM",
  "FIELD_TYPE",
  "SEMANTIC_MISMATCH",
  "NO_NEW_TOPIC",
  "NO_CARD_CANDIDATE",
  "BUDGET_EXHAUSTED",
  "UNKNOWN",
] as const;

export type TodayBriefFailureCode = (typeof TODAY_BRIEF_FAILURE_CODES)[number];

/**
 * Matched exactly, case included. An entry here also lets a providerErrorCode win over the
 * failure's own code in codeOf.
 */
const ALIASES: ReadonlyMap<string, TodayBriefFailureCode> = new Map([
  ["AUTH_REQUIRED", "AUTH_CHANGED"],
  ["DESKTOP_AUTH_REQUIRED", "AUTH_CHANGED"],
  ["WORKBENCH_IDENTITY_CHANGED", "AUTH_CHANGED"],
  ["TODAY_BRIEF_LEASE_LOST", "AUTH_CHANGED"],
  ["TODAY_BRIEF_AUTH_REQUIRED", "AUTH_CHANGED"],
  ["TODAY_BRIEF_ACCESS_DENIED", "PERMISSION_REVOKED"],
  ["HOME_FOLDER_CONTENT_SCOPE_DENIED", "PERMISSION_REVOKED"],
  ["TODAY_BRIEF_WORKSPACE_SCOPE_DENIED", "PERMISSION_REVOKED"],
  ["MODEL_PROVIDER_MEMBER_DENIED", "PERMISSION_REVOKED"],
  ["MODEL_REQUIRED", "MODEL_NOT_CONFIGURED"],
  ["MODEL_NOT_AVAILABLE", "MODEL_NOT_CONFIGURED"],
  ["MODEL_PROVIDER_NOT_AVAILABLE", "MODEL_NOT_CONFIGURED"],
  ["TODAY_BRIEF_TIMEOUT", "TIMEOUT"],
  ["MODEL_PROVIDER_TIMEOUT", "TIMEOUT"],
  ["TODAY_BRIEF_SOURCE_TIMEOUT", "TIMEOUT"],
  ["TODAY_BRIEF_MODEL_TRUNCATED", "TRUNCATED"],
  ["MODEL_PROVIDER_OUTPUT_TRUNCATED", "TRUNCATED"],
  ["TODAY_BRIEF_MODEL_FILTERED", "CONTENT_FILTERED"],
  ["content_filter", "CONTENT_FILTERED"],
  ["content_policy_violation", "CONTENT_FILTERED"],
  ["TODAY_BRIEF_PLAYGROUND_INVALID", "SCHEMA"],
  ["TODAY_BRIEF_PLAYGROUND_CONTENT", "SCHEMA"],
  ["INVALID_SPEC", "SCHEMA"],
  ["TODAY_NEWS_SEARCH_CONTEXT_INVALID", "SCHEMA"],
  ["TODAY_NEWS_SEARCH_PLAN_INVALID", "SCHEMA"],
  ["TODAY_BRIEF_FACTS_INVALID", "SEMANTIC_MISMATCH"],
]);

const SOURCE_KINDS = ["conversation", "memory", "file", "task", "external-todo", "notification", "news"];
/**
 * As a sourceCode these say little, so an aliased code met in the walk replaces them.
 */
const GENERIC_CODES = ["GENERATION_FAILED", "TODAY_MOMENTS_REQUEST_FAILED"];
const TEXT_DETAILS = ["finishReason", "provider", "model", "receiptId", "cardId", "failureId"];
const NUMBER_DETAILS = [
  "inputTokens",
  "outputTokens",
  "reasoningTokens",
  "maxOutputTokens",
  "durationMs",
  "responseLength",
];

const isCode = textOf(/^[A-Z][A-Z0-9_]{2,79}$/);
const isFieldName = textOf(/^[A-Za-z][A-Za-z0-9_.-]{0,99}$/);
/**
 * Spaces don't match, so a sentence is dropped rather than copied into the details.
 */
const isSafeText = textOf(/^[A-Za-z0-9][A-Za-z0-9_.:@/-]{0,199}$/);
const isKnownCode = (code: string): code is TodayBriefFailureCode => isOneOf(code, TODAY_BRIEF_FAILURE_CODES);

/** Its message is the code. `details` hold nothing that a brief was written from. */
export class TodayBriefFailure extends Error {
  readonly code: TodayBriefFailureCode;
  readonly stage: string;
  readonly details: Readonly<Record<string, unknown>>;

  constructor(code: TodayBriefFailureCode, stage: string, details: ValueRecord = {}, cause?: unknown) {
    super(code, { cause });
    this.name = "TodayBriefFailure";
    this.code = code;
    this.stage = stage;
    this.details = details;
  }
}

/**
 * Mixed issues, or none, give SCHEMA: one invalid_value beside one invalid_type is neither ENUM
 * nor FIELD_TYPE.
 */
function schemaClass(issues: readonly unknown[]): TodayBriefFailureCode {
  const all = (code: string) =>
    issues.length > 0 && issues.every((issue) => isRecord(issue) && issue["code"] === code);
  if (all("invalid_value")) return "ENUM";
  return all("invalid_type") ? "FIELD_TYPE" : "SCHEMA";
}

/**
 * The order matters: a code that is known or aliased beats the error's name, and the name beats
 * its issues.
 */
function classOf(failure: ValueRecord, code: string): TodayBriefFailureCode | undefined {
  if (isKnownCode(code)) return code;
  const alias = ALIASES.get(code);
  if (alias) return alias;
  if (failure["name"] === "TimeoutError") return "TIMEOUT";
  if (failure["name"] === "AbortError") return "USER_CANCELLED";
  if (failure instanceof SyntaxError || failure["name"] === "SyntaxError") return "JSON_PARSE";
  return Array.isArray(failure["issues"]) ? schemaClass(failure["issues"]) : undefined;
}

function codeOf({ providerErrorCode, code, message }: ValueRecord): string {
  if (isString(providerErrorCode) && ALIASES.has(providerErrorCode)) return providerErrorCode;
  // The message may itself be a code, as in TodayBriefFailure. A numeric code, such as the one a
  // DOMException carries, is passed over.
  return [code, message].find(isString) ?? "";
}

/** What the check of a batch of shared facts says of those that it refused. */
function sharedFactsDetails(failure: ValueRecord, code: string): ValueRecord {
  const keysOf = (value: unknown) => (isRecord(value) ? Object.keys(value) : []);
  // The first rejected reason shaped like a code wins; the failure's own code is the fallback.
  const reason = [...keysOf(failure["rejectedReasons"]), code].find(isCode);
  const kinds = keysOf(failure["rejectedSourceKinds"]).filter((kind) => SOURCE_KINDS.includes(kind));
  return {
    ...(reason !== undefined && { reason }),
    ...(kinds.length > 0 && { sourceKind: kinds.length === 1 ? kinds[0] : "mixed" }),
  };
}

/** Walks the failure and everything it wraps, breadth first; the first that fits decides. */
export function classifyTodayBriefFailure(error: unknown, stage = "unknown"): TodayBriefFailure {
  const queue = [error];
  const visited = new Set<unknown>();
  let details: ValueRecord = {};
  let found: TodayBriefFailureCode | undefined;
  let status: number | undefined;
  let retryAfterMs: number | undefined;
  for (let index = 0; index < queue.length; index += 1) {
    const next = queue[index];
    // Causes can form a cycle, so each object is read once. A thrown string or null is skipped and
    // ends as UNKNOWN with the stage passed in.
    if (typeof next !== "object" || next === null || visited.has(next)) continue;
    visited.add(next);
    const failure = next as ValueRecord;
    queue.push(failure["cause"], failure["error"]);
    // The last stage met wins, so a wrapped failure's stage replaces its wrapper's.
    if (isString(failure["stage"]) && failure["stage"] !== "unknown") stage = failure["stage"];
    if (typeof failure["details"] === "object" && failure["details"] !== null) {
      // Spreading makes a new object, so the assignments below don't write into the failure's own
      // details.
      details = { ...details, ...failure["details"] };
      queue.push(failure["details"]);
    }

    const code = codeOf(failure);
    // Keeps the outermost code that isn't one of ours.
    if (isCode(code) && !isKnownCode(code)) details["sourceCode"] ??= code;
    if (isFieldName(failure["invalidField"])) details["field"] ??= failure["invalidField"];
    if (isCode(failure["reason"])) details["reason"] ??= failure["reason"];
    if (failure["stage"] === "shared-facts") details = { ...sharedFactsDetails(failure, code), ...details };
    // A deeper failure may say more.
    if (found === "UNKNOWN") found = undefined;
    // An outer TIMEOUT stands whatever it wraps, but an outer UNKNOWN around an AbortError becomes
    // USER_CANCELLED.
    found ??= classOf(failure, code);
    if (ALIASES.has(code) && GENERIC_CODES.includes(details["sourceCode"] as string))
      details["sourceCode"] = code;

    for (const name of ["status", "httpStatus", "upstreamStatus"]) {
      // Unlike the code, the last number wins, and upstreamStatus beats the other two within one
      // object.
      if (typeof failure[name] === "number") status = failure[name];
    }
    if (typeof failure["retryAfterMs"] === "number") retryAfterMs = failure["retryAfterMs"];
    for (const name of TEXT_DETAILS) if (isSafeText(failure[name])) details[name] = failure[name];
    for (const name of NUMBER_DETAILS) if (isCount(failure[name])) details[name] = failure[name];
    if (isString(failure["sourceKind"]) && [...SOURCE_KINDS, "mixed"].includes(failure["sourceKind"]))
      details["sourceKind"] = failure["sourceKind"];
  }
  if (found === "SCHEMA" && details["field"] === "factKeys") found = "SEMANTIC_MISMATCH";
  // 429 gives RATE_LIMIT and 503 UPSTREAM_5XX; 404 or no status gives UNKNOWN.
  found ??= status === 429 ? "RATE_LIMIT" : (status ?? 0) >= 500 ? "UPSTREAM_5XX" : "UNKNOWN";
  if (retryAfterMs !== undefined) details["retryAfterMs"] = retryAfterMs;
  // The original error stays reachable as the cause.
  return new TodayBriefFailure(found, stage, details, error);
}
