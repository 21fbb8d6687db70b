import { isOneOf, isRecord } from "../validation/values.ts";
import { PROVIDER_FAILURES, type ProviderFailureCode } from "./providerFailures.ts";

/** Why a model gave no answer. Each code has a message in the `modelFailure` catalogue, which says what to do. */
export const MODEL_FAILURE_CODES = [
  "MODEL_ACCESS_DENIED",
  "MODEL_ADDRESS_INVALID",
  "MODEL_ANSWER_BROKEN_OFF",
  "MODEL_ANSWER_EMPTY",
  "MODEL_ANSWER_TOO_LONG",
  "MODEL_BALANCE_EMPTY",
  "MODEL_CALL_FROZEN",
  "MODEL_CALL_GUARDED",
  "MODEL_CONTENT_REFUSED",
  "MODEL_CONVERSATION_TOO_LONG",
  "MODEL_KEY_REFUSED",
  "MODEL_NOT_FOUND",
  "MODEL_OVERLOADED",
  "MODEL_PICTURES_UNSUPPORTED",
  "MODEL_RATE_LIMITED",
  "MODEL_REQUEST_REFUSED",
  "MODEL_SIGNED_OUT",
  "MODEL_UNREACHABLE",
  "MODEL_USAGE_LIMITED",
] as const;

export type ModelFailureCode = (typeof MODEL_FAILURE_CODES)[number];

/** What to do about a failure. An agent that works by itself can't be sent "/compact". */
export const modelAdviceKey = (code: ModelFailureCode, isConversation: boolean) =>
  code === "MODEL_CONVERSATION_TOO_LONG" && !isConversation
    ? "modelFailure.inputTooLong"
    : (`modelFailure.${code}` as const);

/** These pass: the agent waits and tries again. */
export const PASSING_MODEL_FAILURES = [
  "MODEL_OVERLOADED",
  "MODEL_RATE_LIMITED",
  "MODEL_UNREACHABLE",
] as const satisfies readonly ModelFailureCode[];

export type PassingModelFailure = (typeof PASSING_MODEL_FAILURES)[number];

/** The same of what the control plane says of the providers that it asks itself. */
const PASSING_PROVIDER_FAILURES = [
  "MODEL_PROVIDER_BUSY",
  "MODEL_PROVIDER_QUOTA_EXCEEDED",
  "MODEL_PROVIDER_UNREACHABLE",
] as const satisfies readonly ProviderFailureCode[];

/** Asked once more, the model may say something else. */
const CHANCE_FAILURES = [
  "MODEL_ANSWER_EMPTY",
  "MODEL_PROVIDER_ANSWER_EMPTY",
  "MODEL_PROVIDER_OUTPUT_TRUNCATED",
  "MODEL_PROVIDER_UNEXPECTED_RESPONSE",
] as const satisfies readonly (ModelFailureCode | ProviderFailureCode)[];

/** Waiting helps. */
export const isPassingModelFailure = (code: string): boolean =>
  isOneOf(code, PASSING_MODEL_FAILURES) || isOneOf(code, PASSING_PROVIDER_FAILURES);

/**
 * The same request would fail again, as for a refused key or a text that is too long. Whatever repeats by itself what
 * a model has refused asks this first.
 */
export const isLastingModelFailure = (code: string): boolean =>
  (isOneOf(code, MODEL_FAILURE_CODES) || Object.hasOwn(PROVIDER_FAILURES, code)) &&
  !isPassingModelFailure(code) &&
  !isOneOf(code, CHANCE_FAILURES);

/** These end once another model or key is chosen. */
const SETTLED_BY_SETTINGS: readonly ModelFailureCode[] = [
  "MODEL_ACCESS_DENIED",
  "MODEL_ADDRESS_INVALID",
  "MODEL_BALANCE_EMPTY",
  "MODEL_KEY_REFUSED",
  "MODEL_NOT_FOUND",
];

export const isSettledBySettings = (code: ModelFailureCode): boolean => SETTLED_BY_SETTINGS.includes(code);

/** The code in an error message of the agent runtime, such as "… (MODEL_NOT_FOUND: HTTP 404 …)". */
export function modelFailureCodeIn(message: string): ModelFailureCode | undefined {
  for (const [, code] of message.matchAll(/[(（](MODEL_[A-Z_]+)\b/g))
    if (isOneOf(code, MODEL_FAILURE_CODES)) return code;
  return undefined;
}

/** What the `model_reconnect` and `model_wait` calls of the agent runtime carry as their input. */
export interface ModelWait {
  readonly code: PassingModelFailure;
  /** When the next attempt is made, in milliseconds since 1970. */
  readonly retryAt: number;
}

export function readModelWait(input: unknown): ModelWait | undefined {
  if (!isRecord(input)) return undefined;
  const { code, retryAt } = input;
  return isOneOf(code, PASSING_MODEL_FAILURES) && typeof retryAt === "number" ? { code, retryAt } : undefined;
}
