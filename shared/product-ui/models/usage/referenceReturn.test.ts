/*
 * Checks that a newer way back replaces the earlier one in its workspace and that taking it uses
 * it up.
 */
import { routeParameter } from "@corvane/client-sdk/navigation/routes.ts";
import { expect, test } from "vitest";
import { takeModelReferenceReturn, withModelReferenceReturn } from "./referenceReturn.ts";

test("only the latest reference of a workspace leads back, and only once", () => {
  const open = (from: string) =>
    routeParameter(withModelReferenceReturn("w", "/agents/a", from), "reference");
  const [earlier, latest] = [open("/one"), open("/two")];
  expect(takeModelReferenceReturn("w", earlier)).toBeUndefined();
  expect(takeModelReferenceReturn("other", latest)).toBeUndefined();
  // The two failed attempts above must leave the marker in place, or this one would find nothing.
  expect(takeModelReferenceReturn("w", latest)).toBe("/two");
  expect(takeModelReferenceReturn("w", latest)).toBeUndefined();
});
