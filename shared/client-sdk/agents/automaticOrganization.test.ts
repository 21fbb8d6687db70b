/*
 * Checks when an organization's automatic grant stays automatic and when it becomes the user's
 * own. Both functions run on plain values: one start value is edited in a table of cases, then
 * another organization is chosen before and after an edit.
 */
import { expect, test } from "vitest";
import { carryAutomaticOrganization, withAutomaticOrganization } from "./automaticOrganization.ts";
import type { PermissionGrant } from "./permissions.ts";

/**
 * It has no `includeDescendants`, which counts as true, so it equals the automatic grant's
 * "READ:ALLOW:true".
 */
const sales = { effect: "ALLOW", subjectKind: "ORGANIZATION", subjectId: "sales", action: "READ" } as const;
const member = { effect: "ALLOW", subjectKind: "MEMBER", subjectId: "ada", action: "MANAGE" } as const;
const automatic = withAutomaticOrganization({ grants: [] }, "sales");

test.each<[string, PermissionGrant[], string | undefined]>([
  ["another subject is added", [member, sales], "sales"],
  ["its action changes", [{ ...sales, action: "MANAGE" }], undefined],
  ["its effect changes", [{ ...sales, effect: "DENY" }], undefined],
  ["it gains an action", [sales, { ...sales, action: "MANAGE" }], undefined],
  ["it loses the organizations below", [{ ...sales, includeDescendants: false }], undefined],
  ["it is removed", [member], undefined],
])("the automatic organization when %s", (_, grants, expected) => {
  // `toEqual` ignores undefined properties, so a result without the id matches too.
  expect(carryAutomaticOrganization(automatic, grants)).toEqual({
    grants,
    automaticOrganizationId: expected,
  });
});

test("choosing another organization takes back only an automatic grant", () => {
  // The edit drops the automatic id, so nothing marks the sales grant for removal and legal is
  // added after it.
  const edited = carryAutomaticOrganization(automatic, [{ ...sales, action: "MANAGE" }]);
  expect(withAutomaticOrganization(automatic, "legal").grants).toMatchObject([{ subjectId: "legal" }]);
  expect(withAutomaticOrganization(edited, "legal").grants).toMatchObject([
    { subjectId: "sales" },
    { subjectId: "legal" },
  ]);
});
