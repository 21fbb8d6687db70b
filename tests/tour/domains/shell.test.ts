/*
 * Adds three window tabs, pins one and activates another, then returns a stop for an unknown route
 * and one with a tab's menu open.
 */
import { tour } from "../tour.ts";

const TABS = [
  { id: "plan", route: "/projects", title: "2027 年度市场计划" },
  { id: "agents", route: "/agents", title: "Quarterly supplier review and renewal" },
  { id: "skills", route: "/skills", title: "技能" },
];

tour("shell", async (app) => {
  for (const tab of TABS) await app.invoke("tabs.apply", app.workspace.id, { kind: "add", tab });
  // Pinning and activating refer to tabs by id, so the tabs must be added first.
  await app.invoke("tabs.apply", app.workspace.id, { kind: "pin", tabId: "plan", pinned: true });
  await app.invoke("tabs.apply", app.workspace.id, { kind: "activate", tabId: "skills" });
  return [
    { name: "fallback", route: "/nothing-here" },
    {
      name: "tabs",
      route: "/inbox",
      async prepare(page) {
        await page.locator(".window-bar").getByRole("tab", { selected: true }).click({ button: "right" });
        await page.getByRole("menu").waitFor();
      },
    },
  ];
});
