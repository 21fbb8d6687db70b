/*
 * Tests the permissions section through the page, as a user would work it, with `load` and `save`
 * replaced by local functions. One test follows invalid grants and a denial through to the saved
 * list; the other lets a second save come in between and checks what is merged and what is asked.
 */
import {
  WORKSPACE_GRANT,
  type PermissionGrant,
  type PermissionPolicy,
} from "@corvane/client-sdk/agents/permissions.ts";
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
  // The workspace starts with `MANAGE`, which is invalid, so saving stays blocked although the
  // edit of Sales is fine in itself.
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
  // The workspace comes first because `share` puts it there, Sales has both actions up to
  // `MANAGE`, and the denial is last because `commit` appends it. The 3 is the loaded version.
  expect(save.mock.calls).toEqual([[3, [WORKSPACE_GRANT, sales, { ...sales, action: "MANAGE" }, denial]]]);
});

test("two administrators change who may use it, and neither undoes the other unseen", async () => {
  const grant = (subjectId: string, action: "READ" | "MANAGE" = "READ") =>
    ({ effect: "ALLOW", subjectKind: "ORGANIZATION", subjectId, includeDescendants: true, action }) as const;
  const managed = (subjectId: string) => [grant(subjectId), grant(subjectId, "MANAGE")];
  const organizations = ["sales", "legal", "press"].map((id) => ({ id, name: id }));
  // Plays the server: `load` reads it and `save` replaces it.
  let standing: PermissionPolicy = {
    kind: "AGENT",
    resourceId: "agent",
    ownerId: "ada",
    version: 1,
    grants: organizations.map(({ id }) => grant(id)),
    canManage: true,
  };
  async function save(version: number, grants: readonly PermissionGrant[]) {
    // A save based on an older version is refused, which is how the page learns of the other
    // administrator.
    if (version !== standing.version) throw new Error("RUDUZOROR_VERSION_CONFLICT");
    return (standing = { ...standing, version: version + 1, grants });
  }
  await show(
    <PermissionsSection queryKey={["policy"]} load={async () => standing} {...{ save, organizations }} />,
  );
  const allow = async (name: string) => {
    await user.click(await screen.findByLabelText(name));
    await user.click(screen.getByRole("option", { name: /Can manage/ }));
  };

  await allow("sales");
  // The other administrator raises legal and removes press, while the page still holds version 1.
  await save(1, [grant("sales"), ...managed("legal")]);
  await press("Save");
  // The two changed different subjects, so one press is enough: sales is raised, and press stays
  // removed.
  expect(standing.grants).toEqual([...managed("sales"), ...managed("legal")]);

  await user.click(screen.getByRole("button", { name: "Remove sales" }));
  // Now both change sales: the page removes it, and the other administrator lowers it to `READ`.
  await save(3, [grant("sales"), ...managed("legal")]);
  await press("Save");
  // The first press saves nothing and shows the new level instead. The second, made with that in
  // view, carries out the removal.
  expect(standing.grants).toEqual([grant("sales"), ...managed("legal")]);
  expect(pageText()).toContain("sales is now: Can use");
  await press("Save");
  expect(standing.grants).toEqual(managed("legal"));
});
