import type { AgentRunStart } from "@corvane/client-sdk/agents/activity.ts";
import { expect } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { seedWorkforce } from "./support/agents.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { connectProvider } from "./support/workbench.ts";

journey("an agent that a page created is tested on this desktop, with its instructions", async ({ app }) => {
  using provider = await startScriptedProvider(() => "The payment terms are sound.");
  await connectProvider(app, provider);
  const { id } = app.workspace;
  const [{ agent }, { untilState }] = await Promise.all([seedWorkforce(app), openExecutions(app)]);
  const { attemptId } = (await app.invoke(
    "agents.startTest",
    id,
    agent,
    3,
    "Review the contract.",
  )) as AgentRunStart;
  await untilState(attemptId, "SUCCEEDED");
  expect(await app.invoke("agents.loadTest", id, attemptId, 0)).toMatchObject({
    resultSummary: "The payment terms are sound.",
  });
  expect(JSON.stringify(provider.requests)).toContain("name your sources");
  expect(await app.invoke("agents.load", id, agent)).toMatchObject({
    selectedAgent: { runCount: 1, onlineState: "ONLINE", skillIds: [expect.any(String)] },
    selectedStatistics: { succeeded: 1 },
  });
});
