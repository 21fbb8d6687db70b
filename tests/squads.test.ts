/*
 * Forms a squad in the pages and then looks for it wherever it should appear: among the agents, in
 * its organization and in the mention list of the message box. The first agents and the
 * organization are made by direct calls, since only the squad is under test. Every later screen
 * relies on Crew and on Checker, who replaces Lead as its leader, so the parts cannot change
 * places.
 */
import { expect } from "vitest";
import { createAgent } from "./support/agents.ts";
import { journey } from "./support/journey.ts";

journey("a user forms a squad, finds it in its organization and mentions it", async ({ app }) => {
  const { page } = app;
  await createAgent(app, "Lead");
  await createAgent(app, "Writer");
  const organization = { name: "Sales", description: "" };
  await app.client.createOrganizationV1(app.workspace.id, organization, app.accessToken());
  async function choose(field: string, option: string) {
    await page.getByRole("combobox", { name: field, exact: true }).click();
    await page.getByRole("option", { name: option }).click();
  }

  await app.open("/squads");
  await page.getByRole("button", { name: "新建小队" }).first().click();
  await page.getByRole("textbox", { name: "名称" }).fill("Crew");
  await choose("负责人", "Lead");
  await choose("所属组织", "Sales");
  await choose("智能体与数字员工", "Writer");
  // The list of the last field is still open after the choice; Escape closes it and leaves the
  // form.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "创建", exact: true }).click();

  await page.getByRole("button", { name: "新建智能体" }).click();
  await page.getByRole("textbox", { name: "名称" }).fill("Checker");
  await page.getByRole("button", { name: "创建", exact: true }).click();
  await page.getByRole("button", { name: "Checker 的操作" }).click();
  await page.getByRole("menuitem", { name: "设为负责人" }).click();
  // The label is sought inside Checker's own entry, because Lead was chosen as leader before.
  await page.getByRole("listitem").filter({ hasText: "Checker" }).getByText("负责人").waitFor();

  // The way back from a squad leads to the agents as they were listed.
  await app.open("/agents");
  const grouping = page.getByRole("checkbox", { name: "按小队分组" });
  await grouping.click();
  await page.getByRole("button", { name: "Crew", exact: true }).click();
  await page.locator("[data-slot=page-header]:visible").getByRole("button", { name: "返回" }).click();
  // Nobody ticks the grouping again, so a row with both names shows that it outlasted the visit to
  // the squad.
  await page.getByRole("row", { name: /Crew.*Checker.*负责人/ }).waitFor();

  await app.open("/organizations");
  await page.getByRole("tab", { name: "小队" }).click();
  await page.getByRole("row", { name: /Crew.*Checker/ }).click();
  await page.getByRole("dialog").getByRole("heading", { name: "Crew" }).waitFor();
  await page.keyboard.press("Escape");

  await app.open("/work");
  const editor = page.getByRole("textbox", { name: "消息" });
  // Single key presses let the mention list open as it would for a user typing.
  await editor.pressSequentially("@Cr");
  await page.getByRole("option", { name: "Crew" }).click();
  await expect.poll(() => editor.textContent()).toContain("Crew");
});
