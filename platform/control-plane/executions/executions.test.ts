/*
 * Runs the queue, leases, approvals and limits of executions against a control plane, from the
 * view of a worker and of members. `startTestRunner` gives each test a scope of its own. `run`
 * claims an execution and begins it, `claim` only leases it, and both are passed the leases that
 * the worker still holds. `report` then sends numbered results, and `keepAlive` renews a lease and
 * brings back directives. `pass` moves the time and applies what falls due, while `wait` only
 * moves it.
 */
import { randomUUID } from "node:crypto";
import { LEASE_DURATION_MS, LEASE_LOST } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import {
  CONNECTOR_START_ACTION,
  FILE_DELIVERY,
  OWN_LOGINS_ACTION,
} from "@corvane/client-sdk/executions/records.ts";
import { NO_USAGE } from "@corvane/client-sdk/executions/usage.ts";
import { isRealtimeExecutionLifecycleEvent } from "@corvane/client-sdk/realtime/events.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { eventsAfter, readEvents } from "../events/eventLog.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { pendingApprovalText, requireApproval } from "./approvals.ts";
import { SANDBOX_RUNTIME_ID } from "./sandboxRuntime.ts";
import { workItemRecords } from "../workItems/services.ts";
import { storeFile } from "../files/fileStore.ts";
import { listHumanRequests } from "./humanRequests.ts";
import { actAs } from "./queue.ts";
import { downtime, OUTPUT_OWNER } from "./services.ts";
import { requireExecution } from "./store.ts";
import { countActiveLeases } from "../runtimeIdentity/registry.ts";
import { runtimeRegistry, type RuntimeRegistration } from "../runtimeIdentity/services.ts";
import { registerTestDesktop } from "../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { startTestRunner } from "./testing/runner.ts";
import { decideApproval, timeOutOverdue } from "./transitions.ts";

const MINUTE = 60_000;

const succeeded = { outcome: { type: "SUCCEEDED", response: "Three" } } as const;

test("a waiting claim gets new work, and claims go by priority until the slots are taken", async () => {
  const { enqueue, claim } = await startTestRunner();
  // Nothing is queued yet, so this claim stays open until the next line gives it work.
  const waiting = claim([], 20_000);
  const first = enqueue();
  const leases = [await waiting];
  const ids = [0, 5, 0, 0].map((priority) => enqueue({ priority }));
  // Each claim names the leases held so far, which fill the slots. Priority 5 goes first, then
  // equal priorities in order of arrival; with `first` and three more at work the fourth claim
  // here finds no slot, and `ids[3]` stays queued.
  for (let count = 0; count < 4; count += 1)
    leases.push(await claim(leases.flatMap((each) => each?.leaseId ?? [])));
  expect(leases.map((each) => each?.attemptId)).toEqual([first, ids[1], ids[0], ids[2], undefined]);
});

test("a claim that arrives late takes no work from the worker that has begun it since", async () => {
  const { enqueue, run, claim, queue } = await startTestRunner();
  const id = enqueue();
  const workerId = randomUUID();
  // The worker numbers its claims. Number 1 names no lease because it was sent before number 2 was
  // answered, so it must not count as proof that the work was lost.
  await run([], { workerId, number: 2 });
  expect(await claim([], 0, { workerId, number: 1 })).toBeUndefined();
  expect(queue.find(id)?.state).toBe("RUNNING");
  // Both of these know that the worker no longer has it.
  expect(await claim([], 0, { workerId, number: 3 })).toMatchObject({ attemptId: id });
  // A different worker counts from 1 for itself, so its number isn't compared with that of the
  // first.
  expect(await claim([], 0, { workerId: randomUUID(), number: 1 })).toMatchObject({ attemptId: id });
});

test("a computer without a free slot is busy only while it runs something", async () => {
  const { plane, scope, client, enqueue, claim } = await startTestRunner();
  const queued = async () => {
    // No slot is free in either case; what tells them apart is a lease on that computer. Before
    // the claim there is none; afterwards the first execution has one, and the second gets the
    // other reason.
    plane.sql.run`UPDATE runtime_registrations SET readiness = 'READY', available_slots = 0`;
    const { tenantId, workspaceId, accessToken } = scope;
    const page = await client.pageExecutionsV1(tenantId, workspaceId, { states: ["QUEUED"] }, accessToken);
    return page.items.map(({ queueReason }) => queueReason);
  };
  enqueue();
  expect(await queued()).toEqual(["TARGET_NOT_READY"]);
  await claim();
  enqueue();
  expect(await queued()).toEqual(["RUNNER_CAPACITY_FULL"]);
});

