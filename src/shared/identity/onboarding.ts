/*
 * Narrows an unknown value to an onboarding step by looking it up, and refuses a payload whose
 * `step` is not one.
 */
import { onboardingStep, type OnboardingStep } from "@corvane/client-sdk/identity/onboarding.ts";
import { readString, refusePayload } from "../ipc/payload.ts";

export const isDesktopOnboardingStep = (value: unknown): value is OnboardingStep =>
  onboardingStep(value) !== undefined;

export function readOnboardingStep(payload: unknown): OnboardingStep {
  const step = readString(payload, "step");
  return isDesktopOnboardingStep(step) ? step : refusePayload();
}
