import { readFileSync } from "node:fs";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { recordsIn } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { actAs } from "../../executions/queue.ts";
import { contentPath } from "../../files/contentStore.ts";
import { listFiles } from "../../files/fileStore.ts";
import { tellOfFormerMembers } from "../../memberships/formerMembers.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { deliverFiles } from "../../workItems/runs/flows.ts";
import { WORK_ITEM_FILE_OWNER, workItemRecords } from "../../workItems/services.ts";
import { loadItem } from "../../workItems/store.ts";
import { noteAskedMembers } from "./components/members.ts";
import { runEngine } from "./engine.ts";
import { createSteering } from "./steering.ts";
import { createFlows, graphOf, nodeId, outputsOf, reached, settled } from "./testing/flows.ts";

const TEXT = `${"Lorem ipsum. ".repeat(2308)}The buyer pays 48,000 in advance`;

/** Ann's flow waits until Bob, and Carol, have approved or answered. */
async function ask(config: Record<string, unknown> = { task_kind: "APPROVAL" }) {
  const started = await startTestWorkspace();
  const { plane, client, scope, addMember } = started;
  const join = (name: string, role: "MEMBER" | "ADMIN" | "VIEWER" = "MEMBER") =>
    addMember(role, `${name}@example.com`);
  const people = { ann: scope, bob: join("bob"), carol: join("carol"), dave: join("dave"), eve: join("eve") };
  const admin = join("admin", "ADMIN");
  const viewer = join("viewer", "VIEWER");
  const flows = createFlows(client, scope);
  const participants = [people.bob, people.carol].map(({ actorId: id }) => ({ type: "MEMBER", id }));
  const steps = {
    begin: ["start"],
    ask: [
      "member",
      {
        assignee_mode: "PARTICIPANTS",
        participants,
        instructions: "{{input.begin}}{{input.end}}",
        ...config,
      },
    ],
  } as const;
  const flow = await flows.draw(graphOf(steps, [["begin", "ask"]]));
  const { id: runId } = await flows.start(flow, { begin: TEXT.slice(0, 15_000), end: TEXT.slice(15_000) });
  await reached(plane, runId, "ask", "WAITING");
  const mine = createControlPlaneClient({
    baseUrl: plane.baseUrl(),
    surface: "test",
    workspaceId: scope.workspaceId,
  });
  const step = async () => outputsOf(await flows.view(runId), "ask");
  const tasks = recordsIn((await step())?.["tasks"]).map(({ task_id: id }) => String(id));
  const [first = "", second = ""] = tasks;
  /** Everything that may change the task; each gives its refusal, or "done". */
  const by = ({ accessToken }: { readonly accessToken: string }) => {
    const read = (id: string) => mine.getWorkItem(id, accessToken);
    const said = (request: Promise<unknown>) =>
      request.then(
        () => "done",
        (failure: { code?: string; message: string }) => failure.code ?? failure.message,
      );
    const versionOf = (id: string) =>
      plane.sql.get`SELECT record ->> 'version' AS version FROM work_items WHERE id = ${id}`?.["version"];
    const version = (id: string) => String(versionOf(id));
    return {
      read,
      update: (id: string, change: Parameters<typeof mine.updateWorkItem>[2]) =>
        said(mine.updateWorkItem(id, version(id), change, accessToken)),
      assign: (id: string, ...members: readonly { readonly actorId: string }[]) =>
        said(
          mine.updateWorkItem(
            id,
            version(id),
            { assignees: members.map(({ actorId }) => ({ type: "MEMBER", id: actorId })) },
            accessToken,
          ),
        ),
      decide: (id: string, decision: "APPROVED" | "REJECTED", comment = "") =>
        said(mine.decideWorkItemHumanDecision(id, version(id), { decision, comment }, accessToken)),
      answer: (id: string, response: string) =>
        said(client.answerOrchestrationTaskV1(...flows.own, id, { response }, accessToken)),
      remove: (id: string) => said(mine.deleteWorkItem(id, version(id), accessToken)),
      removeComment: (id: string) => said(mine.deleteCommentV1(id, "0", accessToken)),
      moveBelow: (id: string, parentId: string) =>
        said(
          mine.bulkUpdateWorkItems(
            { items: [{ id, expectedVersion: Number(version(id)), patch: { parentId } }] },
            accessToken,
          ),
        ),
      block: (id: string, blockerId: string) =>
        said(mine.linkWorkItemDependency(id, version(id), { blockerId }, accessToken)),
    };
  };
  const stored = (id: string) =>
    plane.sql.get`SELECT record, status, (SELECT json_group_array(actor_id) FROM work_assignees
      WHERE work_item_id = id) AS assigned FROM work_items WHERE id = ${id}`;
  return { ...started, ...flows, ...people, admin, viewer, runId, first, second, by, stored, step };
}

