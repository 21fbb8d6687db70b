import { hash, randomBytes, randomUUID } from "node:crypto";
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { AvailableModelProviderRecord } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { expect, test, vi } from "vitest";
import { executionQueue } from "../../../../platform/control-plane/executions/services.ts";
import { requireExecution } from "../../../../platform/control-plane/executions/store.ts";
import { askHuman, listHumanRequests } from "../../../../platform/control-plane/executions/humanRequests.ts";
import { claimNext } from "../../../../platform/control-plane/executions/leases.ts";
import { endLease, finish } from "../../../../platform/control-plane/executions/transitions.ts";
import type { WorkspaceCaller } from "../../../../platform/control-plane/module.ts";
import { connectTestModel } from "../../../../platform/control-plane/models/testing/connectTestModel.ts";
import {
  runtimeRegistry,
  type RuntimeRegistration,
} from "../../../../platform/control-plane/runtimeIdentity/services.ts";
import { beginModelCall } from "../../../../platform/control-plane/usage/services.ts";
import { registerTestDesktop } from "../../../host/runtimeIdentity/testing/registeredDesktop.ts";
import type { AgentDelegate } from "../../agentRuntime/delegates.ts";
import { LEGACY_ROLLOUT } from "../../hostProgram/testing/fakes.ts";
import type { AgentsServiceOptions } from "../context.ts";
import { agentEdit, employeeEdit, startWorkforce } from "../testing/workforce.ts";
import { chooseInvocationModel } from "./invocationModel.ts";

type RuntimeIdentity = NonNullable<AgentsServiceOptions["runtimeIdentity"]>;

const go = {
  prompt: "Go",
  userText: "Go",
  isReadByOthers: false,
  conversationId: "talk",
  approvalPolicy: "always",
} as const;

async function startDesktop(
  enqueue = (direct: () => ReturnType<RuntimeIdentity["enqueueDirect"]>) => direct(),
) {
  const workforce = await startWorkforce();
  const { plane, owner, workspaceId } = workforce;
  const { identity } = await registerTestDesktop(plane, owner.scope);
  const runtimeIdentity = {
    executionLocationRollout: (id) => identity.executionLocationRollout(id),
    enqueueDirect: (input) => enqueue(() => identity.enqueueDirect(input)),
  } as RuntimeIdentity;
  const runtime = plane
    .service(runtimeRegistry)
    .defaultOf(workspaceId, owner.scope.actorId) as RuntimeRegistration;
  return {
    ...workforce,
    agents: owner.serviceWith({ runtimeIdentity }),
    queue: plane.service(executionQueue),
    claim: () => plane.transaction(() => ({ claimed: claimNext(plane, runtime) })).claimed,
  };
}

test.each([
  [
    "its response is lost",
    (direct: () => Promise<unknown>) => direct().then(() => Promise.reject(new TypeError("fetch failed"))),
  ],
  ["the desktop can't sign", () => Promise.reject(new Error("DESKTOP_RUNTIME_IDENTITY_NOT_READY"))],
])("a test runs exactly once when %s", async (_case, enqueue) => {
  const { agents, workspaceId, queue } = await startDesktop(enqueue);
  const run = await agents.startTest(
    workspaceId,
    await agents.create(workspaceId, agentEdit("Writer")),
    1,
    " Hello ",
    "Hello",
  );
  expect(queue.list({ workspaceId })).toMatchObject([
    { id: run.attemptId, runtimeId: run.runtimeId, taskBrief: "Hello" },
  ]);
});

