/*
 * Walks one account through the whole onboarding, from the first question to completion, and tries
 * a wrong, a repeated and a forbidden step on the way.
 */
import { expect, test } from "vitest";
import { startTestControlPlane } from "../testing/controlPlane.ts";

test("an account answers or skips one question after the other, and each once", async () => {
  const { client, signIn } = await startTestControlPlane();
  const { actorId, accessToken } = signIn("lin@example.com");
  const answer = (step: string, value: string) =>
    client.updateUserOnboardingV1(actorId, '"0"', { step, value, source: "USER" }, accessToken);
  const skip = (step: string) => client.skipOnboardingV1('"0"', { step }, accessToken);

  expect(await client.resumeOnboardingV1(accessToken)).toMatchObject({ userId: actorId, state: "ROLE" });
  // The refusal leaves the flow at ROLE, or the next answer would be stale.
  await expect(answer("ROLE", "PILOT")).rejects.toMatchObject({ code: "ONBOARDING_SELECTION_INVALID" });
  expect(await answer("ROLE", "SALES")).toMatchObject({ state: "USE_CASES" });
  // The right answer given twice: the flow has moved on to USE_CASES, so ROLE is stale.
  await expect(answer("ROLE", "SALES")).rejects.toMatchObject({ code: "ONBOARDING_STEP_STALE" });
  expect(await answer("USE_CASES", "DATA,RESEARCH")).toMatchObject({ state: "RUNTIME_BRANCH" });
  expect(await skip("RUNTIME_BRANCH")).toMatchObject({ state: "COMPLETE" });
  await expect(skip("COMPLETE")).rejects.toMatchObject({ code: "ONBOARDING_SKIP_DENIED" });
  expect(await client.completeOnboardingV1(accessToken)).toMatchObject({ state: "COMPLETED" });
  // Completing again is no error and returns the finished flow.
  expect(await client.completeOnboardingV1(accessToken)).toMatchObject({ state: "COMPLETED" });
});