test("a repeated report is applied once, and a stale lease or token changes nothing", async () => {
  const { enqueue, run, report, pass, queue, plane, scope, keepAlive } = await startTestRunner();
  const id = enqueue();
  const stale = await run();
  const text = { messages: [{ kind: "TEXT" as const, content: "One" }] };
  await report(stale, 1, text);
  // The same sequence number again, as after a lost response: the log stays at version 1.
  await report(stale, 1, text);
  expect(queue.find(id)?.logVersion).toBe(1);
  pass(LEASE_DURATION_MS - 1);
  // Renewed 1 ms before its end, the lease lasts for almost twice its length in all, and the later
  // `pass(1)` ends it.
  await keepAlive(stale);
  pass(LEASE_DURATION_MS - 1);
  expect(queue.find(id)?.state).toBe("RUNNING");

  pass(1);
  const current = await run();
  const before = queue.find(id);
  await expect(report(stale, 2, succeeded)).rejects.toThrow(LEASE_LOST);
  // The right lease with the old fencing token is refused as well; both have to fit.
  await expect(report({ ...current, fencingToken: stale.fencingToken }, 1, succeeded)).rejects.toThrow(
    LEASE_LOST,
  );
  expect(queue.find(id)).toEqual(before);

  // Sequence numbers begin again at 1 with the new lease.
  await report(current, 1, succeeded);
  // A cancellation after the end changes nothing and returns the state as it is.
  expect(queue.cancel(id, "Too late").state).toBe("SUCCEEDED");
  const types = readEvents(plane, scope, "0")
    ?.filter(({ aggregateId }) => aggregateId === id)
    .map(({ eventType }) => eventType.slice("EXECUTION_".length));
  expect(types?.filter((type) => type !== "MESSAGES_APPENDED").join(" ")).toBe(
    "QUEUED LEASED RUNNING COMPUTER_AWAY QUEUED LEASED RUNNING SUCCEEDED",
  );
});

test("neither an agent whose model answers nor a new worker is said to wait for the model", async () => {
  const { plane, enqueue, run, report, pass, queue } = await startTestRunner();
  const id = enqueue();
  const messages = [{ kind: "PROGRESS" as const, content: "", tool: "model_wait" }];
  const progressSummary = "The model is busy";
  // Reads `lease` from further down, so it can only be called once the first run has begun.
  const wait = async (sequence: number) => {
    await report(lease, sequence, { messages, progressSummary });
    expect(queue.find(id)).toMatchObject({ state: "RUNNING", waitsForModel: true, progressSummary });
    // So that lists say it, too.
    const { eventType = "" } = eventsAfter(plane, 0).at(-1)?.envelope ?? {};
    expect(isRealtimeExecutionLifecycleEvent(eventType)).toBe(true);
  };
  const isOver = () => {
    const { state, waitsForModel, progressSummary: said } = queue.find(id) ?? {};
    expect([state, waitsForModel, said]).toEqual(["RUNNING", undefined, undefined]);
  };
  const lease = await run();
  await wait(1);
  // The model has answered, so both the flag and its summary go.
  await report(lease, 2, { messages: [{ kind: "THINKING", content: "Well" }] });
  isOver();
  await wait(3);
  // The wait belongs to the lost lease and doesn't pass to the next worker.
  pass(LEASE_DURATION_MS);
  await run();
  isOver();
});

test("only the requester approves, a task approval covers later calls, and approved work is never restarted", async () => {
  const { enqueue, run, report, claim, keepAlive, queue, client, scope, addMember } = await startTestRunner();
  const { tenantId, accessToken } = scope;
  const id = enqueue({ workItemId: randomUUID() });
  const lease = await run();
  const approval = () => ({ approvalId: randomUUID(), action: "run_command", target: "deploy" });
  const [first, second] = [approval(), approval()];
  await report(lease, 1, { approval: first });
  await expect(
    client.approveExecutionV1(tenantId, first.approvalId, addMember("ADMIN").accessToken),
  ).rejects.toThrow("EXECUTION_REQUESTER_REQUIRED");
  // Started before the approval and awaited after it, so the open request has to bring the
  // decision.
  const directives = keepAlive(lease, 0, 8000);
  await client.approveExecutionTaskScopeV1(tenantId, first.approvalId, accessToken);
  expect((await directives).approval).toMatchObject({ approvalId: first.approvalId, status: "APPROVED" });
  await report(lease, 2, { approval: second });
  // Nobody has decided this one: the task approval of the same action covers it at once.
  expect((await keepAlive(lease)).approval).toEqual({ approvalId: second.approvalId, status: "APPROVED" });

  // A new worker holds no lease.
  expect(await claim()).toBeUndefined();
  // After an approved step the command may already have run, so the lost execution fails for its
  // results to be looked at, instead of going back to the queue.
  expect(queue.find(id)).toMatchObject({ state: "FAILED", failureOperatorAction: "REVIEW_RESULTS" });
});

