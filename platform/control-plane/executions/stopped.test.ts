/*
 * Checks what people are told when work stops because of a spent budget, a removed computer or a
 * requester who has left. setUp makes a workspace with one agent and gives `begin`, which creates
 * and starts a task, and `notices`, which reads the stored notifications. The tests cause the stop
 * and then compare the text that reached the person concerned. They move the clock and call
 * functions such as fireDueSchedules and stopForFormerMembers themselves, before they look at the
 * notices that depend on these.
 */
import { expect, test } from "vitest";
import { startModel, streamHeaders } from "../../agent-runtime/testing/model.ts";
import { runTable } from "../automations/store.ts";
import { tellOfFormerMembers } from "../memberships/formerMembers.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { deleteRuntime, planDeletion } from "../runtimes/deletion.ts";
import { fireDueSchedules } from "../triggers/schedules.ts";
import { workItemRecords } from "../workItems/services.ts";
import { loadItem, strandedTasks } from "../workItems/store.ts";
import { createWorkAgent } from "../workItems/testing/agents.ts";
import { actAs } from "./queue.ts";
import { SANDBOX_RUNTIME_ID } from "./sandboxRuntime.ts";
import { startTestRunner } from "./testing/runner.ts";
import { stopForFormerMembers } from "./transitions.ts";

async function setUp() {
  const started = await startTestRunner();
  const { plane, client, scope } = started;
  const { accessToken, actorId } = scope;
  const agent = await createWorkAgent(client, scope, accessToken, "Ada");
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const records = plane.service(workItemRecords);
  return {
    ...started,
    agent,
    caller,
    /** Gives the agent a task, which its requester's computer begins. */
    begin: (title: string, by = caller) => {
      const item = records.create(by, { title, assignees: [{ type: "AGENT", id: agent.id }] });
      // The one desktop that setUp registers is the owner's, so a task of anybody else is sent to
      // the sandbox runtime. For the owner, undefined leaves the choice of computer to `start`.
      const runtimeId = by === caller ? undefined : SANDBOX_RUNTIME_ID;
      const [execution] = records.start(by, item, { runtimeId });
      return { id: item.id, attemptId: execution?.id ?? "" };
    },
    // Oldest first, each as "title: body", which is why the patterns below can expect the task and
    // the reason in one string.
    notices: (to = actorId) =>
      plane.sql.all`SELECT title, body FROM notifications WHERE actor_id = ${to} ORDER BY rowid`.map((row) =>
        Object.values(row).join(": "),
      ),
  };
}

