import { expect, test } from "vitest";
import { carryAutomaticOrganization, withAutomaticOrganization } from "./automaticOrganization.ts";
import type { PermissionGrant } from "./permissions.ts";

const sales = { subjectType: "ORGANIZATION", subjectId: "sales", level: "USE" } as const;
const member = { subjectType: "MEMBER", subjectId: "ada", level: "MANAGE" } as const;
const automatic = withAutomaticOrganization({ grants: [] }, "sales");

test.each<[string, PermissionGrant[], string | undefined]>([
  ["another subject is added", [member, sales], "sales"],
  ["its level changes", [{ ...sales, level: "VIEW" }], undefined],
  ["it loses the organizations below", [{ ...sales, includeDescendants: false }], undefined],
  ["it is removed", [member], undefined],
])("the automatic organization when %s", (_, grants, expected) => {
  expect(carryAutomaticOrganization(automatic, grants)).toEqual({
    grants,
    automaticOrganizationId: expected,
  });
});

test("choosing another organization takes back only an automatic grant", () => {
  const edited = carryAutomaticOrganization(automatic, [{ ...sales, level: "MANAGE" }]);
  expect(withAutomaticOrganization(automatic, "legal").grants).toMatchObject([{ subjectId: "legal" }]);
  expect(withAutomaticOrganization(edited, "legal").grants).toMatchObject([
    { subjectId: "sales" },
    { subjectId: "legal" },
  ]);
});
