/*
 * Follows a few notifications through the bell, the list and the archive. They are sent straight
 * through the notifier service, and the open page has to pick them up without being reloaded. The
 * steps share one inbox, so each count and each empty list depends on what was read, archived or
 * restored before it.
 */
import type { InboxList } from "@corvane/client-sdk/inbox/types.ts";
import { notifier } from "../platform/control-plane/notifications/services.ts";
import { journey } from "./support/journey.ts";

journey("a notification is counted, opened from the panel, archived and restored", async ({ app }) => {
  const { page } = app;
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const notify = (title: string) =>
    app.plane.service(notifier).notify({
      workspaceId: app.workspace.id,
      recipientIds: [app.actorId],
      kind: "MENTION",
      source: "CHAT",
      title,
      body: `About the **${title}**`,
    });
  notify("budget");
  notify("roadmap");

  // The number describes the button, whose name stays.
  const bell = (count: string | RegExp) => button("通知").filter({ hasText: count });
  // Two notifications were sent, so the bell shows 2. Opening budget marks it as read and leaves
  // 1.
  await bell("2").click();
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /^budget/ })
    .click();
  const detail = page.getByRole("article");
  await detail.getByText("About the budget").waitFor();
  await bell("1").waitFor();

  await detail.getByRole("button", { name: "归档" }).click();
  await button(/^budget/).waitFor({ state: "detached" });
  await page.getByRole("radio", { name: "已归档" }).click();
  await button(/^budget/).click();
  await detail.getByRole("button", { name: "恢复" }).click();
  // Restoring the only archived entry has to leave this list empty.
  await page.getByText("还没有通知").waitFor();

  await page.getByRole("radio", { name: "未读" }).click();
  notify("hiring");
  await button(/^hiring/).waitFor();
  await button("全部标为已读").click();
  await page.getByText("没有未读通知").waitFor();
  await bell(/\d/).waitFor({ state: "detached" });

  // A link finds its notification on a later page, and among the archived ones.
  const { items } = await app.invoke<InboxList>("inbox.list", app.workspace.id, {
    scope: "ACTIVE",
    kind: "ALL",
  });
  // items was read once, so both ids stay known after hiring is archived and 130 newer entries
  // push roadmap down the list.
  const idOf = (title: string) => items.find((item) => item.title === title)?.id;
  await app.invoke("inbox.archive", app.workspace.id, [idOf("hiring")]);
  for (let count = 0; count < 130; count += 1) notify("later");
  for (const title of ["roadmap", "hiring"]) {
    await app.open(`/notifications?selected=${idOf(title)}`);
    await detail.getByText(`About the ${title}`).waitFor();
  }
});