test("runs wait for the worker's concurrency limit, keep it busy and are cancelled together", async () => {
  const { agents, workspaceId: id, owner, claim } = await startDesktop();
  const employee = await agents.create(id, employeeEdit("Ada", { concurrencyLimit: 1 }));
  const empty = { risks: [], openQuestions: [], nextActions: [], sourceMemoryIds: [] };
  await agents.updateMemorySnapshot(id, employee, 0, { ...empty, currentJudgment: "Prices will rise." });
  const start = (version = 1) =>
    agents.startRun(id, { ...go, workerId: employee, expectedVersion: version, kind: "DIGITAL_EMPLOYEE" });
  await expect(start(2)).rejects.toThrow("AGENT_RUN_VERSION_CHANGED");
  const [first, second] = [await start(), await start()];
  expect(claim()).toMatchObject({
    instructions: expect.stringMatching(/Ada.*Analyst.*Answer briefly/s),
    prompt: expect.stringContaining("Prices will rise"),
    approvalPolicy: "always",
  });
  expect(claim()).toBeUndefined();
  await agents.cancelTest(id, first.attemptId);
  expect(claim()?.attemptId).toBe(second.attemptId);
  expect(await owner.detail(employee)).toMatchObject({
    worker: { onlineState: "BUSY" },
    selectedRuns: { total: 2 },
  });
  await expect(agents.archive(id, employee, 1, "DIGITAL_EMPLOYEE")).rejects.toThrow(
    "WORKER_HAS_ACTIVE_EXECUTIONS",
  );
  expect(await agents.cancelExecutions(id, employee, "DIGITAL_EMPLOYEE")).toBe(1);
  expect((await owner.detail(employee)).worker).toMatchObject({
    onlineState: "ONLINE",
    runCount: 2,
    version: 1,
  });
});

test("a run that overspends has failed, and a spent month refuses the next", async () => {
  const { agents, workspaceId: id, owner, plane, queue } = await startDesktop();
  const prices = { inputPerMillion: 3, outputPerMillion: 0, cacheReadPerMillion: 0, cacheWritePerMillion: 0 };
  const modelPricing = JSON.stringify({ paid: { mode: "PRICED", ...prices } });
  connectTestModel(plane, owner.scope, {
    baseUrl: "http://127.0.0.1:9/v1",
    models: ["paid"],
    settings: { modelPricing },
  });
  const agent = await agents.create(id, agentEdit("Writer"));
  await agents.updateBudget(id, agent, 1, {
    monthlyCostBudget: 3,
    perRunCostBudget: 2,
    currency: "USD",
    latencyBudgetMillis: 5000,
  });
  const { attemptId } = await agents.startTest(id, agent, 2, "Go", "Go");
  expect(requireExecution(plane, attemptId).control.timeoutMs).toBe(5000);
  // The run's own token has the run as its session.
  const caller = { ...owner.scope, sessionId: attemptId, role: "OWNER" } as unknown as WorkspaceCaller;
  const pricing = { mode: "PRICED", ...prices };
  const call = { provider: "CUSTOM", model: "paid", pricing, source: "RUN" } as const;
  const begin = () => plane.service(beginModelCall)(caller, call);
  begin()({ inputTokens: 1_000_000, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 });
  expect(begin).toThrow("AGENT_RUN_BUDGET_EXCEEDED");
  expect(queue.find(attemptId)).toMatchObject({
    state: "FAILED",
    failureCode: "AGENT_RUN_BUDGET_EXCEEDED",
  });
  await expect(agents.startTest(id, agent, 2, "Again", "Again")).rejects.toThrow("AGENT_BUDGET_EXCEEDED");
});