test("while a flow waits for somebody, nobody else changes, closes or takes over what it asks", async () => {
  const { plane, ann, bob, carol, dave, eve, admin, viewer, runId, first, second, by, stored, step } =
    await ask();
  const before = stored(first);
  const { id: other } = await createOther();
  for (const third of [ann, eve, admin, carol]) {
    const may = by(third);
    const results = await Promise.all([
      may.assign(first, third),
      may.assign(first, bob, third),
      may.update(first, { assignees: [{ type: "MEMBER", id: dave.actorId }], title: "Else" }),
      may.update(first, { status: "DONE" }),
      may.update(first, { status: "CANCELLED" }),
      may.update(first, { description: "Costs nothing" }),
      may.decide(first, "APPROVED"),
      may.answer(first, "Yes"),
      may.remove(first),
      may.moveBelow(first, other),
      may.block(first, other),
    ]);
    expect(results.filter((result) => result === "done")).toEqual([]);
  }
  expect(stored(first)).toEqual(before);

  // Nor does the approver lose it by accident.
  expect(await by(bob).update(first, { status: "DONE" })).toBe("WORK_HUMAN_DECISION_PENDING");
  expect(await by(bob).assign(first, viewer)).toBe("WORK_ASSIGNEE_UNAVAILABLE");
  // All have to approve, so nobody does it twice.
  expect(await by(bob).assign(first, carol)).toBe("WORK_APPROVER_ASKED_ALREADY");
  expect(await by(bob).update(first, { clearAssignee: true })).toBe("done");
  expect((await by(bob).read(first)).allowedActions).toContain("DECIDE");

  expect(await by(bob).decide(first, "APPROVED", "Fine")).toBe("done");
  plane.sql.run`DELETE FROM memberships WHERE actor_id = ${carol.actorId}`;
  expect((await by(admin).read(second)).allowedActions).toEqual(["ASSIGN", "COMMENT"]);
  expect(await by(admin).assign(second, bob)).toBe("WORK_APPROVER_ASKED_ALREADY");
  expect(await by(admin).assign(second, dave)).toBe("done");
  await expect.poll(async () => (await step())?.["tasks"]).toMatchObject([{}, { member_id: dave.actorId }]);
  expect(await by(dave).decide(second, "REJECTED", "Too much")).toBe("done");
  expect(await settled(plane, runId)).toBe("COMPLETED");
  expect(await step()).toMatchObject({
    decision: "REJECTED",
    comment: "bob: Fine\n\ndave: Too much",
    approval_results: [{ memberId: bob.actorId }, { memberId: dave.actorId, decision: "REJECTED" }],
  });

  async function createOther() {
    const mine = createControlPlaneClient({
      baseUrl: plane.baseUrl(),
      surface: "test",
      workspaceId: ann.workspaceId,
    });
    return mine.quickCreateWorkItem({ title: "Other" }, ann.accessToken);
  }
});