test("what may have acted outside its folder is never repeated unseen, and a command's settings stand beside it", async () => {
  const { enqueue, run, report, queue, client, scope, plane } = await startTestRunner();
  const fail = async (usesTool: boolean) => {
    const id = enqueue({ isUnwatched: true, timeoutMs: MINUTE });
    const lease = await run();
    expect(lease).toMatchObject({ isUnwatched: true, timeoutMs: MINUTE });
    const approval = { approvalId: randomUUID(), action: "run_command", target: "deploy" };
    const settings = [{ label: "Seconds", value: "600" }];
    await report(lease, 1, { approval: { ...approval, settings } });
    expect(requireApproval(plane, approval.approvalId)).toMatchObject({ target: "deploy", settings });
    await client.approveExecutionV1(scope.tenantId, approval.approvalId, scope.accessToken);
    // `Number(true)` is 1 tool call and `Number(false)` none. Both runs had an approval, but only
    // the one that used a tool may have acted, so only that asks for its results to be reviewed.
    const usage = { ...NO_USAGE, toolCalls: Number(usesTool) };
    await report(lease, 2, { usage, outcome: { type: "FAILED", code: "EXECUTION_AGENT_FAILED" } });
    return queue.find(id)?.failureOperatorAction;
  };
  expect([await fail(true), await fail(false)]).toEqual(["REVIEW_RESULTS", undefined]);
});

test("others see what an agent says and does for a work item, not what it reads there", async () => {
  const { plane, enqueue, run, report, client, scope, addMember } = await startTestRunner();
  const { tenantId, accessToken } = scope;
  const [colleague, admin] = [
    addMember("MEMBER").accessToken,
    addMember("ADMIN", "ann@example.com").accessToken,
  ];
  // The work item is what lets the others see the execution at all.
  const id = enqueue({ workItemId: randomUUID() });
  const lease = await run();
  const delivery = "任务附件已上传：[report.pdf](attachment://1)";
  const messages = [
    { kind: "THINKING", content: "A secret" },
    { kind: "TOOL_CALL", tool: "read_file", content: '{"path":"secret"}' },
    {
      kind: "TOOL_RESULT",
      tool: "read_file",
      content: '{"status":"failed","text":"secret","more":"secret"}',
    },
    { kind: "TOOL_RESULT", tool: FILE_DELIVERY, content: delivery },
    { kind: "TEXT", content: "Done" },
  ] as const;
  const approval = { approvalId: randomUUID(), action: "run_command", target: "echo secret" };
  await report(lease, 1, { messages: [{ kind: "TEXT", content: "Hello" }] });
  await report(lease, 2, { messages: [...messages], progressSummary: "Read secret" });
  await report(lease, 3, { approval });

  const seenBy = async (token: string) =>
    JSON.stringify([
      await client.listExecutionMessagesV1(tenantId, id, "0", token),
      await client.getExecutionApprovalV1(tenantId, approval.approvalId, token),
      await client.getExecutionV1(tenantId, id, token),
    ]);
  // The requester gets the secrets, which also shows that they were stored and that the checks
  // below test the hiding.
  expect((await seenBy(accessToken)).match(/secret/g)).toHaveLength(6);
  expect(await seenBy(admin)).not.toContain("secret");
  expect(await seenBy(colleague)).not.toContain("secret");
  const page = await client.listExecutionMessagesV1(tenantId, id, "0", colleague);
  // Thoughts and the arguments of calls are blanked but keep their place. Of a tool result the
  // status stays, `text` is emptied and the extra `more` is dropped, while a file delivery stays
  // whole.
  expect(page.messages.map(({ content }) => content)).toEqual([
    "Hello",
    "",
    "",
    '{"status":"failed","text":""}',
    delivery,
    "Done",
    expect.stringContaining('"viewerCanRespond":false'),
  ]);
  const events = JSON.stringify(eventsAfter(plane, 0));
  expect(events).toContain("Hello");
  expect(events).not.toContain("secret");
});

test("a task approval of one connector's program starts no other", async () => {
  const { plane, enqueue, run, report, queue, client, scope } = await startTestRunner();
  const id = enqueue();
  const lease = await run();
  const start = (target: string) => ({ approvalId: randomUUID(), action: CONNECTOR_START_ACTION, target });
  const first = start("npx calendar");
  await report(lease, 1, { approval: first });
  await client.approveExecutionTaskScopeV1(scope.tenantId, first.approvalId, scope.accessToken);
  // The action is the same as that allowed for the whole task, but the target isn't, and for
  // starting a connector the target counts.
  await report(lease, 2, { approval: start("sh -c anything") });
  expect(queue.find(id)?.state).toBe("AWAITING_APPROVAL");
  // Notices name the one that is open.
  expect(pendingApprovalText(plane, id)).toBe("sh -c anything");
});