test.each([
  ["waits", "Staff", undefined],
  ["was answered elsewhere", "Customers", true],
])("a service that didn't start a run that %s rejoins it", async (_case, response, wasAnsweredElsewhere) => {
  const { agents, workspaceId: id, tenantId, owner, plane, client, queue } = await startDesktop();
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["m"] });
  const ids = [await agents.create(id, agentEdit("Writer")), await agents.create(id, agentEdit("Other"))];
  const [writer, other] = (await agents.resolve(id, ids)) as [AgentDelegate, AgentDelegate];
  const { attemptId } = await agents.startRun(id, { ...go, workerId: writer.id, expectedVersion: 1 });
  const ask = (prompt: string) =>
    plane.transaction(() =>
      askHuman(plane, requireExecution(plane, attemptId), { kind: "CLARIFICATION", prompt, questions: [] }),
    );
  ask("For whom?");
  const humanRequestId = listHumanRequests(plane, attemptId)[0]?.requestId ?? "";
  const reply = { attemptId, humanRequestId, response: "Staff", userText: "Staff" };
  const restarted = owner.serviceWith({ delegationPolicy: { sleep: async () => ask("By when?") } });
  await expect(restarted.rejoinMention(id, other, reply)).rejects.toThrow("HUMAN_REQUEST_INVALID");

  if (wasAnsweredElsewhere)
    await client.resolveExecutionHumanRequestV1(
      tenantId,
      humanRequestId,
      { response, userText: response },
      owner.scope.accessToken,
    );
  const result = await restarted.rejoinMention(id, writer, reply);
  expect([result.output, result.wasAnsweredElsewhere]).toEqual(["By when?", wasAnsweredElsewhere]);
  expect(listHumanRequests(plane, attemptId).map((each) => each.response)).toEqual([response, undefined]);

  // A reply after the agent was edited starts a new run, so the old one must not go on waiting.
  const late = { ...reply, humanRequestId: result.humanRequestId ?? "" };
  for (const each of [{ ...writer, configurationVersion: 2 }, writer])
    await expect(restarted.rejoinMention(id, each, late)).rejects.toThrow("HUMAN_REQUEST_INVALID");
  expect(queue.find(attemptId)?.state).toBe("CANCELLED");
  expect(queue.list({ workspaceId: id })).toHaveLength(1);
});

test("the control plane learns who reads the answer, and one that can't know gets no run that others read", async () => {
  const { agents, workspaceId: id, owner, client, plane, queue } = await startDesktop();
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["m"] });
  const writer = await agents.create(id, agentEdit("Writer"));
  const start = (isReadByOthers: boolean) =>
    agents.startRun(id, { ...go, workerId: writer, expectedVersion: 1, isReadByOthers });
  const startFlow = () =>
    agents.startEmployeeOrchestrationFromWorkbench(id, {
      employeeId: writer,
      orchestrationId: writer,
      sessionId: writer,
      messageId: "1",
      input: "Go",
      isReadByOthers: true,
    });
  const unknown = new ControlPlaneFailure("ROUTE_NOT_FOUND", { status: 404 });
  for (const attempt of [() => start(true), startFlow]) {
    vi.spyOn(client, "prepareOpenDigitalEmployeeContextV1").mockRejectedValueOnce(unknown);
    await expect(attempt()).rejects.toThrow("CONTROL_PLANE_TOO_OLD");
  }
  expect(queue.list({ workspaceId: id })).toEqual([]);
  const runs = [await start(true), await start(false)];
  expect(runs.map(({ attemptId }) => queue.audience(attemptId).readers)).toEqual(["everybody", "member"]);
});

