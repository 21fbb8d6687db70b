/*
 * Seeds one agent and one digital employee in the running application, then gives the tour the
 * pages to visit. Their ids are built into the routes, so seeding must be done before the list is
 * made. Where a route alone doesn't show the wanted state, `prepare` clicks or types its way
 * there.
 */
import type { AgentsData } from "@corvane/client-sdk/agents/pageData.ts";
import type { Page } from "playwright-core";
import { seedWorkforce } from "../../support/agents.ts";
import { tour } from "../tour.ts";

const press = (page: Page, name: RegExp) => page.getByRole("button", { name }).first().click();
const openHandbook = (page: Page) => page.getByText("供应商管理手册.md").click();

tour("agents", async (app) => {
  const { agent, employee } = await seedWorkforce(app);
  const { skills } = await app.invoke<AgentsData>("agents.load", app.workspace.id, agent);
  const ofAgent = (tab: string) => ({ name: tab, route: `/agents/${agent}?tab=${tab}` });
  // Entries that spread this and then set `name` keep the route. Otherwise three states of the
  // knowledge tab would share one name.
  const ofEmployee = (tab: string) => ({
    name: `employee-${tab}`,
    route: `/digital-employees/${employee}?tab=${tab}`,
  });
  return [
    { name: "directory", route: "/agents" },
    ...["skills", "releases", "permissions"].map(ofAgent),
    { name: "skill", route: `/agents/${agent}/skills/${skills[0]?.id}` },
    {
      name: "create",
      route: "/digital-employees?create=1",
      prepare: (page) => press(page, /更多选项|More options/),
    },
    ...["overview", "settings", "memory", "team"].map(ofEmployee),
    {
      ...ofEmployee("knowledge"),
      name: "graph",
      async prepare(page) {
        await openHandbook(page);
        await page.getByRole("tab", { name: /图谱|Graph/ }).click();
        // Anchored, so a longer button name that merely contains the word doesn't match.
        await press(page, /^付款$/);
      },
    },
    {
      ...ofEmployee("knowledge"),
      name: "upload-limits",
      async prepare(page) {
        await press(page, /^(?:上传|Upload)$/);
        await press(page, /修改限制|Change limits/);
      },
    },
    {
      ...ofEmployee("knowledge"),
      name: "retrieval",
      async prepare(page) {
        await press(page, /检索测试|Test retrieval/);
        await page.getByRole("textbox").fill("供应商付款");
        await page.keyboard.press("Enter");
        // The search runs after Enter, so the page is ready only once a first result is there.
        await page.getByRole("article").first().waitFor();
      },
    },
  ];
});
