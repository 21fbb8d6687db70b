/*
 * Checks that the step guard keeps exact step names only, so "role", "toString" and 1 drop out.
 */
import { expect, test } from "vitest";
import { isDesktopOnboardingStep } from "./onboarding.ts";

test("the flow's last step is one of its steps; what every object has is none", () => {
  expect(["ROLE", "COMPLETE", "COMPLETED", "role", "toString", 1].filter(isDesktopOnboardingStep)).toEqual([
    "ROLE",
    "COMPLETE",
  ]);
});
