/*
 * Drives the pages for members and organizations: inviting, importing, exporting, removing, and
 * listing a member's work. People and work items that are mere background are created directly,
 * while the actions under test are done on the page. Results are then read either from the page or
 * from a membership snapshot or project loaded by a call, so that what is shown and what is stored
 * are both covered.
 */
import { readMemberWorkbook } from "@corvane/client-sdk/memberships/importWorkbook.ts";
import type { MembershipSnapshot } from "@corvane/client-sdk/memberships/records.ts";
import { readFileSync } from "node:fs";
import { expect } from "vitest";
import { chooseFile } from "./support/fileChooser.ts";
import { journey } from "./support/journey.ts";
import { addMember, workbookFile } from "./support/members.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { createDesktopAuthSessionStore } from "../src/host/identity/sessionStore.ts";
import { createInstance } from "./support/application.ts";
import { openWorkItems } from "./support/workItems.ts";

journey(
  "an invited person joins from a second desktop, and their new name shows without a reload",
  async ({ app }) => {
    const { page, plane, workspace } = app;
    await app.open("/members");
    await page.getByRole("button", { name: "邀请成员" }).click();
    await page.getByLabel("邮箱地址").fill("guest@example.com");
    await page.getByRole("button", { name: "创建邀请" }).click();
    const link = await page.getByText("corvane-dev://invite/").innerText();
    await page.keyboard.press("Escape");

    // A second application with its own user data, pointed at the same control plane as the first.
    const second = createInstance({
      CORVANE_DEV_API_URL: plane.baseUrl(),
      CORVANE_DEV_APP_URL: plane.baseUrl(),
      LANGUAGE: "zh_CN",
      LANG: "zh_CN.UTF-8",
    });
    const guestId = createAccount(plane, "guest@example.com").id;
    try {
      // The session is stored before the start, so the second desktop comes up signed in as the
      // guest and can go straight to the invitation in the link.
      await createDesktopAuthSessionStore(second.userData).save(openLoginSession(plane, guestId));
      second.start(link);
      await (await second.window()).getByRole("button", { name: /接受|加入/ }).click();
      await page.getByRole("cell", { name: "guest@example.com" }).waitFor();
    } finally {
      // This instance was started by hand, so it must be disposed of even when the invitation is
      // not accepted.
      await second.dispose();
    }
    // The guest changes the name through the API with a session of their own. The owner's page has
    // not been reloaded since the invitation, so the new name can reach it only as a live update.
    const { accessToken } = openLoginSession(plane, guestId);
    await app.client.changeOwnWorkspaceMemberDisplayNameV1(
      workspace.id,
      '"1"',
      { displayName: "王小明" },
      accessToken,
    );
    await page.getByRole("cell", { name: "王小明", exact: true }).waitFor();
  },
);