test("a task and a scheduled automation whose agent reaches its limit for a run say so, and don't try again", async () => {
  const { plane, client, scope, agent, begin, run, pass, notices } = await setUp();
  const { tenantId, workspaceId, accessToken } = scope;
  const path = [tenantId, workspaceId] as const;
  const budget = { monthlyCostBudget: 0, perRunCostBudget: 1, currency: "USD", latencyBudgetMillis: 60_000 };
  await client.updateAgentBudgetV1(...path, agent.id, `"1"`, budget, accessToken);
  const usage = { prompt_tokens: 1000, completion_tokens: 0 };
  // Two replies are enough for the four calls: the first call of a run already passes its limit,
  // so the second isn't meant to get through to the model.
  const model = await startModel(
    Array.from({ length: 2 }, () => (response) => {
      response.writeHead(200, streamHeaders);
      response.end(`data: ${JSON.stringify({ choices: [], usage })}\n\ndata: [DONE]\n\n`);
    }),
  );
  // A reply reports 1,000 input tokens, which cost 1,000 / 1,000,000 × 2,000 = 2, twice the 1 that
  // a run may spend.
  const dear = { mode: "PRICED", inputPerMillion: 2000, outputPerMillion: 0 };
  const modelPricing = { m: { ...dear, cacheReadPerMillion: 0, cacheWritePerMillion: 0 } };
  connectTestModel(plane, scope, {
    baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    models: ["m"],
    settings: { modelPricing: JSON.stringify(modelPricing) },
  });
  /** The agent calls its model until its limit is reached. */
  const work = async () => {
    const { taskToken } = await run();
    const url = `${plane.baseUrl()}/v1/tenants/${tenantId}/workspaces/${workspaceId}/model-providers/gateway/CUSTOM/chat/completions`;
    const headers = { authorization: `Bearer ${taskToken}`, "content-type": "application/json" };
    const body = JSON.stringify({ model: "m", stream: true, messages: [{ role: "user", content: "hello" }] });
    // Reading the stream to its end lets the usage in it arrive before the next call is made.
    for (let call = 0; call < 2; call += 1)
      await (await fetch(url, { method: "POST", headers, body })).text();
  };

  const task = begin("Report");
  await work();
  expect(loadItem(plane, task.id)?.status).toBe("BLOCKED");
  expect(notices()).toEqual([expect.stringMatching(/Report.*: .*budget for one run/)]);

  const { id } = await client.createAutomationV1(
    ...path,
    {
      title: "Daily",
      description: "Sum up",
      mode: "RUN_ONLY",
      concurrencyPolicy: "SKIP",
      executorKind: "AGENT",
      executorId: agent.id,
      subscriberIds: [],
      triggers: [{ kind: "SCHEDULE", enabled: true, schedule: "0 * * * *", timezone: "UTC" }],
      reliabilityPolicy: {
        timeoutSeconds: 600,
        maxAttempts: 3,
        initialBackoffSeconds: 60,
        failurePauseThreshold: 3,
      },
    },
    accessToken,
  );
  await client.authorizeAutomationRunsV1(...path, id, accessToken);
  // Whatever the time is now, an hour takes the clock to or past a full hour, when the schedule is
  // due.
  pass(60 * 60_000);
  while (fireDueSchedules(plane));
  await work();
  // The list must hold exactly one run, so a further one would fail here although maxAttempts is
  // 3.
  expect(runTable.list(plane, scope, { where: { automationId: id } }, 5)).toMatchObject([
    { status: "FAILED", failure: { code: "AGENT_RUN_BUDGET_EXCEEDED", subject: "Ada" } },
  ]);
  expect(notices().slice(1)).toEqual([expect.stringMatching(/Daily.*“Ada”单次运行的预算已用完/)]);
});

test("a task says that its computer was removed, and administrators hear whose tasks stand still", async () => {
  const { plane, client, scope, caller, begin, queue, addMember, notices } = await setUp();
  const { attemptId } = begin("Report");
  const runtimeId = queue.find(attemptId)?.runtimeId ?? "";
  const { confirmation } = planDeletion(plane, caller, runtimeId);
  deleteRuntime(plane, caller, runtimeId, { mode: "DELETE_REFERENCES", confirmation });
  expect(notices()).toEqual([expect.stringMatching(/Report.*: The computer that did the work/)]);

  const bob = addMember("MEMBER");
  const admin = addMember("ADMIN");
  const left = begin("Figures", actAs(plane, { ...bob, locale: "en-US" }));
  await client.leaveWorkspaceV1(scope.workspaceId, '"1"', bob.accessToken);
  // The execution is stopped first; only then does its task stand still, which tellOfFormerMembers
  // reports to the administrators.
  stopForFormerMembers(plane);
  expect(queue.find(left.attemptId)?.failureCode).toBe("EXECUTION_REQUESTER_LEFT");
  tellOfFormerMembers(plane);
  expect(notices(admin.actorId)).toEqual([expect.stringContaining("Figures")]);
  // Only the task of the former member counts; the first, whose computer was removed, isn't among
  // them.
  expect(strandedTasks(plane)).toHaveLength(1);
  queue.retry(caller, left.attemptId, SANDBOX_RUNTIME_ID);
  expect(strandedTasks(plane)).toEqual([]);
});
