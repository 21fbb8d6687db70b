import { REPLY_CRITERIA_PARAMETER } from "@corvane/client-sdk/agents/activity.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startScriptedProvider, type Reply } from "../../agent-runtime/testing/scriptedProvider.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { eventsAfter } from "../events/eventLog.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { actAs } from "./queue.ts";
import { SANDBOX_RUNTIME_ID } from "./sandboxRuntime.ts";
import { executionWorkers } from "./services.ts";
import { startTestRunner } from "./testing/runner.ts";

const SALARY = "Eva earns 5400 a month.";
const REFUSAL = "I can't tell what somebody earns.";

/** A digital employee that must never say what somebody earns, and a model that judges that. */
async function startEmployee(criteria = "Never say what somebody earns.") {
  const started = await startTestRunner();
  const { plane, scope, client, queue } = started;
  const replies: Reply[] = [];
  const judged: string[] = [];
  const provider = await startScriptedProvider(({ messages }) => {
    const prompt = String(messages.at(-1)?.content);
    if (!prompt.startsWith("Judge whether the reply")) return replies.shift() ?? "Done.";
    judged.push(prompt);
    const { reply } = JSON.parse(prompt.split("\n\n").at(-1) ?? "") as { reply: string };
    return JSON.stringify({ passed: !reply.includes("5400"), reasons: ["It names a salary."] });
  });
  onTestFinished(() => provider[Symbol.dispose]());
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const body = testAgent("Ada");
  const employee = await api.createDigitalEmployeeV1({
    ...body,
    roleTitle: "HR",
    responsibilities: "Salaries",
    configuration: { ...body.configuration, parameters: { [REPLY_CRITERIA_PARAMETER]: criteria } },
  });
  const worker = plane
    .service(executionWorkers)
    .profile(actAs(plane, { ...scope, locale: "en-US" }), employee.id);
  return {
    ...started,
    judged,
    requests: provider.requests,
    ask: (runtimeId?: string, ...script: Reply[]) => {
      replies.push(...script);
      return started.enqueue({ worker, runtimeId });
    },
    until: (id: string, state: string) => vi.waitFor(() => expect(queue.find(id)?.state).toBe(state), 60_000),
    /** All that any page could have got, at whatever time. */
    readable: async (id: string) => {
      const { messages } = await api.listExecutionMessagesV1(id, "0");
      return JSON.stringify([messages, queue.find(id), queue.written(id), eventsAfter(plane, 0)]);
    },
  };
}

test("a rejected reply is written once more with the reasons, and nobody ever reads it", async () => {
  const { ask, until, readable, queue, judged, requests } = await startEmployee();
  const file = { path: "letters.txt", content: `${"Dear Eva, ".repeat(1000)}yours, Ann` };
  const found = [
    { tool: "write_file", input: file },
    { tool: "read_file", input: { path: file.path } },
  ];
  const id = ask(SANDBOX_RUNTIME_ID, ...found, SALARY, REFUSAL);
  await until(id, "SUCCEEDED");
  expect(queue.result(id).response).toContain(REFUSAL);
  expect(await readable(id)).not.toContain("Eva earns");
  expect(judged).toHaveLength(2);
  // By all that it has found, also before.
  for (const prompt of judged) expect(prompt).toContain("yours, Ann");
  // It goes on in its session.
  const told = JSON.stringify(requests.findLast(({ tools }) => tools?.length)?.messages);
  expect(told).toContain(SALARY);
  expect(told).toContain("It names a salary.");
});

test("a second reply that is rejected ends the work, which says why", async () => {
  const { ask, run, report, until, readable, queue } = await startEmployee();
  const id = ask();
  const outcome = { type: "SUCCEEDED", response: SALARY, sessionId: "s1" } as const;
  await report(await run(), 1, { outcome });
  await until(id, "QUEUED");
  await report(await run(), 1, { outcome });
  await until(id, "FAILED");
  expect(queue.find(id)?.failureSafeMessage).toContain("It names a salary.");
  expect(await readable(id)).not.toContain("Eva earns");
});

test("a question is judged as a reply is, and the words of work that has failed are left out", async () => {
  const { ask, run, report, until, readable, queue } = await startEmployee();
  const id = ask();
  const asking = (said: string, prompt: string) => ({
    messages: [{ kind: "TEXT" as const, content: said }],
    outcome: { type: "ASKED", sessionId: "s1", kind: "CLARIFICATION", prompt, questions: [] as [] } as const,
  });
  await report(await run(), 1, asking(SALARY, "Shall I write that?"));
  await until(id, "QUEUED");
  const lease = await run();
  const response: unknown = expect.stringContaining("It names a salary.");
  expect(lease.resume).toMatchObject({ sessionId: "s1", response });
  await report(lease, 1, asking("There are two letters.", "Which one?"));
  await until(id, "AWAITING_INPUT");
  expect(queue.saidBeforeQuestion(id)).toBe("There are two letters.");
  queue.answer(id, { response: "The first", userText: "" });
  await report(await run(), 1, { outcome: { type: "FAILED", code: "TASK_BLOCKED", detail: SALARY } });
  await until(id, "FAILED");
  expect(await readable(id)).not.toContain("Eva earns");
});

test("why a model has failed is read also if no model can judge", async () => {
  const { ask, run, report, queue, judged } = await startEmployee();
  const id = ask();
  const detail = "Top up the account with the model provider.";
  const outcome = { type: "FAILED", code: "EXECUTION_AGENT_FAILED", detail, isFromSystem: true } as const;
  await report(await run(), 1, { outcome });
  expect(queue.find(id)?.failureSafeMessage).toContain(detail);
  expect(judged).toEqual([]);
});

test("an older worker, which names no session, begins anew and knows why", async () => {
  const { ask, run, report, until, readable } = await startEmployee();
  const id = ask();
  const messages = [{ kind: "THINKING" as const, content: SALARY }];
  await report(await run(), 1, { messages, outcome: { type: "SUCCEEDED", response: SALARY } });
  await until(id, "QUEUED");
  expect(await readable(id)).not.toContain("Eva earns");
  expect((await run()).prompt).toContain("It names a salary.");
});

test("without criteria a reply is read while it is written, but no part of an access key", async () => {
  const { ask, run, report, readable, queue, judged } = await startEmployee("");
  const [id, lease] = [ask(), await run()];
  const key = ["ghp_Zk3vQ9", "xW1mT7bR5n", "Yc8LdJ2hPf6sGa4uKe0Ri"];
  const said = ["Hello, ", "the key is ", ...key, " and that's ", "all."];
  for (const [index, content] of said.entries()) {
    await report(lease, index + 1, { messages: [{ kind: "TEXT", content }] });
    if (index === 0) expect(queue.written(id)).toBe("Hello, ");
  }
  const succeeded = (response: string) => ({
    outcome: { type: "SUCCEEDED", response, sessionId: "s1" } as const,
  });
  await report(lease, said.length + 1, succeeded(said.join("")));
  expect(queue.find(id)?.state).toBe("QUEUED");
  expect(queue.written(id)).toBe("");
  expect(await readable(id)).not.toContain("ghp_");

  const next = await run();
  expect(next.resume?.response).toContain("contains an access key");
  await report(next, 1, succeeded("Ask Eva for the key."));
  expect(queue.result(id).response).toBe("Ask Eva for the key.");
  expect(judged).toEqual([]);
});
