import { randomUUID } from "node:crypto";
import { englishOmissions } from "@corvane/client-sdk/results/omissions.ts";
import { expect, test } from "vitest";
import { unattended } from "./services.ts";
import { startTestRunner } from "./testing/runner.ts";
import { testTask } from "./testing/tasks.ts";

const HOUR = 60 * 60_000;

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
  const messages = [refusal("delete_file"), refusal("read_file", "TOOL_FILE_NOT_FOUND")];
  await report(await run(), 1, { messages, outcome: { type: "SUCCEEDED", response: "Done" } });
  const { response, omissions } = queue.result(id);
  expect(response).toBe("Done");
  const texts = [
    "4 steps were refused: Run a command (2) and Delete a file (2)",
    "1 step got no answer: Browse the web",
  ];
  expect(englishOmissions(omissions)).toEqual(texts);
  const { prompt } = await run();
  for (const text of texts) expect(prompt).toContain(text);
});

test("calls that nobody could allow are named, though nobody was asked", async () => {
  const { enqueue, run, report, queue } = await startTestRunner();
  const id = enqueue({ worker: unattended(testTask("Count").worker) });
  const messages = [refusal("run_command"), refusal("create_reminder", "TOOL_UNATTENDED")];
  await report(await run(), 1, { messages, outcome: { type: "SUCCEEDED", response: "Done" } });
  expect(queue.result(id).omissions).toEqual([
    { reason: "UNATTENDED", tool: "run_command", count: 1 },
    { reason: "UNATTENDED", tool: "create_reminder", count: 1 },
  ]);
});
