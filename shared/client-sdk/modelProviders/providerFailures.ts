/*
 * Maps each failure code of the control plane to the key of its message; several codes may share
 * one key. `satisfies` checks every value against `MessageKey`, while `as const` keeps the
 * literals. `isLastingModelFailure` looks codes up in this table, so a code added here counts as
 * lasting, and is not repeated, unless it is also listed there as passing or as a chance failure.
 */
import type { MessageKey } from "@corvane/localization/translator.ts";

/** Why the control plane got nothing from a provider. Each code has a sentence that says what to do. */
export const PROVIDER_FAILURES = {
  MEDIA_GENERATION_REJECTED: "modelFailure.MODEL_REQUEST_REFUSED",
  MODEL_PROVIDER_ADDRESS_NOT_CONFIGURED: "models.failure.addressNotConfigured",
  MODEL_PROVIDER_ANSWER_EMPTY: "modelFailure.MODEL_ANSWER_EMPTY",
  MODEL_PROVIDER_ANSWER_REFUSED: "modelFailure.MODEL_CONTENT_REFUSED",
  MODEL_PROVIDER_AUTHENTICATION_FAILED: "modelFailure.MODEL_KEY_REFUSED",
  MODEL_PROVIDER_BALANCE_EMPTY: "modelFailure.MODEL_BALANCE_EMPTY",
  MODEL_PROVIDER_BUSY: "models.failure.busy",
  MODEL_PROVIDER_INPUT_TOO_LONG: "modelFailure.inputTooLong",
  MODEL_PROVIDER_MODEL_NOT_AVAILABLE: "modelFailure.MODEL_NOT_FOUND",
  MODEL_PROVIDER_MODEL_REQUIRED: "models.failure.modelRequired",
  MODEL_PROVIDER_NOT_ACTIVATED: "models.failure.notActivated",
  MODEL_PROVIDER_OUTPUT_TRUNCATED: "modelFailure.answerCutOff",
  MODEL_PROVIDER_QUOTA_EXCEEDED: "models.failure.quota",
  MODEL_PROVIDER_REGION_DENIED: "models.failure.region",
  MODEL_PROVIDER_REQUEST_REJECTED: "modelFailure.MODEL_REQUEST_REFUSED",
  MODEL_PROVIDER_TOOLS_UNSUPPORTED: "models.failure.noTools",
  MODEL_PROVIDER_UNEXPECTED_RESPONSE: "modelFailure.MODEL_ADDRESS_INVALID",
  MODEL_PROVIDER_UNREACHABLE: "modelFailure.MODEL_UNREACHABLE",
  MODEL_PROVIDER_UNSUPPORTED: "modelFailure.MODEL_ADDRESS_INVALID",
  SPEECH_SAMPLE_RATE_UNSUPPORTED: "modelFailure.MODEL_REQUEST_REFUSED",
} as const satisfies Readonly<Record<string, MessageKey>>;

/**
 * Derived from the table, so a new entry widens the type without a second list.
 */
export type ProviderFailureCode = keyof typeof PROVIDER_FAILURES;
