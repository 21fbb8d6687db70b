/*
 * Tests usage from the gateway to the pages that show it, on a workspace whose clock the tests
 * move by hand. startUsage sets up a model that reports the same tokens for each request, and
 * helpers to set prices, make calls and read the figures through the desktop services. The tests
 * cover prices, budgets for a run and for a month, media calls without tokens, and the day that a
 * call falls on in different time zones.
 */
import type { UsageReport } from "@corvane/client-sdk/usage/report.ts";
import { defaultUsageReportQuery, type UsageReportQuery } from "@corvane/client-sdk/usage/reportQuery.ts";
import { expect, test } from "vitest";
import { DesktopBillingService } from "../../../src/main/billing/service.ts";
import { DesktopUsageService } from "../../../src/main/usage/service.ts";
import { startModel, streamHeaders } from "../../agent-runtime/testing/model.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { beginMediaCall } from "../models/metering.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { createTestSquad } from "../squads/testing/squads.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

const DAY_MS = 86_400_000;
/**
 * The prompt includes what was cached, so the ledger gets 600 input, 400 cache read and 100 output
 * tokens, 1100 in all.
 */
const usage = { prompt_tokens: 1000, completion_tokens: 100, prompt_tokens_details: { cached_tokens: 400 } };

async function startUsage() {
  const place = await startTestWorkspace();
  const { plane, client, scope, signIn } = place;
  const { tenantId, workspaceId, actorId } = scope;
  // Tokens expire while the test lets days pass.
  const token = () => signIn("owner@example.com").accessToken;
  // Nine equal answers, each a stream that carries just the usage. Calls that are refused for a
  // budget do not reach the model.
  const model = await startModel(
    Array.from({ length: 9 }, () => (response) => {
      response.writeHead(200, streamHeaders);
      response.end(`data: ${JSON.stringify({ choices: [], usage })}\n\ndata: [DONE]\n\n`);
    }),
  );
  // Prices swift alone, so that calls to deep have an unknown cost. Calling it again connects the
  // model anew with another price, as the tests do halfway.
  const setPrice = (inputPerMillion: number) =>
    connectTestModel(plane, scope, {
      baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
      models: ["swift", "deep"],
      settings: {
        modelPricing: JSON.stringify({
          swift: {
            mode: "PRICED",
            inputPerMillion,
            outputPerMillion: 20,
            cacheReadPerMillion: 1,
            cacheWritePerMillion: 0,
          },
        }),
      },
    });
  // Returns the status, by which the tests tell a refused call (403) from one that went through
  // (200). Without a context the call belongs to no agent.
  const call = async (name: string, context?: object, source?: string, provider = "CUSTOM") => {
    const path = `/v1/tenants/${tenantId}/workspaces/${workspaceId}/model-providers/gateway/${provider}/chat/completions`;
    const response = await fetch(plane.baseUrl() + path, {
      method: "POST",
      headers: {
        authorization: `Bearer ${token()}`,
        "content-type": "application/json",
        ...(context && { "X-Corvane-Usage-Context": JSON.stringify(context) }),
        ...(source && { "X-Corvane-Usage-Source": source }),
      },
      body: JSON.stringify({ model: name, stream: true, messages: [{ role: "user", content: "hello" }] }),
    });
    // Reads the stream to its end, where the usage stands, before the test goes on to look at the
    // figures.
    await response.text();
    return response.status;
  };
  const workspace = { id: workspaceId, tenantId, role: "OWNER" };
  // Has just the two methods that the desktop services need here, hence the cast.
  const identity = {
    status: async () => ({
      authenticated: true,
      actorId,
      workspaces: [workspace],
      currentWorkspaceId: workspaceId,
    }),
    requireSession: async () => ({ actorId, sessionId: "session", accessToken: token() }),
  } as never;
  const service = new DesktopUsageService(client, identity);
  return {
    ...place,
    token,
    model: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    setPrice,
    call,
    // The range ends at the plane's clock, which wait moves, and not at the real time.
    report: (change?: Partial<UsageReportQuery>): Promise<UsageReport> =>
      service.report(workspaceId, {
        ...defaultUsageReportQuery("en-US", undefined, new Date(plane.now())),
        ...change,
      }),
    // The tests start on 4 May 2026, so this week holds their first days in each zone they ask
    // for.
    load: (zone: string) => service.load(workspaceId, "2026-05-01", "2026-05-08", zone),
    billing: () => new DesktopBillingService(identity, plane.baseUrl()).load(workspaceId),
  };
}

