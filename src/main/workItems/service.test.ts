/*
 * Runs the desktop's work item service and the SDK's inbox loader against a control plane that
 * `startTeam` provides. Each test starts a team of its own, so identifiers, versions and counts
 * begin afresh and can be compared with fixed numbers. Members join with a role and act through
 * their own desktop, which shows what one person's change means for another. Where the public
 * methods can't bring about a situation, tests change the database or the network directly.
 */
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { notificationRoute } from "@corvane/client-sdk/inbox/notificationRoutes.ts";
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { loadWorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import { workInboxQueryFromParams } from "@corvane/client-sdk/inbox/workInboxRoute.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import type { WorkCollaborationInput } from "@corvane/client-sdk/workItems/collaboration.ts";
import { parseWorkMonitorQuery, type WorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import { workListStateFromParams } from "@corvane/client-sdk/workItems/monitorRoute.ts";
import type { WorkItemUpdateInput } from "@corvane/client-sdk/workItems/records.ts";
import { expect, test, vi } from "vitest";
import { audienceOf } from "../../../platform/control-plane/audiences/services.ts";
import { readEvents } from "../../../platform/control-plane/events/eventLog.ts";
import { tellOfFormerMembers } from "../../../platform/control-plane/memberships/formerMembers.ts";
import { searchSources } from "../../../platform/control-plane/navigation/sources.ts";
import { organizationTable } from "../../../platform/control-plane/organizations/organizationStore.ts";
import { canReceive } from "../../../platform/control-plane/realtime/access.ts";
import { cutOnce } from "./testing/attachments.ts";
import { startTeam } from "./testing/team.ts";

const paragraph = (text: string) => [{ kind: "PARAGRAPH", text } as const];
const mention = (id: string) => mentionToken({ type: "MEMBER", id, name: "Wu" });

test("an edit is normalised and logged, and a stale or invalid one changes nothing", async () => {
  const { owner, workspaceId, join } = await startTeam();
  const { id } = owner.create("Draft");
  // Start and due date may be the same day, since a bare start date becomes its first minute and a
  // bare due date its last.
  const edit = { title: " Budget ", priority: "HIGH", startDate: "2027-03-01", dueDate: "2027-03-01" };
  // Four fields change in one update, and the version moves by one, from 0 to 1.
  expect(await owner.items.update(workspaceId, id, 0, edit)).toMatchObject({
    identifier: "TEAM-1",
    title: "Budget",
    startDate: "2027-03-01T00:00",
    dueDate: "2027-03-01T23:59",
    version: 1,
  });
  // Expected version, input and code. The item is at version 1 by now, so 0 is stale, while -1 is
  // refused even with nothing to change. The start date of 2 March is valid by itself and fails
  // only against the stored due date of 1 March. The assignee has the id of the work item, which
  // no member has.
  const refused: [number, WorkItemUpdateInput, string][] = [
    [0, { title: "Stale" }, "WORK_VERSION_CONFLICT"],
    [-1, {}, "DESKTOP_WORK_ITEMS_VERSION_INVALID"],
    [1, { status: "done" }, "DESKTOP_WORK_ITEMS_INPUT_INVALID"],
    [1, { description: `${"x".repeat(20_000)} ` }, "DESKTOP_WORK_ITEMS_INPUT_INVALID"],
    [1, { dueDate: "2027-02-30" }, "DESKTOP_WORK_ITEMS_DATE_INVALID"],
    [1, { dueDate: "2027-03-02", clearDueDate: true }, "DESKTOP_WORK_ITEMS_DUE_DATE_PATCH_INVALID"],
    [1, { startDate: "2027-03-02" }, "WORK_ITEM_DATE_RANGE_INVALID"],
    [1, { assignee: { type: "MEMBER", id } }, "WORK_ASSIGNEE_UNAVAILABLE"],
  ];
  for (const [version, input, code] of refused)
    await expect(owner.items.update(workspaceId, id, version, input)).rejects.toThrow(code);
  // The viewer is stopped by the role, and the member below, who may edit in general, by the
  // rights to this item. The codes differ for that reason.
  await expect(join("VIEWER").items.update(workspaceId, id, 1, { title: "No" })).rejects.toThrow(
    "WORKSPACE_ROLE_DENIED",
  );
  await expect(join("MEMBER").items.delete(workspaceId, id, 1)).rejects.toThrow("WORK_AUTHORIZATION_DENIED");
  // The one accepted edit left an entry for each field that it changed. The refused ones left
  // none.
  const { timeline } = await owner.items.loadCollaboration(workspaceId, id);
  expect(timeline.items.map(({ type }) => type)).toEqual([
    "WORK_ITEM_CREATED",
    "TITLE_CHANGED",
    "PRIORITY_CHANGED",
    "START_DATE_CHANGED",
    "DUE_DATE_CHANGED",
  ]);
  expect(owner.network.signed).toBe(0);
});

test("hierarchy, dependencies and labels refuse cycles and move versions as pages expect", async () => {
  const { owner, workspaceId } = await startTeam();
  const { items } = owner;
  const [root, other] = [owner.create("Root").id, owner.create("Other").id];
  const child = (await items.createChild(workspaceId, root, "Child")).id;
  const grandchild = (await items.createChild(workspaceId, child, "Grandchild")).id;
  // Root is above Grandchild by way of Child, so a check of the direct parent alone wouldn't find
  // this cycle.
  await expect(items.setParent(workspaceId, root, 0, grandchild)).rejects.toThrow("WORK_HIERARCHY_CYCLE");
  // The first entry is valid and the second has a wrong version. Neither may move: further down,
  // Root still has Child as its only subtask.
  const bulk = [
    { id: other, expectedVersion: 0 },
    { id: child, expectedVersion: 7 },
  ];
  await expect(items.setParents(workspaceId, bulk, root)).rejects.toThrow("WORK_VERSION_CONFLICT");

  // Root waits for Other, and Other for Child. If Child then waited for Root, the circle would be
  // closed over three items.
  await items.setDependency(workspaceId, root, other, 0, true);
  await items.setDependency(workspaceId, other, child, 0, true);
  await expect(items.setDependency(workspaceId, child, root, 0, true)).rejects.toThrow(
    "WORK_DEPENDENCY_CYCLE",
  );
  const resources = await items.loadResources(workspaceId, root);
  expect(resources).toMatchObject({
    children: [{ id: child }],
    descendants: [{ id: child }, { id: grandchild }],
    dependencies: { blockers: [{ id: other }] },
  });
  const labels = await items.setLabel(workspaceId, root, resources.availableLabels[0]?.id ?? "", true);
  // Root has gained subtasks, a dependency and a label, but its version has moved by one only.
  expect((await items.get(workspaceId, root)).version).toBe(1);
  // Ancestors are listed from the nearest one upwards.
  expect((await items.loadResources(workspaceId, grandchild, child)).ancestors.map(({ id }) => id)).toEqual([
    child,
    root,
  ]);

  const copy = await items.duplicate(workspaceId, root, "(copy)");
  expect(copy).toMatchObject({ title: "Root (copy)", status: "BACKLOG" });
  // The copy takes over the labels, and starts in the backlog.
  expect((await items.loadResources(workspaceId, copy.id)).labels).toEqual(labels);
  // Version 0 is still right: gaining a subtask and blocking another item didn't count as edits of
  // Child.
  await items.delete(workspaceId, child, 0);
  await expect(items.get(workspaceId, child)).rejects.toThrow("WORK_ITEM_UNAVAILABLE");
  // A subtask outlives its parent and moves to the top level.
  expect((await items.get(workspaceId, grandchild)).parentId).toBeUndefined();
});

test("a task with many subtasks shows the latest ones, too", async () => {
  const { owner, workspaceId } = await startTeam();
  const { id: parentId } = owner.create("Root");
  // `<=` makes 101 subtasks, from "Visit 0" to "Visit 100". That is one more than a page holds, so
  // the last one is found only if the second page is read.
  for (let count = 0; count <= 100; count += 1) owner.create(`Visit ${count}`, { parentId });
  const { children } = await owner.items.loadResources(workspaceId, parentId);
  expect([children.length, children.at(-1)?.title]).toEqual([101, "Visit 100"]);
});

test("a subtask or a copy whose response was lost is not made again", async () => {
  const { owner, workspaceId } = await startTeam();
  const { id } = owner.create("Root");
  const actions = [
    () => owner.items.createChild(workspaceId, id, "Child"),
    () => owner.items.duplicate(workspaceId, id, "(copy)"),
  ];
  for (const action of actions) {
    // The server does the work and only its answer is lost, so the caller can't know that the item
    // exists.
    cutOnce(owner, /^POST /, "response");
    await expect(action()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
    // The second call has to return the item that the first one made. Once it has succeeded the
    // action is over, so a third call makes another item.
    const retried = await action();
    expect((await action()).id).not.toBe(retried.id);
  }
  // Root and two items for each action: 1 + 2 × 2 = 5. If the second calls weren't recognised as
  // repeats, there would be 7.
  expect((await owner.items.list(workspaceId)).items).toHaveLength(5);
});

test("a record of another tenant fails a list, and only empties a resource", async () => {
  const { owner, workspaceId, addWorkspace, desktopOf } = await startTeam();
  const { id } = owner.create("Root");
  await owner.items.createChild(workspaceId, id, "Child");
  const elsewhere = desktopOf(await addWorkspace("other"));
  // The two refusals differ: an item of another tenant looks as if it didn't exist, while a
  // workspace outside the session's scope is refused as such.
  await expect(elsewhere.items.get(elsewhere.workspaceId, id)).rejects.toThrow("WORK_ITEM_UNAVAILABLE");
  await expect(owner.items.list(elsewhere.workspaceId)).rejects.toThrow(
    "DESKTOP_WORK_ITEMS_WORKSPACE_SCOPE_DENIED",
  );

  // Puts another valid UUID in place of the tenant's id, so the records still have the right form
  // but seem to belong to somebody else. Answers about labels stay as they are, to show that one
  // bad resource leaves the others alone.
  owner.network.fetch = async (url, init) => {
    const body = await (await fetch(url, init)).text();
    return new Response(url.includes("labels") ? body : body.replaceAll(owner.tenantId, id));
  };
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  await expect(owner.items.list(workspaceId)).rejects.toThrow("DESKTOP_WORK_ITEM_WORKSPACE_MISMATCH");
  const { children, availableLabels } = await owner.items.loadResources(workspaceId, id);
  // The subtask is dropped and the six labels remain. The single warning belongs to the subtasks,
  // as the other altered resources have no records here that could be refused.
  expect([children.length, availableLabels.length, warn.mock.calls.length]).toEqual([0, 6, 1]);
  warn.mockRestore();
});

test("search gives the same results whether a filter matches few items or many", async () => {
  const { owner, workspaceId, plane, join } = await startTeam();
  const member = join("MEMBER");
  const assignees = [{ type: "MEMBER", id: member.actorId } as const];
  // 210 items fill two pages of 100 and part of a third, which the loop with the cursor needs.
  // They are created in one transaction.
  plane.transaction(() => {
    for (let index = 0; index < 210; index += 1) owner.create(`Weekly report ${index}`, { assignees });
  });
  // Made to come first in each query below: the only urgent and blocked item, the only one with a
  // due date, and a title with an umlaut, Chinese characters, a quotation mark and a percent sign.
  // The name in the description follows after 12,000 characters, so it is found only if long texts
  // are searched to the end.
  const rare = member.create('Über "季度预算" 100%', {
    priority: "URGENT",
    status: "BLOCKED",
    dueDate: "2027-01-01T23:59",
    description: `${"As we said, ".repeat(1000)}call Ms Hoffmann`,
  }).id;
  // The newest item of all. `relationFor` leaves it out of its own candidates, so `rare`, made
  // just before it, comes first.
  const last = owner.create("Notes", { description: "About team-2" }).id;
  const search = (query: Partial<WorkMonitorQuery>) =>
    owner.items.search(workspaceId, parseWorkMonitorQuery(query));
  const firstOf = async (query: Partial<WorkMonitorQuery>) =>
    (await search({ ...query, limit: 1 })).items[0]?.id;
  const queries: Partial<WorkMonitorQuery>[] = [
    { q: "über" },
    { q: "预算" },
    { q: "hoffmann" },
    { q: '"季度 100%' },
    { statuses: ["BLOCKED", "DONE"] },
    { priorities: ["URGENT"] },
    { sort: "priority" },
    { sort: "due" },
    { relationFor: last },
  ];
  // The query is part of the compared value, so a failure shows which one it was.
  for (const query of queries) expect([query, await firstOf(query)]).toEqual([query, rare]);
  expect(await firstOf({ execution: "running" })).toBeUndefined();
  // Not 209, which only has a 9 somewhere.
  expect((await search({ q: "report 9", limit: 1 })).items[0]?.title).toBe("Weekly report 99");

  const common = { q: "REPORT", assigneeIds: [member.actorId], statuses: ["TODO"], limit: 100 } as const;
  const titles: string[] = [];
  // An empty cursor asks for the first page, and a page without `nextCursor` ends the loop: 100,
  // 100 and 10 items.
  for (let cursor: string | undefined = ""; cursor !== undefined;) {
    const page = await search({ ...common, cursor });
    titles.push(...page.items.map(({ title }) => title));
    cursor = page.nextCursor;
  }
  // Different titles are counted, so an item lost between two pages would show. The newest report
  // comes first.
  expect([new Set(titles).size, titles[0]]).toEqual([210, "Weekly report 209"]);
  // The counts leave the status filter aside: no item is done, yet the two without an assignee are
  // counted under their own statuses.
  expect((await search({ scope: "unassigned", statuses: ["DONE"], withCounts: true })).statusCounts).toEqual({
    BLOCKED: 1,
    TODO: 1,
  });
  // "all" joins first pages only: 100 of the 210 assigned reports and the one item that the member
  // created make 101.
  expect((await member.items.listMine(workspaceId, "all")).items).toHaveLength(101);
  const palette = plane.services(searchSources).find(({ type }) => type === "WORK_ITEM");
  // The exact identifier leads although it is one of the oldest items, and the newest match
  // follows. The limit of 2 cuts off the others.
  expect(palette?.search(owner.caller(), "team-2", 2).map(({ identifier }) => identifier)).toEqual([
    "TEAM-2",
    "TEAM-212",
  ]);
});

test("when somebody leaves, administrators hear how much is left, and find all of it", async () => {
  const { owner, workspaceId, plane, join } = await startTeam();
  const member = join("MEMBER");
  const colleague = join("MEMBER", "colleague@example.com");
  const assignees = [{ type: "MEMBER", id: member.actorId } as const];
  const { id: projectId } = await owner.createProject("Private");
  // Twelve open items, and one finished below that mustn't be counted as left over.
  for (let index = 0; index < 12; index += 1) owner.create(`Report ${index}`, { assignees, projectId });
  owner.create("Finished", { assignees, projectId, status: "DONE" });
  const formerAssignees = async (of: typeof owner) =>
    (await of.items.search(workspaceId, parseWorkMonitorQuery({ withCounts: true }))).formerAssignees;
  // An assignee who is still a member isn't a former one.
  expect(await formerAssignees(owner)).toEqual([]);
  await member.client.leaveWorkspaceV1(workspaceId, '"1"', member.accessToken);
  // The notice is written in this step, so it has to run before the notifications are read.
  tellOfFormerMembers(plane);

  const [notice] = plane.sql.all`SELECT body, target_type AS targetType, target_id AS targetId
    FROM notifications WHERE actor_id = ${owner.actorId} AND source = 'WORKSPACE'`;
  // The text says that there are 2 more items besides those it names.
  expect(notice?.["body"]).toContain("另有 2 项");
  // Follows the notice's own link, so the search below is the one that opening it would make.
  // `view` isn't part of a search and is taken out. All 12 open items are found, without the
  // finished one.
  const route = notificationRoute(notice as unknown as InboxNotification) ?? "";
  const { view: _view, ...query } = workListStateFromParams(parseRoute(route).searchParams);
  expect((await owner.items.search(workspaceId, { ...query, limit: 100 })).items).toHaveLength(12);
  expect(await formerAssignees(owner)).toEqual([
    expect.objectContaining({ id: member.actorId, memberStatus: "REMOVED", displayName: expect.any(String) }),
  ]);
  // The project is private, so a colleague who can't see its items doesn't learn whose they were
  // either.
  expect(await formerAssignees(colleague)).toEqual([]);
});

test("comments thread, notify, fill the inbox, and a resent draft is stored once", async () => {
  const { owner, workspaceId, join } = await startTeam();
  const member = join("MEMBER");
  const { id } = owner.create("Budget");
  const send = (who: typeof owner, input: WorkCollaborationInput) =>
    who.items.collaborate(workspaceId, id, input);
  const inbox = (params: string) =>
    loadWorkInboxPage(
      member.client,
      member.accessToken,
      workInboxQueryFromParams(new URLSearchParams(params)),
      String,
    );
  const comments = async () =>
    (await owner.items.loadCollaboration(workspaceId, id, "", "__done__")).comments.items;

  // The text has asterisks, a line break and a `>`, which could be taken for formatting. The inbox
  // has to show them literally, on one line and with the mention as a name.
  const draft = {
    command: "create",
    blocks: paragraph(`Check 3*4*5\n> this, ${mention(member.actorId)}`),
    submissionId: crypto.randomUUID(),
  } as const;
  await send(owner, draft);
  // The same `submissionId` again: this may add neither a comment nor a notice, so one is unread
  // below, and the thread has two comments at the end, this one and the reply.
  await send(owner, draft);
  const commentId = (await comments())[0]?.comment.id;
  expect(await inbox("scope=mentioned&needsResponse=true&q=budget")).toMatchObject({
    unreadCount: 1,
    counts: { pending: 1, created: 0 },
    items: [
      {
        id,
        commentId,
        unread: true,
        latestActivity: { kind: "COMMENT", summary: "Check 3*4*5 > this, @Wu" },
      },
    ],
  });

  await send(member, { command: "reply", commentId, blocks: paragraph("Fine") });
  await send(member, { command: "react", commentId, reactionCode: "👍" });
  // Index 1 is the reply. Resolving it settles the thread, so the first comment is the one that
  // shows the resolution below, and the mention no longer needs a response.
  await send(member, { command: "resolve", commentId: (await comments())[1]?.comment.id });
  expect(await member.items.listMentionedToMe(workspaceId)).toMatchObject([
    { commentId, needsResponse: false },
  ]);
  // One edit, sent three times: the member isn't its author, the owner's first attempt fits
  // version 0, and the second is stale because the first has moved the version on.
  const edit = { command: "update", commentId, expectedVersion: 0, blocks: paragraph("Changed") } as const;
  await expect(send(member, edit)).rejects.toThrow(
    "DESKTOP_WORK_COLLABORATION_FAILED:COLLAB_COMMENT_FORBIDDEN",
  );
  await send(owner, edit);
  await expect(send(owner, edit)).rejects.toThrow("COLLAB_COMMENT_VERSION_CONFLICT");
  await expect(send(owner, { command: "create", blocks: paragraph(" ") })).rejects.toThrow(
    "DESKTOP_WORK_COLLABORATION_BLOCKS_INVALID",
  );
  // The resolution and the reaction survive the change of text.
  expect(await comments()).toMatchObject([
    {
      comment: { blocks: paragraph("Changed") },
      resolution: { active: true },
      reactions: [{ code: "👍", actorIds: [member.actorId] }],
    },
    { comment: { parentId: commentId, depth: 1, authorId: member.actorId } },
  ]);
  await send(member, { command: "delete", commentId: (await comments())[1]?.comment.id, expectedVersion: 0 });
  // The id is given twice and one row comes back. With the reply deleted, the summary is that of
  // the first comment, in its edited form.
  expect(await owner.items.listLatestActivities(workspaceId, [id, id])).toMatchObject([
    { workItemId: id, summary: "Changed" },
  ]);
});

test("what is due soonest comes first, with the member's own work from the day on which it is due", async () => {
  const { owner, workspaceId, join } = await startTeam();
  const member = join("MEMBER");
  const self = [{ type: "MEMBER", id: member.actorId }] as const;
  const day = "2027-03-02";
  // An item whose comment mentions the member, so that it waits for an answer from them whatever
  // its due date.
  const ask = async (dueDate?: string) => {
    const { id } = owner.create(`Question ${dueDate ?? "without a date"}`, { dueDate });
    const blocks = paragraph(mention(member.actorId));
    await owner.items.collaborate(workspaceId, id, {
      command: "create",
      blocks,
      submissionId: crypto.randomUUID(),
    });
  };
  await ask(`${day}T18:00`);
  await ask("2027-04-01T23:59");
  // Assigned to the member and overdue, so it counts although nobody has asked them anything.
  owner.create("Late", { assignees: self, dueDate: "2027-02-28T23:59" });
  // Has no assignee, so it falls to the member who created it.
  member.create("Of nobody else", { dueDate: `${day}T23:59` });
  // None of these may appear: the first is due one minute after the day ends, the second is done,
  // and the third is assigned to somebody else.
  for (const fields of [
    { assignees: self, dueDate: "2027-03-03T00:00" },
    { assignees: self, dueDate: day, status: "DONE" },
    { assignees: [{ type: "MEMBER", id: owner.actorId }], dueDate: day },
  ] as const)
    member.create("Not yet, not any more or not theirs", fields);
  const project = await owner.createProject("Finished");
  // Due that day and assigned to the member, but the project is archived next, which takes the
  // item off the list.
  owner.create("Nobody can do this any more", { assignees: self, dueDate: day, projectId: project.id });
  await owner.projects.update(workspaceId, project.id, project.version, {
    ...project,
    status: "ARCHIVED",
    clearAssignee: false,
  });
  for (let index = 0; index < 3; index += 1) await ask();

  const query = workInboxQueryFromParams(new URLSearchParams("needsResponse=true"));
  const load = (change: object) =>
    loadWorkInboxPage(member.client, member.accessToken, { ...query, ...change }, String);
  // A page of 4 out of 7, so the order has to be right before the page is cut. The three questions
  // without a date come after those with one.
  const { items, counts, total } = await load({ dueBy: day, pageSize: 4 });
  expect(items.map(({ title, needsResponse }) => [title, needsResponse])).toEqual([
    ["Late", false],
    [`Question ${day}T18:00`, true],
    ["Of nobody else", false],
    ["Question 2027-04-01T23:59", true],
  ]);
  // Five questions, "Late" and "Of nobody else" make 7. The count isn't limited to the page.
  expect([counts.pending, total]).toEqual([7, 7]);
  // `keepsOrder` brings the same 7 items but leaves them in the inbox's usual order, where the
  // newest question is first.
  const inOrder = await load({ dueBy: day, keepsOrder: true });
  expect([inOrder.total, inOrder.items[0]?.title]).toEqual([7, "Question without a date"]);
  // Without `dueBy` the member's own due work is left out, and only the 5 questions remain.
  const inbox = await load({});
  expect([inbox.counts.pending, inbox.items[0]?.title]).toEqual([5, "Question without a date"]);
});

test("“My work” also opens where an older control plane refuses what it doesn't know", async () => {
  const { owner } = await startTeam();
  owner.create("Rent tents");
  // Refuses a query with either of the new fields and passes others on. The total of 1 below can
  // only come from asking again without them.
  const older: Pick<typeof owner.client, "listWorkInboxV1"> = {
    async listWorkInboxV1(query, bearer) {
      if (/dueBy|keepsOrder/.test(JSON.stringify(query)))
        throw new ControlPlaneFailure("WORK_INBOX_QUERY_INVALID", { status: 400 });
      return owner.client.listWorkInboxV1(query, bearer);
    },
  };
  const query = workInboxQueryFromParams(new URLSearchParams());
  const asked = { ...query, dueBy: "2027-03-02", keepsOrder: true };
  expect((await loadWorkInboxPage(older, owner.accessToken, asked, String)).total).toBe(1);
});

test("“Assigned and following” also has what somebody created for themselves", async () => {
  const { owner, join } = await startTeam();
  const member = join("MEMBER");
  const assignedTo = (actorId: string) => ({ assignees: [{ type: "MEMBER", id: actorId }] }) as const;
  member.create("Own report", assignedTo(member.actorId));
  member.create("The owner's report", assignedTo(owner.actorId));
  owner.create("Review", assignedTo(member.actorId));
  const query = workInboxQueryFromParams(new URLSearchParams("scope=shared&sort=oldest"));
  const { items, counts } = await loadWorkInboxPage(member.client, member.accessToken, query, String);
  // The item that the member created for the owner is missing here, as it is neither assigned to
  // the member nor followed by them.
  expect(items.map(({ title }) => title)).toEqual(["Own report", "Review"]);
  // "Own report" is both created and shared, so the two counts of 2 add up to 3 different items.
  expect(counts).toMatchObject({ all: 3, created: 2, shared: 2 });
});

test("“My work” tells a refusal from what is done", async () => {
  const { owner } = await startTeam();
  // Done by status, but with a decision that was a refusal; the status alone wouldn't tell the two
  // apart.
  owner.create("Rent tents", {
    status: "DONE",
    humanDecision: { status: "REJECTED", prompt: "Rent tents?" },
  });
  const query = workInboxQueryFromParams(new URLSearchParams());
  const { items } = await loadWorkInboxPage(owner.client, owner.accessToken, query, String);
  // `toEqual` would fail on a `prompt`, so this also shows that the inbox passes on the decision's
  // status without its question.
  expect(items.map(({ humanDecision }) => humanDecision)).toEqual([{ status: "REJECTED" }]);
});

test("a private project hides its items and their events until it is shared", async () => {
  const { owner, workspaceId, join, plane } = await startTeam();
  const member = join("MEMBER");
  const project = await owner.createProject("Merger");
  const { id } = owner.create("Secret", { projectId: project.id });
  // No assignee was named when the item was created, but in this project it has the owner.
  expect(await owner.items.get(workspaceId, id)).toMatchObject({
    projectName: "Merger",
    assignee: { id: owner.actorId },
  });
  // Reads the log from its start and keeps what the member would receive, by the same check as for
  // realtime events. Access is judged anew on each call, so the result can change without a new
  // event.
  const visibleEvents = () =>
    readEvents(plane, member, "0")?.filter(
      (event) => event.aggregateId === id && canReceive(plane, member.caller(), event),
    );

  await expect(member.items.get(workspaceId, id)).rejects.toThrow("WORK_ITEM_UNAVAILABLE");
  expect([
    await member.projects.list(workspaceId),
    (await member.items.list(workspaceId)).items,
    visibleEvents(),
  ]).toEqual([[], [], []]);
  // A mention would tell the member about an item that they can't open, so the comment is refused.
  const mentioning = { command: "create", blocks: paragraph(mention(member.actorId)) } as const;
  await expect(owner.items.collaborate(workspaceId, id, mentioning)).rejects.toThrow(
    "COLLAB_MENTION_NOT_VISIBLE",
  );

  const organization = (parentId: string | null) =>
    organizationTable.create(plane, owner, "Created", { name: "Unit", description: "", parentId }).id;
  const division = organization(null);
  // Puts the member in a unit below the division, not in the division itself. The two shares below
  // differ only in whether they reach that far down.
  plane.sql
    .run`UPDATE memberships SET organization_id = ${organization(division)} WHERE actor_id = ${member.actorId}`;
  const share = (version: number, includeDescendants: boolean) =>
    owner.projects.update(workspaceId, project.id, version, {
      ...project,
      clearAssignee: false,
      sharingTargets: [{ type: "ORGANIZATION", id: division, includeDescendants }],
    });
  const { actorId } = member;
  const readers = () => plane.service(audienceOf)({ type: "WORK_ITEM", id }).readers;
  // Sharing with the division alone doesn't reach its units, so the member still sees nothing.
  await share(1, false);
  expect(await member.projects.list(workspaceId)).toEqual([]);
  expect(readers()).not.toContainEqual(expect.objectContaining({ actorId }));
  // The first share has moved the project's version from 1 to 2. Now the units below are included.
  await share(2, true);
  expect(readers()).toContainEqual({ actorId, role: "MEMBER" });
  expect(
    (await member.projects.workPage(workspaceId, project.id, parseWorkMonitorQuery({}))).items,
  ).toMatchObject([{ id }]);
  // Events that were hidden above can be read now, since access is judged at the time of reading.
  expect(visibleEvents()).toHaveLength(2);
});
