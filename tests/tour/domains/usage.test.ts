/*
 * Writes several hundred model calls spread over the last 45 days into the usage ledger, then
 * returns stops for usage by person, usage by agent and billing. Who, which model and how many
 * tokens are all derived from the loop index, so only the dates move with the clock.
 */
import { insertCall } from "../../../platform/control-plane/usage/ledger.ts";
import { createAgent } from "../../support/agents.ts";
import { tour } from "../tour.ts";

const DAY_MS = 86_400_000;
const MODELS = ["gpt-5.2", "claude-sonnet-4.5", "qwen3-72b-local"];
const PRICED = {
  mode: "PRICED",
  inputPerMillion: 3,
  outputPerMillion: 15,
  cacheReadPerMillion: 0.3,
  cacheWritePerMillion: 3.75,
};

tour("usage", async (app) => {
  const { plane, workspace, actorId } = app;
  const analyst = await createAgent(app, "Analyst");
  const finance = await createAgent(app, "财务助理");
  const people = [actorId, "5f0c6a52-7f0e-4c53-9a43-0d5f6c1b7e11"];
  plane.transaction(() => {
    for (let index = 0; index < 600; index += 1) {
      // Multiples of 11 take the local model; other indexes alternate by parity, so 1 gives model
      // 1, 2 gives model 0 and 22 gives model 2.
      const model = index % 11 === 0 ? 2 : index % 2;
      // Stays between 40,000 and 129,999: index 12 gives 95,028 % 90,000 = 5,028, hence 45,028
      // tokens.
      const tokens = 40_000 + ((index * 7919) % 90_000);
      const usedAt = Date.now() - (index % 45) * DAY_MS - (index % 7) * 60_000;
      // Little happens on Sundays.
      if (new Date(usedAt).getDay() === 0 && index % 5 > 0) continue;
      // Every third call, from index 2 on, has no worker and comes from the workbench. Model 2 is
      // stored without pricing.
      insertCall(plane, {
        workspace_id: workspace.id,
        actor_id: people[index % 5 === 0 ? 1 : 0] ?? "",
        worker_id: [analyst, finance, ""][index % 3] ?? "",
        project_id: "",
        runtime_id: "",
        source: index % 3 === 2 ? "WORKBENCH" : "RUN",
        provider: ["OPENAI", "ANTHROPIC", "CUSTOM"][model] ?? "",
        model: MODELS[model] ?? "",
        pricing: model === 2 ? undefined : PRICED,
        usedAt,
        elapsedMillis: tokens * 3,
        inputTokens: tokens,
        outputTokens: Math.round(tokens / 10),
        cacheReadTokens: tokens * 2,
        cacheWriteTokens: 0,
      });
    }
  });
  return [
    { name: "people", route: "/usage", prepare: (page) => page.getByRole("table").waitFor() },
    {
      name: "agent",
      route: "/usage",
      async prepare(page) {
        await page.getByRole("radio", { name: /^(智能体|Agents)$/ }).click();
        await page.getByRole("row", { name: /财务助理/ }).click();
        await page
          .getByRole("group", { name: /^(指标|Measure)$/ })
          .getByRole("button", { name: /^(费用|Cost)$/ })
          .click();
        // Indexes such as 7 pair the finance agent with this model, so the filtered table has such
        // a row.
        await page.getByRole("row", { name: /claude-sonnet/ }).waitFor();
      },
    },
    { name: "billing", route: "/billing", prepare: (page) => page.getByText("gpt-5.2").waitFor() },
  ];
});