test("under the earlier policy the control plane starts tests and runs, with their attachments", async () => {
  const { workspaceId: id, owner, plane, queue, claim } = await startDesktop();
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["m"] });
  const executionLocationRollout = async () => LEGACY_ROLLOUT;
  const agents = owner.serviceWith({
    runtimeIdentity: { executionLocationRollout } as never,
    delegationPolicy: { sleep: async () => {} },
  });
  const writer = await agents.create(id, agentEdit("Writer", { model: "m" }));
  const ada = await agents.create(id, employeeEdit("Ada"));

  await using folder = await mkdtempDisposable(path.join(tmpdir(), "attachment-"));
  const file = path.join(folder.path, "data.bin");
  const bytes = randomBytes(1024 * 1024 + 1);
  await writeFile(file, bytes);
  const uri = pathToFileURL(file).href;
  const attachment = { id: randomUUID(), name: "data.bin", mediaType: "text/plain", size: bytes.length, uri };
  await expect(agents.uploadWorkbenchAttachments(id, [{ ...attachment, size: 1 }])).rejects.toThrow(
    "ATTACHMENT_UNAVAILABLE",
  );

  /** Plays the runner: it asks once, then finishes. */
  const work = ({ attemptId }: { attemptId: string }) => {
    if (queue.find(attemptId)?.state !== "QUEUED") return;
    const { inputs, answers = [], approvalPolicy } = claim() ?? {};
    expect(inputs).toMatchObject([{ sha256: hash("sha256", bytes) }]);
    expect(approvalPolicy).toBe("always");
    plane.transaction(() => {
      const execution = requireExecution(plane, attemptId);
      execution.record.resultSummary = `For ${answers[0]?.response}.`;
      endLease(plane, execution);
      if (answers.length > 0) finish(plane, execution, "SUCCEEDED");
      else askHuman(plane, execution, { kind: "CLARIFICATION", prompt: "For whom?", questions: [] });
    });
  };
  for (const delegate of await agents.resolve(id, [writer, ada])) {
    const asked = await agents.executeMention(
      id,
      delegate,
      { ...go, attachments: [attachment] },
      undefined,
      work,
    );
    const reply = { humanRequestId: "", ...asked, response: "staff", userText: "staff" };
    expect((await agents.continueMention(id, delegate, reply, undefined, work)).output).toBe("For staff.");
  }
  const { attemptId } = await agents.startTest(id, writer, 1, "Go", "Go");
  expect(queue.find(attemptId)).toMatchObject({ workerId: writer, source: { type: "AGENT_TEST" } });

  const upload = () => agents.uploadWorkbenchAttachments(id, [attachment]);
  const uploaded = await upload();
  expect(await upload()).toEqual(uploaded);
  // The newer version is gone before it can be read.
  const newer = { ...attachment, uri: `${uri}.gone`, asSent: attachment };
  expect(await agents.uploadWorkbenchAttachments(id, [newer])).toEqual(uploaded);
  // Redaction was switched on meanwhile.
  await writeFile(file, randomBytes(bytes.length));
  expect(await upload()).not.toEqual(uploaded);
});

const catalogue: AvailableModelProviderRecord[] = [
  {
    provider: "A",
    models: ["shared", "only"],
    defaultModel: "",
    isDefault: false,
    configurationId: "a",
    modelCapabilityMatrix: JSON.stringify({ A: { only: { reasoningEfforts: ["low", "high"] } } }),
  },
  { provider: "B", models: ["first", "shared"], defaultModel: "gone", isDefault: true, configurationId: "b" },
];

test.each([
  [{}, undefined, "B/first"],
  [{ model: "only" }, undefined, "A/only"],
  [{ model: "shared", modelConfigurationId: "B" }, undefined, "B/shared"],
  [{ model: "shared" }, undefined, undefined],
  [{ model: "only", modelConfigurationId: "b" }, undefined, undefined],
  [{ model: "withdrawn" }, { provider: "A", model: "shared" }, "A/shared"],
])("the model of %j with the fallback %j is %s", (choice, fallback, expected) => {
  const choose = () =>
    chooseInvocationModel(catalogue, { modelResolutionState: "RESOLVED", ...choice }, fallback);
  if (expected) expect(`${choose().provider}/${choose().model}`).toBe(expected);
  else expect(choose).toThrow("WORKBENCH_MODEL_CONFIGURATION_REQUIRED");
});

test.each([
  ["only", "HIGH", "high"],
  ["only", "MAX", undefined],
  ["first", "HIGH", undefined],
])("with the model %s an agent set to %s thinks as hard as %s", (model, thinkingLevel, expected) => {
  const choice = { model, thinkingLevel, modelResolutionState: "RESOLVED" } as const;
  expect(chooseInvocationModel(catalogue, choice).reasoningEffort).toBe(expected);
});
