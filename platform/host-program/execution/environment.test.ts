/*
 * Calls environmentSettings with needsApproval set and a replaced fetch: APPROVED gives the
 * fetched JSON text under one variable, DENIED gives an empty object.
 */
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { environmentSettings } from "./environment.ts";

test.each([
  ["APPROVED", { CORVANE_COMMAND_ENVIRONMENT: '{"KEY":"value"}' }],
  ["DENIED", {}],
] as const)("somebody else's variables, once %s, give %j", async (status, expected) => {
  const fetched = vi.spyOn(globalThis, "fetch").mockResolvedValue(Response.json({ KEY: "value" }));
  onTestFinished(() => fetched.mockRestore());
  const requestApproval = vi.fn(async (_action: string, _target: string) => ({ approvalId: "a", status }));
  const environment = { references: { KEY: "env-ref://MINE" }, needsApproval: true };
  const assignment = { environment, locale: "en-US" } as unknown as ExecutionAssignment;
  const { signal } = new AbortController();
  expect(await environmentSettings(assignment, { requestApproval }, "http://127.0.0.1", signal)).toEqual(
    expected,
  );
  // The target holds the question and then one KEY=reference line for each variable, so the person
  // decides on the reference. The value "value" is not fetched until after that answer.
  expect(requestApproval.mock.lastCall?.[1]).toContain("KEY=env-ref://MINE");
});
