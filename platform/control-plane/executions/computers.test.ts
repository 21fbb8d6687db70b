/*
 * Checks which of one person's two computers gets queued work, and what people are told while it
 * waits. Every test starts from startTwoComputers, whose orders go to the office, and switches the
 * office off and on by writing its readiness straight into the database. Claims from either
 * computer then show whether the work has moved. The tests cover work that may move, work that
 * must stay, notifications about hindrances, and a computer that is only restarting.
 */
import { randomUUID } from "node:crypto";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { NO_USAGE } from "@corvane/client-sdk/executions/usage.ts";
import type { StatusReport } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { expect, test } from "vitest";
import { agentDirectory } from "../agents/services.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { workItemRecords } from "../workItems/services.ts";
import { actAs } from "./queue.ts";
import type { ExecutionTask } from "./services.ts";
import { startTestRunner } from "./testing/runner.ts";
import { createHindranceLooks } from "./waitingNotices.ts";

/** Somebody's computers in the office and at home. What they order is queued for the office. */
async function startTwoComputers() {
  const office = await startTestRunner();
  const { plane, scope, client } = office;
  const home = await office.addComputer();
  plane.sql.run`UPDATE logical_runtimes SET display_name = 'Office' WHERE id = ${office.runtimeId}`;
  const setReadiness = (readiness: string) => {
    plane.sql.run`UPDATE runtime_registrations SET readiness = ${readiness}
      WHERE logical_runtime_id = ${office.runtimeId}`;
  };
  return {
    office,
    home,
    setReadiness,
    // By default a conversation of its own and no isRuntimeChosen, which is the kind of work that
    // may move. Tests override just what should hold it back.
    order: (change: Partial<ExecutionTask> = {}) =>
      office.enqueue({
        source: { type: "CONVERSATION", id: randomUUID() },
        runtimeId: office.runtimeId,
        ...change,
      }),
    waitsFor: async (attemptId: string) => {
      const { queueReason, computer } = await client.getExecutionV1(
        scope.tenantId,
        attemptId,
        scope.accessToken,
      );
      // Undefined as soon as the execution isn't queued for a reason; otherwise the name of the
      // computer, if the reader gets to see it.
      return queueReason && computer;
    },
  };
}

/**
 * Ends a run with a question. The session s1 shows later whether the agent resumes or starts
 * afresh.
 */
const ASKED: StatusReport["outcome"] = {
  type: "ASKED",
  sessionId: "s1",
  kind: "CLARIFICATION",
  prompt: "Which price?",
  questions: [],
};
const answer = { response: "12 euros", userText: "12 euros" };

test("what waits for a computer that is off is done by the one that is on, with the answers", async () => {
  const { office, home, order, setReadiness, waitsFor } = await startTwoComputers();
  const asking = order();
  await office.report(await office.run(), 1, { outcome: ASKED });
  const next = order();
  // As long as the office is on, its work isn't handed to the computer at home.
  expect(await home.claim()).toBeUndefined();

  setReadiness("DRAINED");
  const lease = await home.claim();
  expect([lease?.attemptId, office.queue.find(next)?.runtimeId]).toEqual([next, home.runtimeId]);
  // Begins before the answer is given, so the answer has to wake a claim that is already waiting.
  // It names the lease that home holds from the first claim.
  const waiting = home.claim([lease?.leaseId ?? ""], 20_000);
  office.queue.answer(asking, answer);
  expect(await waiting).toMatchObject({
    attemptId: asking,
    answers: [{ prompt: "Which price?", response: "12 euros" }],
  });
  // The session belongs to the office. At home the agent starts afresh and gets question and
  // answer instead.
  expect((await waiting)?.resume).toBeUndefined();
  expect(await waitsFor(asking)).toBeUndefined();
  setReadiness("READY");
  // Both orders have gone home, so nothing is left for the office when it is back.
  expect(await office.claim()).toBeUndefined();
});