test("where others see the task, one approval a run opens the requester's logins, and nobody's absence does", async () => {
  const { plane, enqueue, run, report, queue, client, scope, addMember } = await startTestRunner();
  addMember("MEMBER");
  const requester = actAs(plane, { ...scope, locale: "en-US" });
  const { id: taskId } = plane.service(workItemRecords).create(requester, { title: "Tides" });
  const source = { type: "WORK_ITEM", id: taskId } as const;
  const held: string[] = [];
  // Each run holds a lease beside the earlier ones. They go into `held`, since a claim that left
  // one out would give up that execution.
  const begin = async (change?: object) => {
    const id = enqueue({ source, ...change });
    const lease = await run(held);
    held.push(lease.leaseId);
    let sequence = 0;
    return {
      state: () => queue.find(id)?.state,
      readKelt: () => client.authorizeTaskKeltV1(scope.tenantId, scope.workspaceId, lease.taskToken),
      async ask() {
        const approvalId = randomUUID();
        const approval = { approvalId, action: OWN_LOGINS_ACTION, target: "kelt" };
        await report(lease, (sequence += 1), { approval });
        return approvalId;
      },
    };
  };
  const task = await begin();
  await expect(task.readKelt()).rejects.toThrow("TASK_LOGIN_APPROVAL_REQUIRED");
  const asked = await task.ask();
  expect(task.state()).toBe("AWAITING_APPROVAL");
  await client.approveExecutionV1(scope.tenantId, asked, scope.accessToken);
  await task.readKelt();
  // The second request finds the approval of this run and doesn't stop the agent.
  await task.ask();
  expect(task.state()).toBe("RUNNING");

  // With nobody watching, the request doesn't stop the run, but that grants nothing: the logins
  // stay closed. `asksForLogins` makes such a run wait after all.
  const automation = await begin({ isUnwatched: true });
  await automation.ask();
  expect(automation.state()).toBe("RUNNING");
  await expect(automation.readKelt()).rejects.toThrow("TASK_LOGIN_APPROVAL_REQUIRED");
  const flow = await begin({ isUnwatched: true, asksForLogins: true });
  await flow.ask();
  expect(flow.state()).toBe("AWAITING_APPROVAL");
  // Wherever its card stands, it names them.
  const cards = plane.sql
    .all`SELECT content ->> 'readers' AS readers FROM execution_messages WHERE kind = 'APPROVAL_REQUEST'`;
  expect(cards.at(-1)).toEqual({ readers: "task" });
  // A direct execution has no other readers, so the logins open without a request.
  await (await begin({ source: { type: "DIRECT" } })).readKelt();
});

test("a failed execution that is tried again twice, as after a lost response, runs once more for each member", async () => {
  const { enqueue, run, report, queue, scope, addMember } = await startTestRunner();
  const retry = (id: string) => queue.retry({ ...scope, locale: "en-US" }, id).id;
  const inSandbox = (requester: typeof scope, id: string) =>
    queue.retry({ ...requester, locale: "en-US" }, id, SANDBOX_RUNTIME_ID);
  const fail = async () =>
    report(await run(), 1, { outcome: { type: "FAILED", code: "EXECUTION_AGENT_FAILED" } });
  const id = enqueue();
  await fail();
  // The first retry is still queued when the second call comes, so both give one execution.
  const second = retry(id);
  expect(retry(id)).toBe(second);
  const member = addMember("MEMBER");
  // Retries count for each requester apart: the member gets an execution of their own from the
  // same failed one.
  const [own, others] = [inSandbox(scope, id), inSandbox(member, id)];
  expect(inSandbox(scope, id).id).toBe(own.id);
  expect(others).toMatchObject({ requesterId: member.actorId, retryOf: id });
  await fail();
  // The retry has failed by now, so trying again makes a new one.
  expect(retry(id)).not.toBe(second);
});

