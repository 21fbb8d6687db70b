import {
  WORKSPACE_GRANT,
  type PermissionGrant,
  type PermissionPolicy,
} from "@corvane/client-sdk/agents/permissions.ts";
import { expect, test, vi } from "vitest";
import { button, pageText, press, screen, show, user } from "../../../src/renderer/testing/page.tsx";
import { PermissionsSection } from "./PermissionsSection.tsx";

test("grants over the limit can't be saved, and an edit keeps a denial", async () => {
  const organizations = Array.from({ length: 50 }, (_, index) => ({ id: `${index}`, name: `Team ${index}` }));
  const managers = organizations.flatMap(({ id: subjectId }) =>
    ["READ", "MANAGE"].map((action): PermissionGrant => ({
      effect: "ALLOW",
      subjectKind: "ORGANIZATION",
      subjectId,
      includeDescendants: true,
      action,
    })),
  );
  const denial = { effect: "DENY", subjectKind: "MEMBER", subjectId: "bob", action: "READ" } as const;
  const policy: PermissionPolicy = {
    kind: "AGENT",
    resourceId: "agent",
    ownerId: "ada",
    version: 3,
    grants: [denial, ...managers],
    canManage: true,
  };
  const save = vi.fn(async () => policy);
  await show(
    <PermissionsSection
      queryKey={["policy"]}
      load={async () => policy}
      save={save}
      organizations={organizations}
    />,
  );
  async function allowUse(subject: string) {
    await user.click(await screen.findByLabelText(subject));
    await user.click(screen.getByText("Sees it and gives it tasks"));
  }

  await allowUse("Everyone in the workspace");
  expect(pageText()).toContain("at most 100 grants");
  expect(button("Save")?.disabled).toBe(true);

  await allowUse("Team 49");
  await press("Save");
  expect(save.mock.calls).toEqual([[3, [WORKSPACE_GRANT, ...managers.slice(0, -1), denial]]]);
});
