import { WORKSPACE_GRANT, type PermissionPolicy } from "@corvane/client-sdk/agents/permissions.ts";
import { expect, test, vi } from "vitest";
import { button, pageText, press, screen, show, user } from "../../../src/renderer/testing/page.tsx";
import { PermissionsSection } from "./PermissionsSection.tsx";

test("invalid grants can't be saved until they are corrected, and an edit keeps a denial", async () => {
  const sales = {
    effect: "ALLOW",
    subjectKind: "ORGANIZATION",
    subjectId: "sales",
    includeDescendants: true,
    action: "READ",
  } as const;
  const denial = { effect: "DENY", subjectKind: "MEMBER", subjectId: "bob", action: "READ" } as const;
  const grants = [denial, { ...WORKSPACE_GRANT, action: "MANAGE" }, sales];
  const policy: PermissionPolicy = {
    kind: "AGENT",
    resourceId: "agent",
    ownerId: "ada",
    version: 3,
    grants,
    canManage: true,
  };
  const save = vi.fn(async () => policy);
  await show(
    <PermissionsSection
      queryKey={["policy"]}
      load={async () => policy}
      save={save}
      organizations={[{ id: "sales", name: "Sales" }]}
    />,
  );
  async function choose(subject: string, name: RegExp) {
    await user.click(await screen.findByLabelText(subject));
    await user.click(screen.getByRole("option", { name }));
  }

  await choose("Sales", /Can manage/);
  expect(pageText()).toContain("The whole workspace can't be allowed to manage.");
  expect(button("Save")?.disabled).toBe(true);

  await choose("Everyone in the workspace", /Can use/);
  await press("Save");
  expect(save.mock.calls).toEqual([[3, [WORKSPACE_GRANT, sales, { ...sales, action: "MANAGE" }, denial]]]);
});
