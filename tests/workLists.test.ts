/*
 * Follows projects and tasks through the places that list them: the project table, the board, the
 * sidebar, the search, the notifications and the list of work. Tasks are created directly in the
 * control plane, some in a colleague's name, and the page is then used as a member would use it.
 * State that the page may show before it is stored is polled through the application's calls.
 */
import type { DesktopProject } from "@corvane/client-sdk/projects/records.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { expect } from "vitest";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { journey } from "./support/journey.ts";
import { openWorkItems } from "./support/workItems.ts";

journey(
  "a project is created and pinned, and a colleague's task is moved, found and opened",
  async ({ app }) => {
    const { page, plane, workspace } = app;
    const { create, invoke } = openWorkItems(app);
    // The random address keeps the account from clashing with one that already exists.
    const colleague = createAccount(plane, `${crypto.randomUUID()}@example.com`).id;
    joinWorkspace(plane, workspace.id, colleague, "ADMIN");
    const button = (name: string) => page.getByRole("button", { name, exact: true });

    await app.open("/projects");
    await button("创建第一个项目").click();
    await page.getByLabel("名称").fill("Launch");
    await page.getByLabel("描述").fill("Spring launch");
    await button("创建").click();
    await page.getByRole("row", { name: "Launch" }).click();
    await button("固定到侧边栏").click();
    await page.getByRole("navigation").getByText("Launch").waitFor();

    await page.getByRole("radio", { name: "看板" }).click();
    const [project] = await app.invoke<DesktopProject[]>("projects.list", workspace.id);
    const assignees = [{ type: "MEMBER", id: app.actorId } as const];
    const { id } = create(
      { title: "Book the venue", status: "BACKLOG", projectId: project?.id, assignees },
      colleague,
    );
    // Looks for the card inside a named column, so finding it there proves which status the board
    // shows.
    const card = (column: string) =>
      page.getByRole("region", { name: column }).getByRole("link", { name: "Book the venue" });
    // The steps send several mouse moves between press and release, so the drag is seen as a
    // movement and not as one jump.
    await card("待规划").dragTo(page.getByRole("region", { name: "待办" }), {
      steps: 5,
      targetPosition: { x: 20, y: 100 },
    });
    await card("待办").waitFor();
    // A screen reader hears nothing in the library's words.
    expect(await page.getByText(/draggable/i).count()).toBe(0);
    // The card can stand in its new column before the change is stored, hence the poll on the
    // stored status.
    await expect.poll(async () => (await invoke<WorkItemDetail>("get", id)).status).toBe("TODO");
    const pane = page.getByRole("complementary", { name: "任务详情" });
    // Letting go of the card must not count as a click that opens the task.
    expect(await pane.count()).toBe(0);

    await card("待办").click();
    await pane.getByRole("button", { name: "固定到侧边栏" }).click();
    await page.getByRole("navigation").getByText("Book the venue").waitFor();
    await card("待办").press("Escape");
    await pane.waitFor({ state: "detached" });

    await page.keyboard.press("Control+k");
    await page.getByRole("dialog").getByRole("combobox").pressSequentially("venue");
    // Leaves out an option that is shown but cannot be chosen yet.
    await page.getByRole("option", { name: "Book the venue", disabled: false }).click();
    await page.locator(`[data-notification-work-item="${id}"]:visible`).waitFor();

    // A colleague assigns this one to the signed-in member, which brings the notification. The
    // next one is the member's own and has no assignee.
    const catering = create({ title: "Order catering", assignees }, colleague);
    create({ title: "Print badges" });
    await app.open("/notifications");
    await page.locator("button[aria-description]", { hasText: "通知" }).click();
    await page.getByRole("dialog").getByText("Order catering").click();
    await page
      .locator(`[data-notification-preview="false"] [data-notification-work-item="${catering.id}"]`)
      .waitFor();

    // Enter leads into the task, Escape back to its row.
    const row = page.locator(`[data-work-row] [data-work-item="${catering.id}"]:visible`).first();
    // Resolved anew at each use, so it follows the focus. While nothing has the focus the read
    // fails, and the catch turns that into another round of the poll.
    const focused = page.locator(":focus");
    await row.press("Enter");
    await expect
      .poll(() => focused.getAttribute("data-notification-work-item").catch(() => undefined))
      .toBe(catering.id);
    await page.keyboard.press("Escape");
    await expect.poll(() => row.evaluate((element) => element.matches(":focus"))).toBe(true);
  },
);