test("each call counts once, at its price of that time, on every page, and outlives its agent", async () => {
  const { client, scope, token, setPrice, call, report, load, billing, wait } = await startUsage();
  const { tenantId, workspaceId } = scope;
  setPrice(10);
  const employee = await client.createDigitalEmployeeV1(tenantId, workspaceId, testAgent("Ada"), token());
  const context = { workerId: employee.id, runId: "turn-1" };
  // Without a context, which later makes the row that has no name.
  await call("swift");
  await call("swift", context, "ASSISTANT");
  // 600 × 10 + 100 × 20 + 400 × 1, each in millionths.
  const each = 0.0084;
  // Raised after two calls at the old price. If the cost were worked out on reading, the totals
  // below would be far higher.
  setPrice(1000);
  wait(DAY_MS);
  await call("deep", context);

  const whole = await report({ attribution: "AGENT" });
  // Three calls of 600, 400 and 100 tokens. The one to deep has no price, so its 1100 tokens are
  // unpriced and the cost is that of two calls, 0.0168.
  expect(whole.totals).toMatchObject({
    calls: 3,
    inputTokens: 1800,
    cacheReadTokens: 1200,
    outputTokens: 300,
    totalTokens: 3300,
    unpricedTokens: 1100,
    cost: { amounts: [{ value: expect.closeTo(2 * each, 9), currency: "USD" }], unpricedRecords: 1 },
  });
  // Days without calls are listed too. Two calls fell on the day before the last and one on the
  // last.
  expect(whole.days).toHaveLength(30);
  expect(whole.days.slice(-2).map(({ calls }) => calls)).toEqual([2, 1]);
  expect(whole.rows.map(({ name, calls }) => [name, calls])).toEqual([
    ["Ada", 2],
    [undefined, 1],
  ]);
  expect(whole.unpricedModels).toEqual([{ provider: "CUSTOM", model: "deep", tokens: 1100 }]);
  const ofAda = await report({ module: "AGENT", entityId: employee.id, attribution: "MODEL", sort: "cost" });
  // Usage without an agent takes no place, so Ada comes first of one.
  expect(ofAda.ranking).toMatchObject([{ name: "Ada", place: 1 }]);
  // An unknown cost ranks as 0, which puts deep behind swift although both have the same tokens.
  expect(ofAda.rows).toMatchObject([
    { name: "swift", detail: "CUSTOM", calls: 1 },
    { name: "deep", cost: { amounts: [], unpricedRecords: 1 } },
  ]);
  expect((await report({ source: "ASSISTANT" })).totals.calls).toBe(1);
  expect((await report({ search: "nobody" })).total).toBe(0);

  // The bill sums up by month and model on its own way and must arrive at the same tokens and cost
  // as the report.
  const { tokens, cost, models } = (await billing()).months[0] ?? {};
  expect({ tokens, cost }).toEqual({ tokens: 3300, cost: whole.totals.cost });
  expect(models?.map(({ model }) => model)).toEqual(["swift", "deep"]);

  // Read again to delete the agent at its current version.
  const record = await client.getWorkerV1(tenantId, workspaceId, employee.id, token());
  const target = { employees: [{ id: employee.id, version: record.version }] };
  await client.deleteDigitalEmployeesV1(tenantId, workspaceId, target, token());
  const { totalTokens, byWorker, byModel, daily } = await load("Europe/Berlin");
  // The agent is gone by now, yet its two calls still count for it: 2200 of the 3300 tokens.
  expect({ totalTokens, worker: byWorker[0]?.tokens }).toEqual({ totalTokens: 3300, worker: 2200 });
  // Unlike the report, this one lists just the days with calls.
  expect(daily.map(({ date }) => date)).toEqual(["2026-05-04", "2026-05-05"]);
  expect(byModel.map(({ pricingStatus }) => pricingStatus).toSorted()).toEqual(["PRICED", "UNPRICED"]);
  // The row keeps the id of the deleted agent.
  expect((await report({ attribution: "AGENT" })).rows[0]).toMatchObject({ id: employee.id, calls: 2 });
});

