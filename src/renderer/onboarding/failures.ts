/*
 * Turns a failure during onboarding into a translated sentence by looking it up in one table of
 * error codes.
 */
import type { Translate } from "@corvane/localization";
import { errorMessage, type ErrorTable } from "@corvane/product-ui/data/errorMessage.ts";

/**
 * Two of these codes are thrown by the overlay itself, for a stale step and for missing consent. A
 * failure that matches no code gets the text under `fallback`.
 */
const onboardingErrors: ErrorTable = {
  DESKTOP_ONBOARDING_STEP_STALE: "onboarding.error.stepChanged",
  DESKTOP_ONBOARDING_SELECTION_INVALID: "onboarding.error.invalidOption",
  DESKTOP_ONBOARDING_SKIP_DENIED: "onboarding.error.cannotSkip",
  DESKTOP_ONBOARDING_CONSENT_INVALID: "onboarding.error.waitlistConsent",
  DESKTOP_ONBOARDING_OPERATION_INVALID: "onboarding.error.invalidOperation",
  DESKTOP_AUTH_REQUIRED: "onboarding.error.sessionExpired",
  fallback: "onboarding.error.operationFailed",
};

export const onboardingError = (failure: unknown, translate: Translate): string =>
  errorMessage(failure, onboardingErrors, translate);
