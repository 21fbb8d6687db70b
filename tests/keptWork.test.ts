import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { expect } from "vitest";
import { journey } from "./support/journey.ts";
import { openWorkItems } from "./support/workItems.ts";

journey("two keys change one task, also when its new group isn't drawn yet", async ({ app }) => {
  const { page } = app;
  const { create, invoke } = openWorkItems(app);
  const assignees = [{ type: "MEMBER", id: app.actorId } as const];
  const others = Array.from({ length: 80 }, (_, index) =>
    create({ title: `Call guest ${index}`, status: index % 2 ? "TODO" : "BACKLOG", assignees }),
  );
  const moved = create({ title: "Book the venue", status: "TODO", assignees });
  await app.open("/issues");
  await page.getByRole("link", { name: "Book the venue" }).press("s");
  await page.keyboard.type("已取消");
  await page.getByRole("option", { name: "已取消", selected: true }).waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(async () => (await invoke<WorkItemDetail>("get", moved.id)).status).toBe("CANCELLED");
  const makeUrgent = async () => {
    await page.keyboard.press("p");
    await page.keyboard.type("紧急");
    await page.keyboard.press("Enter");
  };
  await makeUrgent();
  // The next task gets only what is meant for it.
  await page.keyboard.press("j");
  await makeUrgent();
  const urgent = async () => {
    const items = await Promise.all(others.map(({ id }) => invoke<WorkItemDetail>("get", id)));
    return items.filter(({ priority }) => priority === "URGENT").map(({ title }) => title);
  };
  await expect.poll(urgent).toEqual(["Call guest 79"]);
});

journey("what is typed into a dialog is asked about before the window closes", async ({ app }) => {
  const { page } = app;
  await app.open("/projects");
  await page.getByRole("button", { name: "创建第一个项目" }).click();
  const description = page.getByLabel("描述");
  await description.fill("Spring launch");
  const stay = page.getByRole("alertdialog").getByRole("button", { name: "取消" });
  await app.invoke("shell.closeWindow");
  await stay.click();
  expect(await description.inputValue()).toBe("Spring launch");
});
