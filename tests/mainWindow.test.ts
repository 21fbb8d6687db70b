/*
 * Covers two things the main window must keep across reloads and restarts: the tabs of a
 * workspace, and the progress of the first-run guide. The tab test changes the order by mouse and
 * reads the titles again after a restart and in a new workspace. The guide test walks through the
 * steps, compares what the page shows with what was saved, and ends by asking the control plane
 * for the recorded answer.
 */
import { expect, test } from "vitest";
import { FIRST_RUN_GUIDE_REVISION } from "../src/shared/productSettings/firstRunGuideRequests.ts";
import type { WorkspaceTabsSnapshot } from "../src/shared/tabs/types.ts";
import { journey } from "./support/journey.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

journey("tabs are dragged and pinned, survive a restart, and belong to their workspace", async ({ app }) => {
  for (const title of ["Alpha", "Beta", "Gamma"]) {
    await app.invoke("tabs.apply", app.workspace.id, {
      kind: "add",
      tab: { id: title, route: `/${title}`, title },
    });
  }
  await app.page.reload();
  const tab = (name: string) => app.page.getByRole("tab", { name });
  // Keeps the titles that end in "a", which the three added tabs do. Other tabs, such as the one
  // for my work, stay out of the comparison.
  const titles = () => app.page.getByRole("tab").filter({ hasText: /a$/ }).allTextContents();

  // The intermediate mouse moves make this a gradual drag; a single jump may not be recognised as
  // one.
  await tab("Gamma").dragTo(tab("Alpha"), { steps: 10 });
  await expect.poll(titles).toEqual(["Gamma", "Alpha", "Beta"]);
  await tab("Beta").click({ button: "right" });
  await app.page.getByRole("menuitem", { name: "固定标签页" }).click();
  await app.page.locator("[role=tab][data-pinned]").waitFor();

  await app.restart();
  await app.page.locator('[data-destination="collaboration"]').click();
  // The pinned tab now comes first, and the other two keep the order the drag gave them.
  await expect.poll(titles).toEqual(["Beta", "Gamma", "Alpha"]);
  await app.enterNewWorkspace();
  await app.page.locator('[data-destination="collaboration"]').click();
  await tab("我的工作").waitFor();
  expect(await titles()).toEqual([]);
});

test("the first-run guide leads from the workbench to my work, and its answer reaches the control plane", async () => {
  await using app = await startSignedInApplication({ firstRunGuide: true });
  const guide = app.page.locator('[data-slot="first-run-guide"]');
  const next = guide.locator('[data-tone="primary"]');
  // Waiting for the step to change after a click keeps one step from being clicked twice. The loop
  // ends on an exact match, so the wanted step must still lie ahead.
  async function advanceTo(step: string) {
    const shown = () => guide.getAttribute("data-step");
    for (let current = await shown(); current !== step; current = await shown()) {
      await next.click();
      await expect.poll(shown).not.toBe(current);
    }
  }

  await app.page.locator('[data-destination="workbench"]').click();
  await advanceTo("9");
  await app.page.getByRole("tab", { name: "我的工作", selected: true }).waitFor();
  // The window shows a tab before it is saved, and a reload shows what was saved.
  await expect
    .poll(async () => {
      const saved = await app.invoke<WorkspaceTabsSnapshot>("tabs.load", app.workspace.id);
      return saved.tabs.find(({ id }) => id === saved.activeTabId)?.route;
    })
    .toBe("/inbox");
  await app.page.reload();
  expect(await guide.getAttribute("data-step")).toBe("9");
  await advanceTo("15");
  // This click leaves step 15 and is made outside advanceTo, so that the home is known to be there
  // before the walk goes on.
  await next.click();
  // The rest of it explains the home.
  await app.page.locator('[data-slot="today-home"]').waitFor();
  await advanceTo("17");
  await next.click();
  await guide.waitFor({ state: "detached" });
  await expect
    .poll(() => app.client.getFirstRunGuideV1(app.workspace.id, FIRST_RUN_GUIDE_REVISION, app.accessToken()))
    .toMatchObject({ state: "completed" });
  // A call that names another actor than the signed-in one must be refused, not answered for the
  // current user.
  await expect(
    app.invoke("productSettings.firstRunGuide", app.workspace.id, "somebody-else", "r"),
  ).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});