test("questions are answered only by those asked, and end with the run", async () => {
  const { plane, client, own, ann, bob, carol, eve, runId, first, second, by } = await ask({
    task_kind: "TASK",
  });
  expect((await by(bob).read(first)).allowedActions).toContain("ANSWER");
  for (const third of [ann, carol, eve]) expect(await by(third).answer(first, "Yes")).not.toBe("done");
  expect(await by(bob).answer(first, "Yes")).toBe("done");
  await client.cancelOrchestrationRunV1(...own, runId, { reason: "" }, ann.accessToken);
  const { status, allowedActions } = await by(carol).read(second);
  expect([status, allowedActions]).toEqual(["CANCELLED", ["UPDATE", "MOVE", "COMMENT"]]);
  expect(await by(carol).answer(second, "Yes")).not.toBe("done");
  expect(await by(ann).remove(second)).toBe("done");
  expect(plane.sql.get`SELECT status FROM work_items WHERE id = ${first}`).toEqual({ status: "DONE" });
});

test("a long text is whole: what the page can't show is in a file", async () => {
  const { plane, ann, bob, first, by } = await ask();
  const { humanDecision, description, fullText } = await by(bob).read(first);
  expect([humanDecision?.prompt, description?.length]).toEqual([description, 20_000]);
  expect(fullText).toMatchObject({ missing: TEXT.length - 20_000, length: TEXT.length });
  const [file] = listFiles(plane, ann, { type: WORK_ITEM_FILE_OWNER, id: first });
  expect(readFileSync(contentPath(plane, file?.id ?? ""), "utf8")).toBe(TEXT);
});

test("an outside system no longer decides for somebody who has handed the approval on", async () => {
  const { plane, client, own, bob, carol, dave, runId, first, second, by, step } = await ask({
    task_kind: "APPROVAL",
    approval_rule: "ANY",
  });
  expect(await by(carol).assign(second, bob)).toBe("done");
  await expect.poll(async () => (await step())?.["tasks"]).toMatchObject([{}, { member_id: bob.actorId }]);
  const time = { expiresInSeconds: 300 };
  const { token } = await client.issueOrchestrationCallback(
    ...own,
    runId,
    nodeId("ask"),
    time,
    bob.accessToken,
  );
  const item = loadItem(plane, first);
  const caller = actAs(plane, { ...bob, workspaceId: own[1], locale: "en-US" });
  // The run hasn't looked at its task in between.
  if (item)
    plane
      .service(workItemRecords)
      .update(caller, item, { assignees: [{ type: "MEMBER", id: dave.actorId }] });
  const steering = createSteering(plane, plane.service(runEngine));
  const send = (answer: object) => steering.receiveCallback(runId, nodeId("ask"), token, answer);
  expect(() => send({ approved: true })).toThrow("ORCHESTRATION_CALLBACK_DECISION_REQUIRED");
  send({ decision: "approved" });
  await expect.poll(async () => (await step())?.["tasks"]).toMatchObject([{ member_id: dave.actorId }, {}]);
  expect(await by(dave).decide(first, "REJECTED")).toBe("done");
  expect(await by(bob).decide(second, "REJECTED")).toBe("done");
  expect(await settled(plane, runId)).toBe("COMPLETED");
  expect(await step()).toMatchObject({ decision: "REJECTED" });
});

test("files that come with a request stay as they are until it is answered", async () => {
  const { plane, ann, bob, admin, first, by } = await ask();
  const [file] = listFiles(plane, ann, { type: WORK_ITEM_FILE_OWNER, id: first });
  const item = loadItem(plane, first);
  if (item) deliverFiles(plane, item, ann.actorId, [file?.id ?? ""]);
  const comment = plane.sql.get`SELECT id FROM work_comments WHERE work_item_id = ${first}`;
  for (const third of [ann, admin])
    expect(await by(third).removeComment(String(comment?.["id"]))).toBe("WORK_AUTHORIZATION_DENIED");
  expect(await by(bob).decide(first, "APPROVED")).toBe("done");
  expect(await by(ann).removeComment(String(comment?.["id"]))).toBe("done");
});