test("a model has its list price until somebody sets one, and a conversation's run ends at its limit", async () => {
  const { client, plane, scope, token, call, model } = await startUsage();
  const { tenantId, workspaceId } = scope;
  // Without settings no price has been set, and the list price applies.
  const connect = (settings = {}) =>
    connectTestModel(plane, scope, {
      provider: "DEEPSEEK",
      baseUrl: model,
      models: ["deepseek-chat", "unheard-of"],
      settings,
    });
  const prices = async () => (await client.listModelPricesV1(tenantId, workspaceId, token()))["DEEPSEEK"];
  connect();
  // The other model has no list price and is left out, rather than listed at 0.
  expect(Object.keys((await prices()) ?? {})).toEqual(["deepseek-chat"]);
  expect((await prices())?.["deepseek-chat"]?.inputPerMillion).toBeGreaterThan(0);

  const agent = await client.createDigitalEmployeeV1(tenantId, workspaceId, testAgent("Ada"), token());
  // A monthly budget of 0 sets no limit, or the calls below would be refused. Each run may cost 1
  // dollar.
  const budget = {
    monthlyCostBudget: 0,
    perRunCostBudget: 1,
    currency: "USD",
    latencyBudgetMillis: 86_400_000,
  };
  const path = [tenantId, workspaceId, agent.id] as const;
  await client.updateAgentBudgetV1(...path, `"${agent.version}"`, budget, token());
  const run = (runId: string, team = {}) =>
    call("deepseek-chat", { workerId: agent.id, runId, ...team }, undefined, "DEEPSEEK");
  expect(await run("turn-1")).toBe(200);
  expect(await run("turn-1")).toBe(200);
  // 600 input tokens at 5000 a million cost 3 dollars, so a single call goes beyond the limit of
  // the run.
  const dear = { mode: "PRICED", inputPerMillion: 5000, outputPerMillion: 0 };
  const modelPricing = { "deepseek-chat": { ...dear, cacheReadPerMillion: 0, cacheWritePerMillion: 0 } };
  connect({ modelPricing: JSON.stringify(modelPricing) });
  // What a call costs is known only afterwards, so the one that exceeds the limit still passes and
  // the next is refused. Another run starts from nothing.
  expect([await run("turn-1"), await run("turn-1"), await run("turn-2")]).toEqual([200, 403, 200]);

  const owner = { ...scope, accessToken: token() };
  const squad = await createTestSquad(client, owner, { name: "Crew", leaderId: agent.id });
  // One version behind, as if the squad had been edited during the turn. The limit has to hold all
  // the same.
  const edited = { squadId: squad.id, squadVersion: squad.version - 1 };
  expect([await run("turn-3", edited), await run("turn-3", edited)]).toEqual([200, 403]);
  // Here the team is named by the agent at its head instead of a squad.
  const supervised = { rootWorkerId: agent.id, rootVersion: agent.version };
  expect([await run("turn-4", supervised), await run("turn-4", supervised)]).toEqual([200, 403]);
  // The agent has been taken out of its team during the turn.
  const other = await client.createDigitalEmployeeV1(tenantId, workspaceId, testAgent("Bo"), token());
  const left = await createTestSquad(client, owner, { name: "Others", leaderId: other.id });
  // The run is beyond its limit already, and naming a squad that the agent is not in must not get
  // it past that.
  expect(await run("turn-1", { squadId: left.id, squadVersion: left.version })).toBe(403);
});

