/*
 * Creates a leader and three member agents, forms two squads from them, and returns stops for
 * squad lists, details, dialogs and the team overview. Both squads share the leader and members,
 * and differ in name, texts and routing. The first squad's id feeds the detail routes, while the
 * second squad's name is what the list stops wait for.
 */
import { createTestSquad } from "../../../platform/control-plane/squads/testing/squads.ts";
import { createAgent } from "../../support/agents.ts";
import { tour } from "../tour.ts";

tour("squads", async (app) => {
  const scope = { ...app.workspace, workspaceId: app.workspace.id, accessToken: app.accessToken() };
  const leaderId = await createAgent(app, "投标负责人");
  // Computed keys are awaited in turn, so the agents are created one after another and each id
  // maps to that member's text.
  const members = {
    [await createAgent(app, "招标文件解读")]: "提取评分标准与废标条款",
    [await createAgent(app, "Pricing analyst")]: "Builds the cost model",
    [await createAgent(app, "标书排版")]: "",
  };
  const bids = {
    name: "投标小队",
    description: "从解读招标文件到交付标书",
    instructions: "所有报价都要注明依据。\n交付前逐条核对废标条款。",
  };
  const { id } = await createTestSquad(app.client, scope, { ...bids, leaderId }, members);
  const review = { name: "Release review", routingStrategy: "CAPABILITY_MATCH" } as const;
  await createTestSquad(app.client, scope, { ...review, leaderId }, members);
  // The agents route carries JSON in its query, and encoding keeps the braces and quotes from
  // breaking the URL.
  return [
    { name: "list", route: "/squads", prepare: (page) => page.getByText("Release review").waitFor() },
    {
      name: "agents",
      route: `/agents?agentDirectory=${encodeURIComponent('{"groupBySquad":true}')}`,
      prepare: (page) => page.getByRole("button", { name: "Release review", exact: true }).waitFor(),
    },
    {
      name: "detail",
      route: `/squads/${id}`,
      prepare: (page) => page.getByText("Pricing analyst").waitFor(),
    },
    {
      name: "create",
      route: "/squads",
      async prepare(page) {
        await page.getByRole("button", { name: /新建小队|New squad/ }).click();
        await page.getByRole("dialog").getByRole("combobox").first().waitFor();
      },
    },
    {
      name: "member",
      route: `/squads/${id}`,
      async prepare(page) {
        await page.getByText("Pricing analyst").click();
        await page.getByRole("dialog").getByRole("tablist").waitFor();
      },
    },
    {
      name: "overview",
      route: "/work",
      // The anchored patterns accept the Chinese or the English label, but not a longer name that
      // merely contains it.
      async prepare(page) {
        await page.getByRole("button", { name: /^(AI 团队|AI team)$/ }).click();
        await page.getByRole("tab", { name: /^(小队|Squads)$/ }).click();
        await page.locator("[data-slot=desktop-intelligence-page]").getByText("Release review").waitFor();
      },
    },
  ];
});