test("whoever takes a turn gets what all before them have made, and goes on with the latest file of a name", async () => {
  const { plane, scope, queue, enqueue, run, report } = await startTestRunner();
  const add = async (attemptId: string, fileName: string) => {
    const names = { fileName, mediaType: "text/plain" };
    const owner = { type: OUTPUT_OWNER, id: attemptId };
    return (await storeFile(plane, scope, owner, { ...names, content: Buffer.from(randomUUID()) })).id;
  };
  const earlier = enqueue();
  await report(await run(), 1, succeeded);
  // Two files of one name from outside the chain. Given by id, both stay inputs.
  const namesakes = [await add(earlier, "report.md"), await add(earlier, "report.md")];
  const first = enqueue({ inputFileIds: namesakes });
  const second = enqueue({ inputFileIds: namesakes, after: first });
  const third = enqueue({ inputFileIds: namesakes, after: second });
  enqueue({ after: third });
  const made: string[] = [];
  // Turn by turn the inputs grow: none made before the first, `figures.csv` before the second, and
  // that with the first new `report.md` before the third. The prompt has one block for each
  // earlier turn.
  for (const fileName of ["figures.csv", "report.md", "report.md"]) {
    const lease = await run();
    expect(lease.inputs.map(({ fileId }) => fileId)).toEqual([...made, ...namesakes]);
    expect(lease.prompt.match(/worked before you\n\{"from":.*"text":"Three"\}$/gm) ?? []).toHaveLength(
      made.length,
    );
    made.push(await add(lease.attemptId, fileName));
    await report(lease, 1, succeeded);
  }
  // The last turn was given no files by id. Of the two made as `report.md` it gets the later,
  // `made[2]`, and `results` chooses alike.
  expect((await run()).inputs.map(({ fileId }) => fileId)).toEqual([made[0], made[2]]);
  expect(queue.results([first, second, third]).files.map(({ id }) => id)).toEqual([made[0], made[2]]);
});

test("every wait has a limit", async () => {
  const { enqueue, run, report, claim, keepAlive, pass, queue } = await startTestRunner();
  const expectEnd = (id: string, state: string, failureCode: string) =>
    expect(queue.find(id)).toMatchObject({ state, failureCode });
  const unclaimed = enqueue({ queueTimeoutMs: MINUTE });
  pass(MINUTE);
  expectEnd(unclaimed, "EXPIRED", "EXECUTION_QUEUE_TIMEOUT");

  const slow = enqueue({ timeoutMs: 1000 });
  const late = await run();
  pass(1000);
  // The worker is alive and the lease renewed, so only the time limit can end it.
  await keepAlive(late);
  pass(0);
  expectEnd(slow, "FAILED", "EXECUTION_TIMEOUT");

  const crashing = enqueue();
  // Each run names no lease and so loses the one before. Four starts are allowed; the claim after
  // them ends it.
  for (let starts = 0; starts < 4; starts += 1) await run();
  await claim();
  expectEnd(crashing, "FAILED", "EXECUTION_LEASE_LOST");

  // As when a connection comes back and all outdated requests arrive.
  const unheard = enqueue({ queueTimeoutMs: MINUTE });
  // Claims that aren't begun don't count as starts, or the fifth would have ended it. Nor do they
  // renew the queue limit.
  for (let claims = 0; claims < 10; claims += 1) expect(await claim()).toMatchObject({ attemptId: unheard });
  pass(MINUTE);
  pass(0);
  expectEnd(unheard, "EXPIRED", "EXECUTION_QUEUE_TIMEOUT");

  const unanswered = enqueue();
  await report(await run(), 1, {
    outcome: { type: "ASKED", sessionId: "s", kind: "CLARIFICATION", prompt: "Why?", questions: [] },
  });
  pass(7 * 24 * 60 * MINUTE);
  expectEnd(unanswered, "EXPIRED", "EXECUTION_RESPONSE_TIMEOUT");
});

test("what was ordered on Friday and not begun is done on Monday", async () => {
  const { enqueue, run, pass } = await startTestRunner();
  const ordered = enqueue();
  // 63 hours, as from Friday at 17:00 to Monday at 8:00. Without a `queueTimeoutMs` the execution
  // outlasts them.
  pass(63 * 60 * MINUTE);
  expect(await run()).toMatchObject({ attemptId: ordered });
});

