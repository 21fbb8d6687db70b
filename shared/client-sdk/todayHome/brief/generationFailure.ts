import { failureField } from "../../errors/failures.ts";
import { isOneOf } from "../../validation/values.ts";
import {
  classifyTodayBriefFailure,
  type TodayBriefFailure,
  type TodayBriefFailureCode,
} from "../briefFailure.ts";

/** What can be wrong with the style or the markup of a card. */
export const CREATIVE_CODES = [
  "STYLE_FIELDS",
  "STYLE_CLASS",
  "STYLE_DECLARATION",
  "STYLE_LIMIT",
  "STYLE_SCOPE",
  "CODE_ENTITY",
  "CODE_ATTRIBUTES",
] as const;
export type CreativeCode = (typeof CREATIVE_CODES)[number];

const CREATIVE_INVALID = "TODAY_BRIEF_CREATIVE_INVALID";

export const creativeFailure = (code: CreativeCode): Error =>
  new Error(CREATIVE_INVALID, { cause: { code } });

/** A document whose layout or content is none. */
export class TodayBriefPlaygroundFailure extends Error {
  readonly suffix: "INVALID" | "CONTENT";

  constructor(suffix: "INVALID" | "CONTENT", cause?: unknown) {
    super(`TODAY_BRIEF_PLAYGROUND_${suffix}`, { cause });
    this.name = "TodayBriefPlaygroundFailure";
    this.suffix = suffix;
  }
}

const KNOWN =
  /\b(?:TODAY_BRIEF_[A-Z_]{3,58}|WORKBENCH_IDENTITY_CHANGED|AUTH_REQUIRED|HOME_FOLDER_CONTENT_SCOPE_DENIED)\b/;

/** The one code that a failure has on both sides of the request, in the log and on the page. */
export function todayBriefGenerationFailureCode(failure: unknown): string {
  if (failure instanceof TodayBriefPlaygroundFailure) return failure.message;
  if (!(failure instanceof Error)) return "GENERATION_FAILED";
  const cause = failureField(failure.cause, "code");
  if (failure.message === CREATIVE_INVALID && isOneOf(cause, CREATIVE_CODES))
    return `TODAY_BRIEF_VALIDATION_${cause}`;
  if (failure.name === "TimeoutError") return "TODAY_BRIEF_TIMEOUT";
  return KNOWN.exec(failure.message)?.[0] ?? "GENERATION_FAILED";
}

const TERMINAL =
  /\b(?:(?:DESKTOP_)?AUTH_REQUIRED|AUTHENTICATION_REQUIRED|IDENTITY_TOKEN_INVALID|WORKBENCH_IDENTITY_CHANGED|TODAY_BRIEF_LEASE_LOST|TODAY_BRIEF_ACCESS_DENIED|DESKTOP_WORKSPACE_SCOPE_DENIED)\b/;

/** Whether background work must stop instead of trying again: stopped, signed out, denied or taken over. */
export function isTerminalBriefFailure(failure: unknown): boolean {
  const status = failureField(failure, "status");
  if (failureField(failure, "name") === "AbortError" || status === 401 || status === 403) return true;
  const texts = [failureField(failure, "code"), failureField(failure, "message"), failure];
  return TERMINAL.test(texts.filter((text) => typeof text === "string").join(" "));
}

const STOPS: readonly TodayBriefFailureCode[] = [
  "AUTH_CHANGED",
  "PERMISSION_REVOKED",
  "USER_CANCELLED",
  "CONFIG_MISSING",
  "MODEL_NOT_CONFIGURED",
  "BUDGET_EXHAUSTED",
];

/** Whether the failure ends the whole brief, raw or classified: no other card could fare better. */
export const todayBriefMustStop = (failure: unknown): boolean =>
  isTerminalBriefFailure(failure) || STOPS.includes(classifyTodayBriefFailure(failure).code);

/** The model has answered, but not with what it was asked for: the same question may get a better answer. */
const UNUSABLE: readonly TodayBriefFailureCode[] = [
  "JSON_PARSE",
  "SCHEMA",
  "ENUM",
  "FIELD_TYPE",
  "SEMANTIC_MISMATCH",
  "TRUNCATED",
];

/** The control plane reports its own questions to a model with the status of an outage. */
export const isUnusableTodayBriefAnswer = ({ code, details }: TodayBriefFailure): boolean =>
  UNUSABLE.includes(code) || details["sourceCode"] === "MODEL_ANSWER_INVALID";