journey("an owner imports, exports, and removes a member whose project changes hands", async ({ app }) => {
  const { page, workspace } = app;
  // The new member's id is used as the project's assignee, which is what makes the later removal
  // ask for a successor.
  const leaver = addMember(app.plane, workspace.id, "leaver@example.com", "李雷");
  const project = await app.invoke<{ id: string }>("projects.create", workspace.id, {
    name: "官网改版",
    description: "新版官网",
    status: "PLANNED",
    visibility: "PRIVATE",
    assigneeId: leaver,
  });
  await app.open("/members");

  await page.getByRole("button", { name: "更多操作", exact: true }).click();
  await page.getByRole("menuitem", { name: "导入成员" }).click();
  // One good address and one bad: the preview marks "nobody" as invalid, and the import button
  // offers 1 row, not 2.
  await chooseFile(
    page.getByRole("button", { name: "选择文件" }),
    await workbookFile(["邮箱"], [["new@example.com"], ["nobody"]]),
  );
  await page.getByText("邮箱地址无效").waitFor();
  await page.getByRole("button", { name: "导入 1 行" }).click();
  await page.getByText("corvane-dev://invite/").waitFor();
  await page.keyboard.press("Escape");

  // The member's address has no double l, so the match has to come from the Chinese name, by the
  // initials of its pinyin.
  await page.getByRole("searchbox").fill("ll");
  // The filtered list must have settled before the export, which is expected to hold the one
  // matching member.
  await page.getByRole("cell", { name: "ann@example.com" }).waitFor({ state: "detached" });
  // Listening starts before the click so that the download cannot slip by.
  const download = page.waitForEvent("download");
  await page.getByRole("button", { name: "导出" }).click();
  const exported = await readMemberWorkbook(
    new File([readFileSync(await (await download).path())], "a.xlsx"),
  );
  expect(exported.rows).toMatchObject([{ displayName: "李雷", email: "leaver@example.com" }]);

  await page.getByRole("button", { name: "李雷的更多操作" }).click();
  await page.getByRole("menuitem", { name: "移出工作空间" }).click();
  await page.getByText("项目“官网改版”的新负责人").waitFor();
  await page.getByRole("button", { name: "移除", exact: true }).click();
  await page.getByText("已移除 1 名成员").waitFor();
  expect((await app.invoke<MembershipSnapshot>("memberships.load", workspace.id)).members).toHaveLength(1);
  // No successor was picked in the dialog, so the project goes to the signed-in owner it proposes.
  expect(await app.invoke("projects.get", workspace.id, project.id)).toMatchObject({
    assigneeId: app.actorId,
  });
});

journey("an owner imports organizations after mending the rows that the preview marks", async ({ app }) => {
  const { page } = app;
  // Can be called again on the same dialog, which is how a mended workbook replaces the rejected
  // one.
  const choose = async (rows: string[][]) =>
    chooseFile(
      page.getByRole("button", { name: "选择文件" }),
      await workbookFile(["组织名称", "上级组织"], rows),
    );
  await app.open("/organizations");
  await page.getByRole("button", { name: "更多操作", exact: true }).click();
  await page.getByRole("menuitem", { name: "导入组织" }).click();

  // The first two rows name each other as parent, which is a cycle. The third is fine by itself,
  // yet the import as a whole stays disabled.
  await choose([
    ["研发", "平台"],
    ["平台", "研发"],
    ["市场", ""],
  ]);
  await page.getByRole("row").filter({ hasText: "循环" }).first().waitFor();
  expect(await page.getByRole("dialog").getByRole("button", { name: /^导入/ }).isDisabled()).toBe(true);

  // The child stands before its parent on purpose: the parent must be resolved over the whole
  // workbook, not only among the rows already read.
  await choose([
    ["平台", "研发"],
    ["研发", ""],
  ]);
  await page.getByRole("button", { name: "导入 2 行" }).click();
  await page.getByRole("heading", { name: "研发" }).waitFor();
  const { organizations } = await app.invoke<MembershipSnapshot>("memberships.load", app.workspace.id);
  const named = (wanted: string) => organizations.find(({ name }) => name === wanted);
  expect(named("平台")).toMatchObject({ parentId: named("研发")?.id });
});

journey("a member's work is all listed, shows its status and opens", async ({ app }) => {
  const assignees = [{ type: "MEMBER", id: app.actorId } as const];
  const { create } = openWorkItems(app);
  create({
    title: "Renew the lease",
    description: "Before March",
    status: "IN_PROGRESS",
    assignees,
  });
  // Makes 51 items together with the lease. The two looked for below, the lease and "Later 1",
  // were created first, so a list cut short to the latest ones would miss them.
  for (let index = 1; index <= 50; index += 1) create({ title: `Later ${index}`, assignees });
  await app.open(`/members/${app.actorId}`);
  await app.page.getByText("Later 1", { exact: true }).scrollIntoViewIfNeeded();
  // Title and status must appear in the name of the same button, so a status shown on another item
  // does not count.
  await app.page.getByRole("button", { name: /Renew the lease.*进行中/ }).click();
  await app.page.getByText("Before March").waitFor();
});
