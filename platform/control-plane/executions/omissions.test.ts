/*
 * Tests what a finished execution reports as omitted, meaning steps that were refused, got no
 * answer or could not be asked about. Each test starts its own runner, enqueues a task, takes a
 * lease with `run` and plays the agent by reporting approvals, tool results and an outcome under
 * that lease. The omissions are then read from the queue by execution id, so they exist only once
 * an outcome of success has been reported.
 */
import { randomUUID } from "node:crypto";
import { CONNECTOR_START_ACTION, OWN_LOGINS_ACTION } from "@corvane/client-sdk/executions/records.ts";
import { englishOmissions } from "@corvane/client-sdk/results/omissions.ts";
import { expect, test } from "vitest";
import { unattended } from "./services.ts";
import { startTestRunner } from "./testing/runner.ts";
import { testTask } from "./testing/tasks.ts";

const HOUR = 60 * 60_000;

/**
 * The content is a JSON string because messages carry text. All of these results have failed, so
 * only `errorCode` tells a refusal from another failure.
 */
const refusal = (tool: string, errorCode = "TOOL_PERMISSION_DENIED") => ({
  kind: "TOOL_RESULT" as const,
  tool,
  content: JSON.stringify({ status: "failed", text: "", errorCode }),
});

test("what an agent was refused stands beside its answer, and whoever goes on with that reads it", async () => {
  const { client, scope, enqueue, run, report, pass, queue } = await startTestRunner();
  const id = enqueue();
  enqueue({ after: id });
  const lease = await run();
  // Approvals, messages and the outcome of one lease share this count. The second run below has a
  // new lease and begins at 1 again.
  let sequence = 0;
  const ask = async (action: string) => {
    const approvalId = randomUUID();
    await report(lease, (sequence += 1), { approval: { approvalId, action, target: "A secret" } });
    return approvalId;
  };
  for (const action of ["run_command", "run_command", "delete_file"]) {
    await client.denyExecutionV1(scope.tenantId, await ask(action), { reason: "No" }, scope.accessToken);
    await report(lease, (sequence += 1), { messages: [refusal(action)] });
  }
  await ask("web_fetch");
  await report(lease, (sequence += 1), { outcome: { type: "SUSPENDED", sessionId: "s" } });
  pass(7 * 24 * HOUR);
  // Counts add up over both runs: `delete_file` was denied once before the pause and fails once
  // here, which makes 2, and with two of `run_command` 4. The missing file is no refusal and stays
  // out.
  const messages = [refusal("delete_file"), refusal("read_file", "TOOL_FILE_NOT_FOUND")];
  await report(await run(), 1, { messages, outcome: { type: "SUCCEEDED", response: "Done" } });
  const { response, omissions } = queue.result(id);
  expect(response).toBe("Done");
  const texts = [
    "4 steps were refused: Run a command (2) and Delete a file (2)",
    "1 step got no answer: Browse the web",
  ];
  expect(englishOmissions(omissions)).toEqual(texts);
  // The first execution is done, so this lease is for the one enqueued with `after`.
  const { prompt } = await run();
  for (const text of texts) expect(prompt).toContain(text);
});

test.for([
  [true, "UNATTENDED"],
  // Its requester has chosen never to be asked.
  [false, "REFUSED"],
] as const)("steps about which nobody was asked are named; unwatched: %s", async ([isUnwatched, reason]) => {
  const { enqueue, run, report, queue } = await startTestRunner();
  const id = enqueue({ isUnwatched, worker: unattended(testTask("Count").worker) });
  // The second code says by itself that nobody could be asked, so its reason is the same in both
  // cases, while that of `run_command` depends on `isUnwatched`.
  const messages = [refusal("run_command"), refusal("create_reminder", "TOOL_UNATTENDED")];
  await report(await run(), 1, { messages, outcome: { type: "SUCCEEDED", response: "Done" } });
  expect(queue.result(id).omissions).toEqual([
    { reason, tool: "run_command", count: 1 },
    { reason: "UNATTENDED", tool: "create_reminder", count: 1 },
  ]);
});

test("whoever could let it use their logins reads that it needed them", async () => {
  const { enqueue, run, report, queue } = await startTestRunner();
  const source = { type: "ASSISTANT_CHANNEL", id: "1" } as const;
  const id = enqueue({ source, isUnwatched: true, worker: unattended(testTask("Count").worker) });
  const lease = await run();
  // This request is never answered, yet gets no entry of its own: it shows as `needsLogins` on the
  // refused tool.
  const approval = { approvalId: randomUUID(), action: OWN_LOGINS_ACTION, target: OWN_LOGINS_ACTION };
  await report(lease, 1, { approval });
  const messages = [refusal("mcp__bank__read_balance")];
  await report(lease, 2, { messages, outcome: { type: "SUCCEEDED", response: "Done" } });
  expect(queue.result(id).omissions).toEqual([
    { reason: "UNATTENDED", tool: "mcp__bank__read_balance", count: 1, needsLogins: true },
  ]);
});

test.for([
  [{ isUnwatched: true }, "TOOL_CONNECTOR_SIGN_IN", ["CONNECTOR_AWAY"]],
  // It may only be slow.
  [{ isUnwatched: true }, "TOOL_CONNECTOR_TIMEOUT", []],
  // Whoever has asked reads the answer.
  [{ isUnwatched: false }, "TOOL_CONNECTOR_SIGN_IN", []],
  [{ isUnwatched: true, asksForLogins: true }, "TOOL_CONNECTOR_SIGN_IN", []],
] as const)(
  "an agent that did without a connector while nobody was there has not done all; %j, %s",
  async ([task, code, reasons]) => {
    const { enqueue, run, report, queue } = await startTestRunner();
    const id = enqueue(task);
    const messages = [refusal(CONNECTOR_START_ACTION, code)];
    await report(await run(), 1, {
      messages,
      outcome: { type: "SUCCEEDED", response: "The report is ready" },
    });
    // An empty list means that the answer stands without any omission, though the connector's
    // start had failed.
    expect(queue.result(id).omissions.map(({ reason }) => reason)).toEqual(reasons);
  },
);
