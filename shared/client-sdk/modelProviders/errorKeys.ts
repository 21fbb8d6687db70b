/*
 * Turns failures into message keys by looking for known code fragments in their text. Each
 * function hands an ordered rule list to `firstKey`, directly or through `providerFailureKey`, and
 * the first fragment that occurs wins, so a narrow fragment has to stand before a wider one that
 * it contains. Where no rule matches, some functions return undefined and leave the fallback to
 * the caller, while others end in a general key.
 */
import { failureField, failureText } from "../errors/failures.ts";

/** The message key of the first rule whose code the text contains. */
const firstKey = <const Key extends string>(
  text: string,
  rules: readonly (readonly [code: string, key: Key])[],
) => rules.find(([code]) => text.includes(code))?.[1];

export function visualGenerationErrorKey(failure: unknown) {
  // A code nested under `problem` counts first; without one, the text of the failure as a whole is
  // searched.
  const code = failureField(failureField(failure, "problem"), "code");
  // A failure that is a plain string is not searched here, unlike in the functions below. Null
  // does get through, since its typeof is "object" too.
  const text = typeof failure === "object" ? failureText(code ?? failure) : "";
  return firstKey(text, [
    ["VISUAL_MODEL_AUTHENTICATION_FAILED", "models.visual.authFailed"],
    ["VISUAL_MODEL_NOT_AVAILABLE", "models.visual.modelUnavailable"],
    ["VISUAL_MODEL_CATALOG_UNAVAILABLE", "models.visual.catalogUnavailable"],
  ]);
}

/**
 * The bare prefix MODEL_PURPOSE_ catches the remaining purpose codes, so it has to follow the two
 * vision rules. Placed first, it would turn MODEL_PURPOSE_VISION_REQUIRED into
 * "models.purpose.unavailable".
 */
export const modelPurposeErrorKey = (failure: unknown) =>
  firstKey(failureText(failure), [
    ["MODEL_PURPOSE_VISION_REQUIRED", "models.purpose.visionRequired"],
    ["MODEL_PURPOSE_VISION_NOT_AVAILABLE", "models.purpose.visionInvalid"],
    ["MODEL_PURPOSE_", "models.purpose.unavailable"],
    ["MODEL_PROVIDER_VERSION_CONFLICT", "models.notice.versionConflict"],
    ["MODEL_PROVIDER_ACTIVE_EXECUTION_CONFLICT", "models.notice.activeExecution"],
  ]);

/** Why a provider could not be used, for a failure or for the message of a failed test. */
export const providerFailureKey = (failure: unknown) =>
  firstKey(failureText(failure), [
    ["MODEL_PROVIDER_CREDENTIAL_ADDRESS_CHANGED", "models.validation.keyForAddress"],
    ["_AUTHENTICATION_FAILED", "models.failure.authentication"],
    ["MODEL_PROVIDER_UNREACHABLE", "models.failure.unreachable"],
    ["MODEL_PROVIDER_ADDRESS_NOT_CONFIGURED", "models.failure.addressNotConfigured"],
    ["MODEL_PROVIDER_UNEXPECTED_RESPONSE", "models.failure.unexpectedResponse"],
    ["MODEL_NOT_AVAILABLE", "models.failure.modelNotFound"],
    ["MODEL_PROVIDER_MODEL_REQUIRED", "models.failure.modelRequired"],
    ["MODEL_PROVIDER_BALANCE_EMPTY", "modelFailure.MODEL_BALANCE_EMPTY"],
    ["MODEL_PROVIDER_QUOTA_EXCEEDED", "models.failure.quota"],
    ["MODEL_PROVIDER_TOOLS_UNSUPPORTED", "models.failure.noTools"],
    ["MODEL_PROVIDER_BUSY", "models.failure.busy"],
    ["MODEL_PROVIDER_NOT_ACTIVATED", "models.failure.notActivated"],
    ["MODEL_PROVIDER_REGION_DENIED", "models.failure.region"],
    ["MODEL_PROVIDER_REQUEST_REJECTED", "models.failure.rejected"],
  ]);

/**
 * Always gives a key: a message with MODEL_PROVIDER_BUSY gives "models.failure.busy", one that
 * matches no rule gives the general text.
 */
export const moderationTestErrorKey = (message: string) =>
  providerFailureKey(message) ?? "models.notice.testFailed";

/**
 * Fragments such as VERSION_CONFLICT also match inside longer codes. INVALID is the widest and
 * comes last, so that a text which names a more specific code as well gets that code's key.
 */
export const modelUsagePermissionErrorKey = (failure: unknown) =>
  firstKey(failureText(failure), [
    ["MODEL_USAGE_DENIED", "models.usage.denied"],
    ["VERSION_CONFLICT", "models.usage.versionConflict"],
    ["SELECTION_CHANGED", "models.usage.versionConflict"],
    ["TARGET_USAGE_DENIED", "models.usage.targetDenied"],
    ["INVALID", "models.usage.invalid"],
  ]) ?? "models.usage.failed";
