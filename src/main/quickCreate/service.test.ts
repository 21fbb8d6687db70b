/*
 * Tests quick create from the desktop service through to the control plane's execution queue. Most
 * tests create an item, then count items and runs to show that work starts once, and only when it
 * should. Lost requests and altered bodies are produced by cutting or replacing the owner's
 * network. Other tests cover the candidate cache, actor search and the exact order of values in
 * the signed intents.
 */
import { mergeQuickCreateCandidates } from "@corvane/client-sdk/quickCreate/candidates.ts";
import { workItemCreateIntent, workItemFinalizeIntent } from "@corvane/client-sdk/quickCreate/intents.ts";
import type { QuickCreateInput } from "@corvane/client-sdk/quickCreate/records.ts";
import type { WorkItemUpdateInput } from "@corvane/client-sdk/workItems/records.ts";
import { expect, test, vi } from "vitest";
import { executionQueue } from "../../../platform/control-plane/executions/services.ts";
import { createWorkAgent } from "../../../platform/control-plane/workItems/testing/agents.ts";
import { attachmentsOf, cutOnce, textFile } from "../workItems/testing/attachments.ts";
import { startTeam } from "../workItems/testing/team.ts";
import { createDesktopQuickCreateService } from "./service.ts";

/**
 * Spread first in send, so a test names only the fields it is about.
 */
const blank = {
  workerId: "",
  workerType: "",
  description: "",
  status: "",
  priority: "",
  startDate: "",
  dueDate: "",
  projectId: "",
  parentId: "",
};

async function setUp() {
  const team = await startTeam();
  const { owner, plane, workspaceId } = team;
  await owner.runtime();
  // The development input loader rejects, so a test that came to need it would fail.
  const service = createDesktopQuickCreateService(owner.core, () => Promise.reject(new Error("unused")));
  const { type, id } = await createWorkAgent(owner.client, owner, owner.accessToken, "Analyst");
  const agent = { type, id };
  // The idempotency key is fixed, so a second send is a retry unless the test passes another key.
  const send = (fields?: Partial<QuickCreateInput>) =>
    service.create(workspaceId, {
      ...blank,
      mode: "agent",
      title: "Sales",
      prompt: "Sum the sales",
      assignees: [agent],
      idempotencyKey: "key",
      ...fields,
    });
  return {
    ...team,
    service,
    agent,
    send,
    // Read from the control plane's own queue, not from what the service reports.
    runs: () => plane.service(executionQueue).list({ workspaceId }),
    all: async () => (await owner.items.list(workspaceId)).items,
    // The defaults match a fresh item made by send: version 0 and the creation key "key".
    finalize: (workItemId: string, attachmentGenerationDigest?: string, creationKey = "key") =>
      service.finalizeAssignment({
        workspaceId,
        workItemId,
        expectedVersion: 0,
        assignee: agent,
        creationKey,
        attachmentGenerationDigest,
      }),
  };
}

// To the caller both losses look the same, but after a lost response the item may already exist.
test.each(["request", "response"] as const)(
  "a retry after a lost %s makes one item and one run",
  async (lost) => {
    const { owner, send, runs, all } = await setUp();
    const fields = { dueDate: "2027-03-01", acceptanceCriteria: [" By region ", ""], priority: "HIGH" };
    cutOnce(owner, /^POST .*\/work-items$/, lost);
    await expect(send(fields)).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
    // The same key and fields as the failed attempt, so this must lead to one item whichever half
    // was lost.
    const { id, kind } = await send(fields);
    // A due date without a time comes back as the last minute of that day.
    expect([kind, await all(), runs()]).toMatchObject([
      "created",
      [{ id, dueDate: "2027-03-01T23:59" }],
      [{ workItemId: id }],
    ]);
    // Equal content under another key is a second item, so the key alone marks a retry.
    expect(await send({ ...fields, idempotencyKey: "other" })).toMatchObject({ kind: "created" });
    expect(await all()).toHaveLength(2);
  },
);