test("what another computer can't do, or would do twice, waits for its own and names it", async () => {
  const { office, home, order, setReadiness, waitsFor } = await startTwoComputers();
  const { plane, scope, client } = office;
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  // The connector's fields come last and override the defaults, so each agent differs only in what
  // may tie it to a computer.
  const agentWith = async (name: string, connector: object) => {
    const { id } = await api.createAgentV1(testAgent(name));
    const fields = {
      name,
      arguments: [],
      environmentReferences: {},
      configurationValues: {},
      timeoutMs: 5000,
    };
    await api.createMcpConnectorV1(id, {
      ...fields,
      transport: "STDIO",
      command: "npx",
      ...connector,
    });
    return plane.service(agentDirectory).profile(caller, id);
  };

  const item = plane.service(workItemRecords).create(caller, { title: "Offer", description: "" });
  const acted = order({ source: { type: "WORK_ITEM", id: item.id }, workItemId: item.id });
  const lease = await office.run();
  const approvalId = randomUUID();
  await office.report(lease, 1, { approval: { approvalId, action: "run_command", target: "deploy" } });
  await client.approveExecutionV1(scope.tenantId, approvalId, scope.accessToken);
  // An approved command and a counted tool call: this run may have changed something, and starting
  // it afresh elsewhere could do that twice.
  await office.report(lease, 2, { usage: { ...NO_USAGE, toolCalls: 1 }, outcome: ASKED });
  // Each is held by something different: a run that has acted, a computer chosen on purpose, a
  // DIRECT source, a path in the connector's arguments, and a localhost address.
  const staying = [
    acted,
    order({ isRuntimeChosen: true }),
    order({ source: { type: "DIRECT" } }),
    order({ worker: await agentWith("Letters", { arguments: ["server", "/home/anna/letters"] }) }),
    order({ worker: await agentWith("Local", { transport: "SSE", command: "http://localhost:3000/sse" }) }),
  ];
  // Its connector names a package and no local path or address, so it can run on either computer.
  const moving = order({ worker: await agentWith("Search", { arguments: ["-y", "search@2"] }) });

  setReadiness("DRAINED");
  office.queue.answer(acted, answer);
  const open = () =>
    plane.sql.all`SELECT title FROM notifications WHERE completed = 0`.map(({ title }) => String(title));
  // Five orders stay behind, but at this point only the one that was just answered has led to a
  // notification.
  expect(open()).toEqual([expect.stringMatching(/^Analyst waits for “Office”, which is off: .*Offer$/)]);
  const taken = await home.claim();
  expect(taken?.attemptId).toBe(moving);
  // Home still has room to ask, but the five that stay aren't offered to it.
  expect(await home.claim([taken?.leaseId ?? ""])).toBeUndefined();
  expect(await Promise.all(staying.map(waitsFor))).toEqual(staying.map(() => "Office"));
  const colleague = office.addMember("ADMIN");
  const seen = await client.getExecutionV1(scope.tenantId, acted, colleague.accessToken);
  // A colleague learns why it waits but not the computer's name, even as an administrator.
  expect([seen.queueReason, seen.computer]).toEqual(["TARGET_OFFLINE", undefined]);

  setReadiness("READY");
  // Back on its own computer, the run goes on in its old session, and the notification about it is
  // completed.
  expect(await office.claim()).toMatchObject({ attemptId: acted, resume: { sessionId: "s1" } });
  expect(open()).toEqual([]);
});

test("whoever is at a computer hears that what they have ordered can't begin there, or waits for another one", async () => {
  const { office, home, order, setReadiness } = await startTwoComputers();
  const { plane } = office;
  const look = createHindranceLooks(plane);
  // Looks the given number of times and returns the titles still open. With 0 it only reads them.
  const told = (looks: number) => {
    for (let count = 0; count < looks; count += 1) look();
    // The system tells them, too.
    return plane.sql.all`SELECT title FROM notifications
      WHERE completed = 0 AND context ->> 'desktopEligible'`.map(({ title }) => String(title));
  };
  order({ isRuntimeChosen: true });
  const setSlots = (slots: number) =>
    plane.sql.run`UPDATE runtime_registrations SET readiness = 'READY', available_slots = ${slots}`;
  setSlots(0);
  expect(told(9)).toEqual([]);
  // It was only starting.
  setSlots(4);
  expect(told(1)).toEqual([]);
  setSlots(0);
  // The look with free slots has started the count anew. Had the first nine still counted, these
  // would make 18, and the next line shows that 14 are enough.
  expect(told(9)).toEqual([]);
  expect(told(5)).toEqual([expect.stringMatching(/^Analyst can't begin on “Office”: /)]);
  const next = order({ isRuntimeChosen: true });
  // A second order with the same hindrance adds no second notification, even after 20 more looks.
  expect(told(20)).toHaveLength(1);
  office.queue.cancel(next, "USER_CANCELLED");
  await office.run();
  // Once the work has begun, the notification is closed without another look.
  expect(told(0)).toEqual([]);

  order({ isRuntimeChosen: true });
  order({ isUnwatched: true, isRuntimeChosen: true });
  setReadiness("DRAINED");
  // Two orders wait for the office but one title is expected: the unwatched one isn't told of.
  expect(told(20)).toEqual([expect.stringMatching(/^Analyst waits for “Office”, which is off: /)]);
  // With the lid closed, nobody is there to do anything about it.
  plane.sql.run`DELETE FROM notifications`;
  // Now both computers are off, the one at home included, so 20 looks tell nothing.
  plane.sql.run`UPDATE runtime_registrations SET readiness = 'DRAINED'`;
  order({ runtimeId: home.runtimeId });
  expect(told(20)).toEqual([]);
});

test("an agent that was interrupted goes on where it was if its computer only starts anew", async () => {
  const { office, home, order, setReadiness } = await startTwoComputers();
  const id = order();
  await office.report(await office.run(), 1, { outcome: { type: "SUSPENDED", sessionId: "s1" } });
  setReadiness("DRAINED");
  // An office that has only just gone off might be restarting, so the interrupted run isn't given
  // away yet.
  expect(await home.claim()).toBeUndefined();
  // After 90 seconds without a sign of life the office no longer counts as restarting. Home's
  // heartbeat is renewed by hand, or it would look just as silent.
  office.wait(90_000);
  office.plane.sql.run`UPDATE runtime_registrations SET last_heartbeat_at = ${office.plane.now()}
    WHERE logical_runtime_id = ${home.runtimeId}`;
  expect(await home.claim()).toMatchObject({ attemptId: id });
});