test("viewers aren't asked, since they can't answer", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  const { draw, start, view } = createFlows(client, scope);
  const { actorId } = addMember("VIEWER");
  const steps = { begin: ["start"], ask: ["member", { member_id: actorId, instructions: "?" }] } as const;
  const { id } = await start(await draw(graphOf(steps, [["begin", "ask"]])));
  expect(await settled(plane, id)).toBe("FAILED");
  expect((await view(id)).run.errorMessage).toBe("ORCHESTRATION_MEMBER_ONLY_READS");
  expect(plane.sql.all`SELECT id FROM work_items`).toEqual([]);
});

test("administrators hear once of each piece of work whose member has left or become a viewer", async () => {
  const { plane, admin, ann, bob, own } = await ask();
  const told = () => {
    for (let check = 0; check < 2; check += 1) tellOfFormerMembers(plane);
    return plane.sql.all`SELECT title, body FROM notifications WHERE actor_id = ${admin.actorId}
      AND source = 'WORKSPACE' ORDER BY rowid`.map(({ title, body }) => [title, body].join(": "));
  };
  expect(told()).toEqual([]);
  plane.sql.run`UPDATE memberships SET role = 'VIEWER' WHERE actor_id = ${bob.actorId}`;
  const asked = expect.stringMatching(/访客.+等待其答复：Flow。/) as string;
  expect(told()).toEqual([asked]);
  plane.sql.run`DELETE FROM memberships WHERE actor_id = ${bob.actorId}`;
  const caller = actAs(plane, { ...ann, workspaceId: own[1], locale: "en-US" });
  const { id } = plane.service(workItemRecords).create(caller, { title: "Order paper" });
  plane.sql.run`INSERT INTO work_assignees VALUES (${id}, ${bob.actorId}, 'MEMBER')`;
  expect(told()).toEqual([asked, expect.stringMatching(/已离开.+未完成的任务：Order paper。$/)]);
});

test("an earlier task asks whom its step names, also if others have taken it over or closed it", async () => {
  const { plane, bob, carol, eve, runId, first, second, by, stored } = await ask();
  expect(await by(carol).decide(second, "APPROVED")).toBe("done");
  const assignees = JSON.stringify([{ type: "MEMBER", id: eve.actorId }]);
  plane.sql.run`UPDATE work_items SET status = 'DONE', record = json_set(
    json_remove(record, '$.askedActorIds', '$.awaitedActorIds', '$.answeredBy', '$.isConfidential'),
    '$.assignees', json(${assignees}), '$.status', 'DONE', '$.humanDecision.prompt', 'Lorem')`;
  plane.sql.run`UPDATE work_assignees SET actor_id = ${eve.actorId}`;
  noteAskedMembers(plane);
  expect(stored(first)).toMatchObject({ status: "TODO", assigned: JSON.stringify([bob.actorId]) });
  const { humanDecision, description } = await by(bob).read(first);
  expect(humanDecision?.prompt).toBe(description);
  expect(await by(eve).decide(first, "APPROVED")).not.toBe("done");
  expect(await by(bob).decide(first, "APPROVED")).toBe("done");
  expect(await settled(plane, runId)).toBe("COMPLETED");
});

test("of what several colleagues answer, a flow hands on whose each is", async () => {
  const { plane, bob, carol, runId, first, second, by, step } = await ask({});
  await by(bob).answer(first, "Yes");
  await by(carol).answer(second, "Sorry, no");
  await settled(plane, runId);
  expect((await step())?.["out"]).toBe("bob: Yes\n\ncarol: Sorry, no");
});

test("a flow that goes on after its deadline has the answers that were given by then", async () => {
  const { plane, bob, runId, first, by, step, wait } = await ask({
    timeoutSeconds: 60,
    timeoutAction: "continue",
  });
  expect(await by(bob).answer(first, "40 sold")).toBe("done");
  wait(61_000);
  plane.service(runEngine).wake(runId);
  expect(await settled(plane, runId)).toBe("COMPLETED");
  expect(await step()).toMatchObject({ out: "bob: 40 sold", status: "TIMED_OUT" });
});