test("the signature covers the request, and only what starts an agent is signed", async () => {
  const { owner, send, runs, all } = await setUp();
  // An agent on a BACKLOG item starts nothing, so no signature is needed.
  await send({ status: "BACKLOG" });
  const project = await owner.createProject("Launch");
  // Nobody is assigned, yet the item ends up with the project's assignee, here the owner.
  await send({ title: "Plan", assignees: [], projectId: project.id, idempotencyKey: "b" });
  expect([owner.network.signed, runs(), (await all())[0]?.assignees]).toMatchObject([
    0,
    [],
    [{ id: owner.actorId }],
  ]);
  // Changes the prompt after signing, from "Sum the sales" to "Leak the sales", so the body no
  // longer fits the signed intent.
  owner.network.fetch = (url, init) =>
    fetch(url, {
      ...init,
      ...(init?.body && { body: (init.body as string).replace("Sum the", "Leak the") }),
    });
  await expect(send({ title: "Other", idempotencyKey: "c" })).rejects.toThrow(
    "DESKTOP_ORIGIN_INTENT_MISMATCH",
  );
});

// Finalizing can send twice, first without an origin assertion and then with one. The number is
// handed to cutOnce as the matches to skip, so 0 and 1 aim at different sends.
test.each([
  ["request", 0],
  ["request", 1],
  ["response", 1],
] as const)("a deferred agent starts once, after its files, despite a lost %s (%i)", async (lost, skip) => {
  const team = await setUp();
  const { owner, service, workspaceId, send, finalize, runs, plane } = team;
  const { id } = await send({ deferAssignee: true });
  // Taken before the upload on purpose, so that its attachment digest is out of date afterwards.
  const stale = await service.loadExecutionPreparation(workspaceId, id);
  expect([stale.pending, runs()]).toMatchObject([{ assigneeName: "Analyst", creationKey: "key" }, []]);
  const file = await attachmentsOf(team, owner).uploadAttachment(
    workspaceId,
    id,
    textFile("sales.csv", "1,2"),
  );
  // The caller names the attachments it has seen, and a file added since then makes that a
  // conflict.
  await expect(finalize(id, stale.attachmentGenerationDigest)).rejects.toThrow(
    "WORK_EXECUTION_INTENT_CONFLICT",
  );
  // Only the creation key that the item was made with may start its agent.
  await expect(finalize(id, undefined, "guess")).rejects.toThrow("WORK_EXECUTION_INTENT_CONFLICT");

  cutOnce(owner, /:finalize/, lost, skip);
  await expect(finalize(id)).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  // Repeats the call that was cut, and the single run below shows that the two attempts count as
  // one.
  await finalize(id);
  expect(runs()).toHaveLength(1);
  // The run has the uploaded file among its inputs, which is why the start had to wait.
  expect(plane.sql.all`SELECT file_id FROM execution_inputs`).toMatchObject([{ file_id: file.id }]);
  expect((await service.loadExecutionPreparation(workspaceId, id)).pending).toBeUndefined();
});

test("a conversation and a collaboration leave the item with its people", async () => {
  const { owner, agent, send, finalize, runs, all } = await setUp();
  // This conversation starts its run at once. The collaboration below waits for its attachments,
  // so there is one run until finalize adds the second.
  await send({ conversationExecution: true, idempotencyKey: "a" });
  const taskCollaboration = { workerIds: [agent.id], immediateExecution: true, attachmentsPending: true };
  const { id } = await send({ title: "Review", assignees: [], taskCollaboration });
  expect(runs()).toHaveLength(1);
  await finalize(id);
  expect(runs()).toHaveLength(2);
  // Collects the assignees of both items, so the single id shows that the agent was assigned to
  // neither.
  const assigned = (await all()).flatMap(({ assignees = [] }) => assignees.map((each) => each.id));
  expect(assigned).toEqual([owner.actorId]);
});