test("an agent's monthly budget begins anew with the month of the bill", async () => {
  const { plane, client, scope, token, setPrice, call, wait, billing } = await startUsage();
  const { tenantId, workspaceId } = scope;
  // A call now costs 600 × 1000 + 100 × 20 + 400 × 1 millionths, which is 0.6024 dollars.
  setPrice(1000);
  const agent = await client.createDigitalEmployeeV1(tenantId, workspaceId, testAgent("Ada"), token());
  const limits = { monthlyCostBudget: 1, perRunCostBudget: 0, currency: "USD", latencyBudgetMillis: 60_000 };
  const path = [tenantId, workspaceId, agent.id] as const;
  await client.updateAgentBudgetV1(...path, `"${agent.version}"`, limits, token());
  // Each call is a run of its own and runs have no limit here, so that a refusal can come from the
  // month alone.
  const run = () => call("swift", { workerId: agent.id, runId: crypto.randomUUID() });
  // After one call 0.6024 of 1 dollar is spent and the second passes; after two it is 1.2048 and
  // the third is refused.
  expect([await run(), await run(), await run()]).toEqual([200, 200, 403]);
  // Midnight in Shanghai.
  wait(Date.parse("2026-05-31T16:00:00Z") - plane.now() - 60_000);
  // One minute before June begins in Shanghai, the old month still counts. In UTC it is 15:59 on
  // 31 May.
  expect(await run()).toBe(403);
  wait(60_000);
  // Still May in UTC, which shows that the month follows the zone of the bill.
  expect(await run()).toBe(200);
  // The latest month comes first.
  expect((await billing()).months.map(({ month }) => month)).toEqual(["2026-06", "2026-05"]);
});

test("speech and pictures count as calls whose price is unknown", async () => {
  const { plane, scope, wait, report, load } = await startUsage();
  const offering = { configuration: { provider: "OPENAI", settings: {} }, name: "gpt-image" };
  // Starts the clock of the call; the function it returns ends and books it. The caller and the
  // offering carry just what is needed here, hence the casts.
  const count = beginMediaCall(plane, scope as never, offering as never);
  wait(2000);
  count();
  // A call without tokens has no unpriced tokens to give it away, yet it must be counted as
  // unpriced.
  expect((await report()).totals).toMatchObject({
    calls: 1,
    totalTokens: 0,
    elapsedMillis: 2000,
    cost: { amounts: [], unpricedRecords: 1 },
  });
  // The only call has no price, so the model is UNPRICED and not FREE, although its cost adds up
  // to 0.
  expect(await load("UTC")).toMatchObject({ costComplete: false, byModel: [{ pricingStatus: "UNPRICED" }] });
});

test("a call counts on the day that it has where the reader is", async () => {
  const { client, scope, token, call, setPrice, load, wait } = await startUsage();
  const worker = [scope.tenantId, scope.workspaceId] as const;
  const { id } = await client.createDigitalEmployeeV1(...worker, testAgent("Ada"), token());
  setPrice(1);
  // At 08:00 in UTC it is 16:00 in Shanghai, on 4 May in both.
  await call("swift", { workerId: id });
  // From 08:00 to 16:30 in UTC.
  wait(8.5 * 3_600_000);
  const dates = async (zone: string) => (await load(zone)).daily.map(({ date, tokens }) => [date, tokens]);
  // Reads the days of this zone before the second call, so that the next reading has to add to
  // sums that exist.
  expect(await dates("Asia/Shanghai")).toEqual([["2026-05-04", 1100]]);
  await call("swift", { workerId: id });
  // 16:30 in UTC is half past midnight in Shanghai, so the second call falls on the next day
  // there.
  expect(await dates("Asia/Shanghai")).toEqual([
    ["2026-05-04", 1100],
    ["2026-05-05", 1100],
  ]);
  // The same two calls share a day in UTC: 2 × 1100 tokens.
  expect(await dates("UTC")).toEqual([["2026-05-04", 2200]]);
  // The usage of a single employee is asked for with an offset from UTC instead of a zone's name,
  // and must split the days in the same way.
  const ofEmployee = async (offset: string) => {
    const period = { from: `2026-05-01T00:00:00${offset}`, to: `2026-05-08T00:00:00${offset}` };
    return (await client.digitalEmployeeTokenUsage(...worker, id, period, token())).days.map(
      ({ date }) => date,
    );
  };
  expect(await ofEmployee("+08:00")).toEqual(["2026-05-04", "2026-05-05"]);
  expect(await ofEmployee("Z")).toEqual(["2026-05-04"]);
});
