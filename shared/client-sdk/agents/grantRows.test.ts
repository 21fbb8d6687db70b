/*
 * Checks both directions of care for grant rows: how stored permission records are grouped into
 * rows, and which rows validation turns down. The second part builds its rows with small helpers
 * and expects the first problem that is found, so the order of the checks shows in the results.
 */
import { expect, test } from "vitest";
import { grantRowsFromPermissions, validateGrantRows, type GrantRow } from "./grantRows.ts";

test("records become one row a target, without denials and unknown actions", () => {
  const ada = { effect: "ALLOW", subjectKind: "MEMBER", subjectId: "ada" } as const;
  const sales = { effect: "ALLOW", subjectKind: "ORGANIZATION", subjectId: "sales" } as const;
  // Bob's denial is dropped before rows are numbered, so ada gets key 0. Her MANAGE comes first,
  // yet her actions follow the canonical order; USE and READ merge, and AUDIT disappears. Sales
  // gets two rows because its reach differs.
  const rows = grantRowsFromPermissions([
    { ...ada, subjectId: "bob", effect: "DENY", action: "READ" },
    { ...ada, action: "MANAGE" },
    { ...sales, action: "USE" },
    { ...sales, includeDescendants: false, action: "MANAGE" },
    ...["USE", "READ", "AUDIT"].map((action) => ({ ...ada, action })),
    { effect: "ALLOW", subjectKind: "WORKSPACE", action: "READ" },
  ]);
  expect(rows).toEqual([
    { key: 0, targets: [{ kind: "MEMBER", id: "ada" }], actions: ["READ", "MANAGE"] },
    { key: 1, targets: [{ kind: "ORGANIZATION", id: "sales", includeDescendants: true }], actions: ["READ"] },
    {
      key: 2,
      targets: [{ kind: "ORGANIZATION", id: "sales", includeDescendants: false }],
      actions: ["MANAGE"],
    },
    { key: 3, targets: [{ kind: "WORKSPACE", id: "" }], actions: ["READ"] },
  ]);
});

const workspace = { kind: "WORKSPACE", id: "" } as const;
const member = (id: string) => ({ kind: "MEMBER", id }) as const;
const row = (targets: GrantRow["targets"], ...actions: GrantRow["actions"]) => ({ key: 0, targets, actions });
/**
 * 50 members with 2 actions each make 100 grants, exactly the limit.
 */
const full = row(
  Array.from({ length: 50 }, (_, index) => member(`${index}`)),
  "READ",
  "MANAGE",
);

// The blank member beside the workspace shows that the workspace rule is checked before blank ids.
// The duplicate spans two rows with different actions, since targets are remembered across rows.
test.each<[string, GrantRow[], string]>([
  ["the workspace reading", [row([workspace], "READ")], "valid"],
  ["the workspace managing too", [row([workspace], "READ", "MANAGE")], "workspace"],
  ["the workspace only managing", [row([workspace], "MANAGE")], "workspace"],
  ["the workspace beside a member", [row([workspace, member(" ")], "READ")], "workspace"],
  ["no action", [row([workspace])], "empty"],
  ["a blank id", [row([member(" ")], "READ")], "empty"],
  ["a member twice", [row([member("ada")], "READ"), row([member("ada")], "MANAGE")], "duplicate"],
  ["100 grants", [full], "valid"],
  ["101 grants", [full, row([workspace], "READ")], "limit"],
])("rows with %s", (_, rows, expected) => {
  expect(validateGrantRows(rows)).toBe(expected);
});
