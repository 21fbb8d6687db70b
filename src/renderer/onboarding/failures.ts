import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { MessageKey, Translate } from "@corvane/localization";

const sentences: ReadonlyMap<string | undefined, MessageKey> = new Map([
  ["DESKTOP_ONBOARDING_STEP_STALE", "onboarding.error.stepChanged"],
  ["DESKTOP_ONBOARDING_SELECTION_INVALID", "onboarding.error.invalidOption"],
  ["DESKTOP_ONBOARDING_SKIP_DENIED", "onboarding.error.cannotSkip"],
  ["DESKTOP_ONBOARDING_CONSENT_INVALID", "onboarding.error.waitlistConsent"],
  ["DESKTOP_ONBOARDING_OPERATION_INVALID", "onboarding.error.invalidOperation"],
  ["DESKTOP_AUTH_REQUIRED", "onboarding.error.sessionExpired"],
]);

export const onboardingError = (failure: unknown, translate: Translate): string =>
  translate(sentences.get(failureCode(failure)) ?? "onboarding.error.operationFailed");
