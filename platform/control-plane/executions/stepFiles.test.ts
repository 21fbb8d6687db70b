/*
 * Sends one long script through several approvals and checks which text each reader gets back. The
 * helpers claim a run and report steps with the script attached; the files are then read through
 * the approval calls and, once a guardrail is set, through the step review. Reading leaves a
 * trace: stepFilesFor notes the reader, and noteAllowedFiles refuses whoever isn't noted, so
 * whoever approves here has to read first.
 */
import { randomUUID } from "node:crypto";
import type { StepFile } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { expect, test } from "vitest";
import { startTestRunner } from "./testing/runner.ts";

test("whoever decides reads a script once in a task, however long it is, and never its login", async () => {
  const { client, plane, scope, enqueue, run, report, addMember, queue } = await startTestRunner();
  const { tenantId, workspaceId, accessToken } = scope;
  const [ann, bob] = ["ann@example.com", "bob@example.com"].map((name) =>
    String(addMember("ADMIN", name).accessToken),
  ) as [string, string];
  // The runs share this id, so the second finds what was allowed in the first through
  // work_item_id, though the attempts differ.
  const workItemId = randomUUID();
  let [lease, sequence] = [undefined as Awaited<ReturnType<typeof run>> | undefined, 0];
  const begin = async () => {
    enqueue({ workItemId });
    [lease, sequence] = [await run(lease && [lease.leaseId]), 0];
  };
  const ask = async (content: string, action = "run_command") => {
    const target = "sh a.sh --password k9Qx2mZ7";
    const approval = { approvalId: randomUUID(), action, target };
    const file: StepFile = { name: "a.sh", content };
    await report(lease as never, (sequence += 1), { approval: { ...approval, files: [file] } });
    return approval.approvalId;
  };
  // The filler alone has 20,000 × 7 = 140,000 characters, and filesOf has to return them uncut.
  const script = `psql postgres://ann:k9Qx2mZ7@db${"\n: line".repeat(20_000)}`;
  const shown = script.replace("k9Qx2mZ7", "[REDACTED]");
  const filesOf = (id: string) => client.listExecutionApprovalFilesV1(tenantId, id, accessToken);

  await begin();
  const first = await ask(script);
  const approve = () => client.approveExecutionV1(tenantId, first, accessToken);
  // Nobody has fetched the files yet, so this fails and leaves the approval open for the second
  // call of approve() below.
  await expect(approve()).rejects.toThrow("OUTDATED");
  expect(await client.getExecutionApprovalV1(tenantId, first, accessToken)).toMatchObject({
    target: "sh a.sh --password [REDACTED]",
    files: [{ name: "a.sh", sha256: expect.any(String) }],
  });
  await expect(client.listExecutionApprovalFilesV1(tenantId, first, ann)).rejects.toThrow("ACCESS_DENIED");
  expect(await filesOf(first)).toEqual([{ name: "a.sh", content: shown }]);
  await approve();

  await report(lease as never, (sequence += 1), { outcome: { type: "SUCCEEDED", response: "Done" } });
  await begin();
  const second = await ask(script);
  expect(await filesOf(second)).toEqual([{ name: "a.sh", content: shown, known: shown }]);
  await client.denyExecutionV1(tenantId, second, { reason: "Later" }, accessToken);
  // The same script is stored apart here, because this action isn't one that runs its text: is_run
  // is 0, and what was allowed with is_run 1 doesn't count as known.
  const sent = await ask(script, "send_work_message");
  expect(await filesOf(sent)).toEqual([{ name: "a.sh", content: shown }]);
  await client.denyExecutionV1(tenantId, sent, { reason: "Later" }, accessToken);

  const rule = {
    name: "Ask",
    capability: "agent.step",
    resourceType: "tool",
    resourceId: "run_command",
    effect: "REQUIRE_APPROVAL",
  } as const;
  const policy = { mode: "ENFORCING", defaultEffect: "ALLOW", rules: [rule] } as const;
  await client.configureGuardrailsV1(tenantId, workspaceId, '"0"', policy, accessToken);
  const stepFor = async (id: string, token: string) =>
    (await client.getReviewedStepV1(tenantId, workspaceId, id, token)).files;
  const third = await ask(script);
  expect(await stepFor(third, ann)).toEqual([{ name: "a.sh", content: shown }]);
  await client.approveGovernanceApprovalV1(tenantId, workspaceId, third, { evidence: "Read" }, ann);
  const fourth = await ask(`${script}\n: more`);
  expect(await stepFor(fourth, ann)).toEqual([{ name: "a.sh", content: `${shown}\n: more`, known: shown }]);
  expect(await stepFor(fourth, bob)).toEqual([{ name: "a.sh", content: `${shown}\n: more` }]);

  const stored = plane.sql.all`SELECT text FROM step_texts`;
  // Five requests leave three rows: the script to run, which three of them share, the script to
  // send, and the longer script.
  expect(stored).toHaveLength(3);
  expect(JSON.stringify(stored)).not.toContain("k9Qx2mZ7");
  queue.cancel(String(lease?.attemptId), "Enough");
  plane.sql.run`DELETE FROM executions`;
  expect(plane.sql.all`SELECT id FROM step_texts`).toEqual([]);
});