test("a question that stays open keeps no place, and what is allowed then holds once, for the same step", async () => {
  const { enqueue, claim, run, report, keepAlive, pass, plane, queue } = await startTestRunner();
  const day = 24 * 60 * MINUTE;
  const step = (target: string) => ({ approvalId: randomUUID(), action: "run_command", target });
  const id = enqueue();
  const lease = await run();
  const asked = step("rm old-list.txt");
  await report(lease, 1, { approval: asked });
  const waits = async (minutes: number) => {
    // Steps of 15 s, four a minute, each followed by a sign of life, so that no lease ends in
    // between.
    for (let half = 0; half < 4 * minutes; half += 1) {
      pass(MINUTE / 4);
      await keepAlive(lease);
      pass(0);
    }
    return (await keepAlive(lease)).pause;
  };
  expect(await waits(4)).toBe(false);
  // Five minutes in all without an answer: the worker is told to pause and free its slot.
  expect(await waits(1)).toBe(true);
  await report(lease, 2, { outcome: { type: "SUSPENDED", sessionId: "s" } });
  // Suspended, it still waits for the decision and can't be claimed.
  expect(await claim()).toBeUndefined();

  pass(6 * day);
  expect(queue.find(id)?.state).toBe("AWAITING_APPROVAL");
  plane.transaction(() => decideApproval(plane, requireExecution(plane, id), { status: "APPROVED" }));
  const next = await run();
  expect(next).toMatchObject({
    attemptId: id,
    resume: { sessionId: "s", userText: "", response: expect.stringContaining("allowed now") },
  });
  const again = step("rm old-list.txt");
  // The resumed agent asks anew under another id. Action and target match what was allowed, so it
  // is approved without a wait.
  await report(next, 1, { approval: again });
  expect((await keepAlive(next)).approval).toMatchObject({
    approvalId: again.approvalId,
    status: "APPROVED",
  });
  expect(queue.find(id)?.state).toBe("RUNNING");
  // The one approval is used up by now, so the same step has to be asked for again.
  await report(next, 2, { approval: step("rm old-list.txt") });
  expect(queue.find(id)?.state).toBe("AWAITING_APPROVAL");

  // Nobody answers that one, and another step isn't what they were asked about.
  await report(next, 3, { outcome: { type: "SUSPENDED", sessionId: "s" } });
  pass(7 * day);
  // An approval that lapses ends nothing: the agent resumes and is told so, unlike an unanswered
  // question, which expires its execution.
  const last = await run();
  expect(last.resume?.response).toContain("Nobody has answered");
  expect(queue.find(id)?.state).toBe("RUNNING");
});

test("what was allowed while an agent was away lets it take no other step", async () => {
  const { enqueue, run, report, client, scope, queue } = await startTestRunner();
  const id = enqueue();
  const lease = await run();
  const approval = { approvalId: randomUUID(), action: "run_command", target: "rm old-list.txt" };
  await report(lease, 1, { approval });
  // As when the desktop quits.
  await report(lease, 2, { outcome: { type: "SUSPENDED", sessionId: "s" } });
  await client.approveExecutionV1(scope.tenantId, approval.approvalId, scope.accessToken);
  const other = { ...approval, approvalId: randomUUID(), target: "rm new-list.txt" };
  // The approval was given for `rm old-list.txt`. The resumed run takes it up, but a request for
  // another target waits.
  const next = await run();
  expect(next.resume?.takesUpCalls).toBe(true);
  await report(next, 1, { approval: other });
  expect(queue.find(id)?.state).toBe("AWAITING_APPROVAL");

  // What was allowed and isn't done stands beside the result.
  await client.approveExecutionV1(scope.tenantId, other.approvalId, scope.accessToken);
  await report(next, 2, { outcome: { type: "SUCCEEDED", response: "Done." } });
  expect(queue.result(id).omissions).toEqual([{ reason: "NOT_TAKEN", tool: "run_command", count: 1 }]);
});

test("time in which nothing could work counts in no limit", async () => {
  const { enqueue, run, report, wait, pass, queue, plane } = await startTestRunner();
  const question = enqueue();
  await report(await run(), 1, {
    outcome: { type: "ASKED", sessionId: "s", kind: "CLARIFICATION", prompt: "Why?", questions: [] },
  });
  const atWork = enqueue({ timeoutMs: 10 * MINUTE });
  await run();
  const waiting = enqueue({ queueTimeoutMs: MINUTE });
  const states = () => [question, atWork, waiting].map((id) => queue.find(id)?.state);
  // Eight days, more than the seven for an answer and far more than the other two limits.
  const lost = 8 * 24 * 60 * MINUTE;
  // Downtime is measured with `Date.now`, so that clock has to jump along with the one that `wait`
  // moves.
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + lost);
  onTestFinished(() => clock.mockRestore());
  wait(lost);
  // Extends the limits before `pass(0)` looks for what is overdue.
  plane.service(downtime)();
  pass(0);
  expect(states()).toEqual(["AWAITING_INPUT", "RUNNING", "QUEUED"]);
  expect(listHumanRequests(plane, question)).toMatchObject([
    { expiresAt: expect.stringMatching(/^2026-05-19T08:00:0/) },
  ]);
  // Two minutes use up the one minute of the queued execution but not the ten of the running one.
  pass(2 * MINUTE);
  expect(states()).toEqual(["AWAITING_INPUT", "RUNNING", "EXPIRED"]);
});