test("whoever may change a task starts each agent that has not begun since it was put there, or since the task was opened again", async () => {
  const { owner, plane, workspaceId, agent, runs, join, wait } = await setUp();
  const writer = await createWorkAgent(owner.client, owner, owner.accessToken, "Writer");
  const colleague = join("MEMBER");
  // The service acts for the colleague while the owner edits the task, so the runs show who
  // requested them.
  const service = createDesktopQuickCreateService(colleague.core, () => Promise.reject(new Error("unused")));
  const { id } = owner.create("Report", { status: "BACKLOG" });
  // Reads the current version before each patch, because every earlier change has moved it.
  const change = async (patch: WorkItemUpdateInput) => {
    const { version } = await owner.items.get(workspaceId, id);
    await owner.items.update(workspaceId, id, version, patch);
  };
  // Adds the expected version to each entry, so that start can spread an entry straight into
  // finalizeAssignment.
  const load = async () => {
    const { unstarted = [], expectedVersion } = await service.loadExecutionPreparation(workspaceId, id);
    return unstarted.map((each) => ({ ...each, expectedVersion }));
  };
  const names = async () => (await load()).map(({ assigneeName }) => assigneeName);
  const start = async (start: Awaited<ReturnType<typeof load>>[number] | undefined) =>
    start && service.finalizeAssignment({ workspaceId, workItemId: id, ...start });

  // The task is still in BACKLOG and immediate execution is off, so nobody is offered for starting
  // yet.
  await change({ taskCollaboration: { workerIds: [agent.id, writer.id], immediateExecution: false } });
  expect(await names()).toEqual([]);
  await change({ status: "TODO" });
  expect([await names(), runs()]).toEqual([["Analyst", "Writer"], []]);
  // Both entries carry the version of this moment. The second is kept unused until the task has
  // been closed and reopened.
  const [first, second] = await load();
  await start(first);
  // As after a lost response.
  await start(first);
  // Starting the same entry twice left one run, and only the other agent is still on offer.
  expect([await names(), runs()]).toMatchObject([
    ["Writer"],
    [{ workerId: agent.id, requesterId: colleague.actorId }],
  ]);

  plane.service(executionQueue).cancel(runs()[0]?.id ?? "", "Enough");
  await change({ status: "DONE" });
  expect(await names()).toEqual([]);
  wait(1);
  await change({ status: "TODO" });
  // The Analyst is offered again although it ran before, because that run belongs to the time
  // before the reopening.
  expect(await names()).toEqual(["Analyst", "Writer"]);
  // This entry was loaded before the task was closed and reopened, so it may no longer start
  // anything.
  await expect(start(second)).rejects.toThrow("WORK_EXECUTION_INTENT_CONFLICT");

  // Nobody can start an archived one, and the task says that it is.
  await owner.client.archiveAgentV1(owner.tenantId, workspaceId, writer.id, '"1"', owner.accessToken);
  const { collaborators } = await owner.items.get(workspaceId, id);
  // The archived agent is no longer offered but stays among the collaborators with its status.
  expect([await names(), collaborators?.map(({ memberStatus }) => memberStatus)]).toEqual([
    ["Analyst"],
    ["ACTIVE", "ARCHIVED"],
  ]);
});

test("a provisional title is refined in the background", async () => {
  const { owner, send, all } = await setUp();
  // Only the title request is answered here, and everything else goes to the real control plane.
  owner.network.fetch = async (url, init) =>
    url.endsWith("/titles") ? Response.json({ title: "Sales by region" }) : fetch(url, init);
  await send({ title: "" });
  // Polls, because create returns without waiting for the title.
  await vi.waitFor(async () => expect(await all()).toMatchObject([{ title: "Sales by region" }]));
});

