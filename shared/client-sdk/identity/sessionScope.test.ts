/*
 * Pins down what counts as an owner, when two are equal and the exact text of an owner's key.
 */
import { expect, test } from "vitest";
import { isWorkbenchOwnerScope, sameWorkbenchOwner, workbenchOwnerKey } from "./sessionScope.ts";

const owner = { tenantId: "t:1", workspaceId: "w.1", actorId: "a-1" };

test("an owner is three identifiers and nothing else", () => {
  expect(isWorkbenchOwnerScope(owner)).toBe(true);
  // Spread over the valid owner, these give an extra key, an undefined identifier, an empty one
  // and one starting with a dot.
  const invalidCases = [{ role: "x" }, { actorId: undefined }, { tenantId: "" }, { tenantId: ".t" }];
  for (const invalid of invalidCases) expect(isWorkbenchOwnerScope({ ...owner, ...invalid })).toBe(false);
  expect(sameWorkbenchOwner(owner, { ...owner })).toBe(true);
  expect(sameWorkbenchOwner(owner, { ...owner, actorId: "a-2" })).toBe(false);
  expect(sameWorkbenchOwner(undefined, undefined)).toBe(false);
});

test("the key that names directories never changes, and no two owners share one", () => {
  expect(workbenchOwnerKey(owner)).toBe('["t:1","w.1","a-1"]');
  // Joined by plain colons, both would read "t:1:w.1:a-1"; the JSON quoting keeps them apart.
  const keys = [owner, { ...owner, tenantId: "t", workspaceId: "1:w.1" }].map(workbenchOwnerKey);
  expect(new Set(keys).size).toBe(2);
});