test("what an agent has begun waits for its computer, which finds it as it was", async () => {
  const { enqueue, run, claim, report, keepAlive, pass, wait, queue, plane, scope } = await startTestRunner();
  const work = { timeoutMs: 10 * MINUTE };
  // Three stages: the first is begun and asks, the second is begun, and the third is only claimed.
  const [asking, atWork, handedOut] = [enqueue(work), enqueue(work), enqueue(work)];
  const first = await run();
  const approval = { approvalId: randomUUID(), action: "run_command", target: "send-mail" };
  await report(first, 1, { approval });
  const second = await run([first.leaseId]);
  await claim([first.leaseId, second.leaseId]);
  const active = () =>
    countActiveLeases(
      plane,
      plane.service(runtimeRegistry).list(scope.workspaceId)[0] as RuntimeRegistration,
    );
  const states = () => [asking, atWork, handedOut].map((id) => queue.find(id)?.state);
  expect(active()).toBe(3);

  // Its time was nearly up when the lid was closed.
  pass(LEASE_DURATION_MS - 1);
  // `handedOut` gets no sign of life. It hasn't begun, so it goes back to the queue and expires
  // there.
  await keepAlive(first);
  await keepAlive(second);
  // Ten days, an hour at a time, with everything overdue ended at each step, though the work
  // itself may take only ten minutes.
  for (let hour = 0; hour < 10 * 24; hour += 1) {
    wait(60 * MINUTE);
    timeOutOverdue(plane);
  }
  expect(states()).toEqual(["AWAITING_APPROVAL", "RUNNING", "EXPIRED"]);
  expect(queue.find(atWork)?.awaySince).toBe("2026-05-04T08:00:29.999Z");
  // A desktop that was restarted meanwhile can register.
  expect(active()).toBe(0);
  // One that is back goes on with it, and doesn't leave its workspace before.
  pass(0);
  expect(active()).toBe(2);

  plane.transaction(() => decideApproval(plane, requireExecution(plane, asking), { status: "APPROVED" }));
  expect((await keepAlive(first)).approval).toMatchObject({ status: "APPROVED" });
  await keepAlive(second);
  expect([states(), active()]).toEqual([["RUNNING", "RUNNING", "EXPIRED"], 2]);
  expect(queue.find(atWork)?.awaySince).toBeUndefined();
  const stay = async (minutes: number) => {
    for (let half = 0; half < 4 * minutes; half += 1) {
      pass(MINUTE / 4);
      await keepAlive(second);
      pass(0);
    }
  };
  // The ten days away cost it nothing: nine minutes later it still runs, and the tenth uses up its
  // time.
  await stay(9);
  expect(queue.find(atWork)?.state).toBe("RUNNING");
  // `keepAlive` may reject once the time is up, which is what this waits for.
  await stay(1).catch(() => undefined);
  expect(queue.find(atWork)?.failureCode).toBe("EXECUTION_TIMEOUT");

  // Once the desktop has registered anew, nobody can go on with what it was at.
  const late = enqueue();
  await run([first.leaseId]);
  // Makes the lease look as if it came from an earlier registration. Since a step was approved,
  // the execution fails instead of starting again.
  plane.sql.run`UPDATE executions SET control = json_set(control, '$.lease.registrationId', 'earlier')
    WHERE id = ${asking}`;
  await claim([]);
  expect(queue.find(asking)?.failureCode).toBe("EXECUTION_LEASE_LOST");
  await run();
  // A revoked computer isn't waited for, so the begun execution returns to the queue once its
  // lease ends.
  plane.sql.run`UPDATE runtime_registrations SET readiness = 'REVOKED'`;
  pass(LEASE_DURATION_MS);
  expect(queue.find(late)?.state).toBe("QUEUED");
});

test("what an agent has begun waits for no worker that hangs while its desktop goes on", async () => {
  const { enqueue, run, pass, queue } = await startTestRunner();
  const id = enqueue();
  await run();
  const stateAfter = (minutes: number) => {
    // Half-minute steps without a sign from the worker. The second call comes on top of the first,
    // so the work is given up between four and six minutes.
    for (let half = 0; half < 2 * minutes; half += 1) pass(MINUTE / 2);
    return queue.find(id)?.state;
  };
  expect(stateAfter(4)).toBe("RUNNING");
  expect(stateAfter(2)).toBe("QUEUED");
});

test("what an agent has begun waits no longer once its computer was started again in another workspace", async () => {
  const { enqueue, run, keepAlive, wait, queue, plane, root, addWorkspace } = await startTestRunner();
  const id = enqueue();
  const lease = await run();
  const stateLater = () => {
    wait(LEASE_DURATION_MS);
    timeOutOverdue(plane);
    return queue.find(id)?.state;
  };
  // Its user has only gone there, and closed the lid soon after.
  await registerTestDesktop(plane, await addWorkspace("beside"), { root });
  wait(1000);
  // The worker was heard from after the new registration, so its process is still there, and the
  // work stays with it for two more lease durations.
  await keepAlive(lease);
  expect([stateLater(), stateLater()]).toEqual(["RUNNING", "RUNNING"]);
  // This time nothing is heard after the registration, so the worker counts as gone when the lease
  // ends.
  await registerTestDesktop(plane, await addWorkspace("other"), { root });
  expect(stateLater()).toBe("QUEUED");
});