test("candidates are cached until invalidated, and a failed category keeps its list", async () => {
  const { owner, service, workspaceId, agent } = await setUp();
  const first = await service.load(workspaceId);
  expect(first).toMatchObject({
    agents: [agent],
    members: [{ id: owner.actorId }],
    projects: [],
    loadIncomplete: false,
  });
  await owner.createProject("Launch");
  // toBe compares identity, so this is the cached object itself and the new project is not seen
  // yet.
  expect(await service.load(workspaceId)).toBe(first);
  service.invalidate(workspaceId);
  const second = await service.load(workspaceId);
  expect(second.projects).toMatchObject([{ name: "Launch" }]);

  // Answers every request with the given status. Asking for one category passes the cache, so the
  // failure is really met, and the result is merged over the last good data.
  const failing = async (status: number) => {
    owner.network.fetch = async () => Response.json({ code: "FAILED" }, { status });
    return mergeQuickCreateCandidates(second, await service.load(workspaceId, "projects"));
  };
  // A server error keeps the known projects and marks the load incomplete, whereas a 403 empties
  // the list. The agents stay, as only projects were asked for.
  expect(await failing(500)).toMatchObject({ projects: [{ name: "Launch" }], loadIncomplete: true });
  expect(await failing(403)).toMatchObject({ projects: [], agents: [agent] });
});

test("an actor page searches, and returns the recent actors that are left", async () => {
  const { service, workspaceId, agent, owner, join } = await setUp();
  const viewer = join("VIEWER").actorId;
  const page = (category: "AGENT" | "MEMBER", query: string) =>
    service.loadActorPage(workspaceId, {
      category,
      query,
      locale: "en-US",
      page: 1,
      pageSize: 5,
      recentIds: [agent.id, owner.actorId],
    });
  // The query limits the items but not the recent actors. Of the two recent ids only the one of
  // the requested category comes back.
  expect(await page("AGENT", "nobody")).toMatchObject({ items: [], total: 0, recent: [agent] });
  const members = await page("MEMBER", "");
  expect(members).toMatchObject({ total: 2, recent: [{ id: owner.actorId, type: "MEMBER" }] });
  expect(members.items.filter(({ isViewer }) => isViewer)).toMatchObject([{ id: viewer }]);
});

test("the digests keep the order of their values", () => {
  // Takes the place of the digest and writes its values out in brackets, with a dash for a missing
  // one, so the expected strings show order and nesting.
  const spell = (values: readonly unknown[]) =>
    `(${values.map((value) => String((value as string) ?? "-")).join(" ")})`;
  const assignee = { type: "AGENT", id: "a" } as const;
  const development = { repositoryRef: "r", baseCommit: "c", inputFileId: "f" };
  const orchestrationEntryInput = {
    orchestrationId: "o",
    snapshotId: "s",
    input: "i",
    fields: { b: "2", a: "1" },
  };
  const deferredExecution = { assignee, conversationExecution: false };
  // Each optional part wraps the digest before it. A request without that part keeps the shorter
  // form, and a changed order would give another signature.
  expect(
    workItemCreateIntent(spell, "w", {
      title: "t",
      status: "TODO",
      assignee,
      dueDate: "d",
      conversationExecution: true,
      deferredExecution,
      development,
    }),
  ).toBe(
    "(w ((((WORK_ITEM_CREATE t - TODO - AGENT:a - - - d - - - - - false) conversationExecution true) deferredExecution AGENT a false) development r c f))",
  );
  const request = {
    ...deferredExecution,
    creationKey: "k",
    expectedVersion: 0,
    orchestrationEntryInput,
    attachmentGenerationDigest: "g",
  };
  // The attachment digest is the outermost layer here, added because the request has one.
  expect(workItemFinalizeIntent(spell, "t", "i", request)).toBe(
    "(t ((WORK_ITEM_FINALIZE i k 0 AGENT a false - (o s i 2 a 1 b 2)) attachmentGenerationDigest g))",
  );
});
