import { onboardingStep, type OnboardingStep } from "@corvane/client-sdk/onboarding.ts";
import { readString, refusePayload } from "./payload.ts";

export const isDesktopOnboardingStep = (value: unknown): value is OnboardingStep =>
  onboardingStep(value) !== undefined;

export function readOnboardingStep(payload: unknown): OnboardingStep {
  const step = readString(payload, "step");
  return isDesktopOnboardingStep(step) ? step : refusePayload();
}