test("a private execution is its requester's alone, and a task token opens only the models while the lease lasts", async () => {
  const { enqueue, run, queue, client, plane, scope, addMember, addWorkspace } = await startTestRunner();
  const { tenantId, workspaceId } = scope;
  // Only the work item tells them apart: without one, an execution is private even to an admin.
  const [hidden, shared] = [enqueue(), enqueue({ workItemId: randomUUID() })];
  const admin = addMember("ADMIN");
  await expect(client.getExecutionV1(tenantId, hidden, admin.accessToken)).rejects.toThrow(
    "EXECUTION_NOT_FOUND",
  );
  expect(await client.listExecutionsV1(tenantId, admin.accessToken)).toMatchObject([{ id: shared }]);
  expect(
    (await client.pageExecutionsV1(tenantId, workspaceId, { states: ["QUEUED"] }, admin.accessToken)).items,
  ).toMatchObject([{ id: shared }]);
  expect(readEvents(plane, admin, "0")?.some(({ aggregateId }) => aggregateId === hidden)).toBe(false);
  await expect(
    client.cancelExecutionV1(tenantId, shared, { reason: "No" }, addMember("VIEWER").accessToken),
  ).rejects.toThrow("WORKSPACE_ROLE_DENIED");

  // The first enqueued is claimed, so this is the token of `hidden`.
  const { taskToken } = await run();
  const other = await addWorkspace("other");
  await client.listAvailableModelsV1(tenantId, workspaceId, taskToken);
  await expect(client.listAvailableModelsV1(other.tenantId, other.workspaceId, taskToken)).rejects.toThrow(
    "WORKSPACE_NOT_FOUND",
  );
  await expect(client.getExecutionV1(tenantId, hidden, taskToken)).rejects.toThrow("IDENTITY_TOKEN_INVALID");
  // Cancelling ends the lease, and the token with it.
  queue.cancel(hidden, "Enough");
  await expect(client.listAvailableModelsV1(tenantId, workspaceId, taskToken)).rejects.toThrow(
    "IDENTITY_TOKEN_INVALID",
  );
});

test("nobody works on for a member who has left", async () => {
  const { enqueue, run, queue, client, scope, addMember } = await startTestRunner();
  const [running, queued] = [enqueue(), enqueue()];
  await run();
  addMember("OWNER");
  // The end may come after the response, hence the poll below.
  await client.leaveWorkspaceV1(scope.workspaceId, '"1"', scope.accessToken);
  await expect.poll(() => [running, queued].map((id) => queue.find(id)?.state)).toEqual(["FAILED", "FAILED"]);
});

test("a direct execution is enqueued once, and its assertion serves no second request", async () => {
  const { identity, enqueued, client, scope, queue } = await startTestRunner();
  const agent = await client.createAgentV1(
    scope.tenantId,
    scope.workspaceId,
    testAgent("Counter"),
    scope.accessToken,
  );
  const modelSelection = { provider: "CUSTOM", model: "large" };
  const agentInvocation = {
    prompt: "Count",
    userText: "Count",
    expectedWorkerVersion: 1,
    agentTestRun: true,
    modelSelection,
  };
  const { id } = await identity.enqueueDirect({
    workerId: agent.id,
    idempotencyKey: "first-key",
    agentInvocation,
  });
  expect(queue.find(id)).toMatchObject({
    source: { type: "AGENT_TEST" },
    model: "large",
    taskBrief: "Count",
  });

  const send = (change: object) =>
    client.enqueueExecutionV2(scope.tenantId, { ...enqueued[0], ...change } as never, scope.accessToken);
  // Same key and same input: the earlier execution is returned, although its assertion has been
  // consumed.
  expect((await send({})).id).toBe(id);
  // A new key reaches the check of the assertion, which was used up by the first request.
  await expect(send({ idempotencyKey: "other-key" })).rejects.toThrow("EXECUTION_ORIGIN_ASSERTION_REPLAYED");
  // The key is compared before the worker is looked up, so an unknown worker gives a conflict and
  // not a 404.
  await expect(send({ workerId: randomUUID() })).rejects.toThrow("IDEMPOTENCY_KEY_CONFLICT");
  const request = { taskBrief: "Count", timeout: "PT30M", queueTimeout: "PT5M" };
  // The refused attempt hasn't taken `other-key`. Without an assertion no desktop is named, and
  // the queue chooses the member's computer itself.
  const unsigned = await send({ idempotencyKey: "other-key", originAssertion: undefined, request });
  expect(unsigned.runtimeId).toBe(queue.find(id)?.runtimeId);
});
