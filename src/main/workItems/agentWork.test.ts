/*
 * Checks how tasks, comments, delegations and squads set agents to work, seen through the
 * desktop's item service and a control plane that runs in the test. No agent really works: the
 * tests play the runtime by moving executions from state to state in transactions, and then read
 * what the desktop shows. A call of setUp yields a team and the helpers bound to it, so tests
 * share no records. Executions are listed newest first, and much depends on that: index 0 is the
 * latest run, and a reversed list follows the order in which runs began.
 */
import type { SquadSettings } from "@corvane/client-sdk/controlPlane/operations/squads.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WorkCollaborationInput } from "@corvane/client-sdk/workItems/collaboration.ts";
import { parseDelegationArtifacts } from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import { workInboxQueryFromParams } from "@corvane/client-sdk/inbox/workInboxRoute.ts";
import { loadWorkInboxPage } from "@corvane/client-sdk/inbox/workInbox.ts";
import { parseWorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import { expect, test } from "vitest";
import { requestApproval } from "../../../platform/control-plane/executions/approvals.ts";
import { askHuman } from "../../../platform/control-plane/executions/humanRequests.ts";
import { claimNext } from "../../../platform/control-plane/executions/leases.ts";
import { testAgent } from "../../../platform/control-plane/agents/testing/workers.ts";
import { appendMessages } from "../../../platform/control-plane/executions/messages.ts";
import { fullPromptOf } from "../../../platform/control-plane/executions/requestTexts.ts";
import { executionQueue, OUTPUT_OWNER } from "../../../platform/control-plane/executions/services.ts";
import {
  enterState,
  requireExecution,
  taskOf,
  type Execution,
} from "../../../platform/control-plane/executions/store.ts";
import { fail, finish } from "../../../platform/control-plane/executions/transitions.ts";
import { deleteFile, storeFile } from "../../../platform/control-plane/files/fileStore.ts";
import { countUnread } from "../../../platform/control-plane/notifications/store.ts";
import { runtimeRegistry } from "../../../platform/control-plane/runtimeIdentity/services.ts";
import { createTestSquad } from "../../../platform/control-plane/squads/testing/squads.ts";
import {
  WORK_ITEM_FILE_OWNER,
  workItemRecords,
  type WorkItem,
} from "../../../platform/control-plane/workItems/services.ts";
import { createWorkAgent } from "../../../platform/control-plane/workItems/testing/agents.ts";
import { startTeam } from "./testing/team.ts";

async function setUp() {
  const team = await startTeam();
  const { plane, owner, workspaceId } = team;
  await owner.runtime();
  const runs = (workItemId: string) => plane.service(executionQueue).list({ workspaceId, workItemId });
  /** Stands in for the runtime that has the item's latest execution. */
  const drive = (workItemId: string, step: (execution: Execution) => void) =>
    plane.transaction(() => {
      const execution = requireExecution(plane, runs(workItemId)[0]?.id ?? "");
      // Only a queued run is moved to RUNNING, so drive can be used several times on the same run.
      // With an empty step it merely starts the run and leaves it going.
      if (execution.record.state === "QUEUED") enterState(plane, execution, "RUNNING");
      step(execution);
    });
  const create = (name: string) => createWorkAgent(owner.client, owner, owner.accessToken, name);
  const agent = await create("Analyst");
  /** The analyst does the figures, and a writer the text. */
  async function createForSquad(routingStrategy: SquadSettings["routingStrategy"] = "PARALLEL") {
    // The lead gets no part here, so a parallel or sequential squad makes two runs, the analyst's
    // first and the writer's second. Tests that take runs apart by position rely on this order.
    const parts = { [agent.id]: "Figures", [(await create("Writer")).id]: "Text" };
    const settings = { name: "Crew", leaderId: (await create("Lead")).id, routingStrategy };
    const { id } = await createTestSquad(owner.client, owner, settings, parts);
    return owner.create("Annual report", { assignees: [{ type: "SQUAD", id }] });
  }
  return {
    ...team,
    items: owner.items,
    agent,
    createForSquad,
    runs,
    drive,
    start: (item: WorkItem) => void plane.service(workItemRecords).start(owner.caller(), item),
    succeed: (workItemId: string, content: string) =>
      drive(workItemId, (execution) => {
        // The answer has to be written before the run is finished, because finishing is what turns
        // it into the comment and the delegation's result.
        appendMessages(plane, execution, [{ kind: "FINAL_RESPONSE", content }]);
        finish(plane, execution, "SUCCEEDED");
      }),
    // The extra fields are spread last, so they can replace the command as well: the same helper
    // posts, previews and replies.
    comment: (workItemId: string, text: string, more?: Partial<WorkCollaborationInput>) =>
      owner.items.collaborate(workspaceId, workItemId, {
        command: "create",
        blocks: [{ kind: "PARAGRAPH", text }],
        ...more,
      }),
    remove: async (workItemId: string, text: string) => {
      const { comments } = await owner.items.loadCollaboration(workspaceId, workItemId);
      // Finds the comment by the exact text of its first block, so a test must not post the same
      // text twice. The version is read at this moment, since deleting requires the current one.
      const found = comments.items.find(({ comment }) => comment.blocks[0]?.text === text)?.comment;
      const removal = { commentId: found?.id, expectedVersion: found?.version };
      await owner.items.collaborate(workspaceId, workItemId, { command: "delete", ...removal });
    },
  };
}

// A change that sets an agent to work must carry proof of what its user asked for. The test first
// sends it without that proof, then alters it on the way, and at last lets it through.
test("leaving the backlog starts the agent under a signature that covers the request", async () => {
  const { owner, items, workspaceId, agent, runs, succeed, plane } = await setUp();
  const { id } = owner.create("Sum the sales", {
    status: "BACKLOG",
    assignees: [agent],
    acceptanceCriteria: ["By region"],
  });
  // The plain client adds no signature, whereas the item service used below does.
  await expect(owner.client.updateWorkItem(id, 0, { status: "TODO" }, owner.accessToken)).rejects.toThrow(
    "EXECUTION_ORIGIN_ASSERTION_REQUIRED",
  );
  const patch = { status: "TODO", title: " Sum it ", dueDate: "2027-03-01" };
  // Changes the title in the request after it was signed, so the server receives " Wipe it " under
  // a signature for " Sum it ".
  owner.network.fetch = (url, init) =>
    fetch(url, init?.body ? { ...init, body: (init.body as string).replace("Sum it", "Wipe it") } : init);
  await expect(items.update(workspaceId, id, 0, patch)).rejects.toThrow("DESKTOP_ORIGIN_INTENT_MISMATCH");
  expect(runs(id)).toEqual([]);

  owner.network.fetch = fetch;
  // Version 0 is still right, which shows that the two refused attempts left the item untouched.
  await items.update(workspaceId, id, 0, patch);
  // The prompt holds the acceptance criterion and ends with the new title, trimmed. In these
  // patterns [^]* stands for any text, line breaks included.
  expect(taskOf(plane, runs(id)[0]?.id ?? "").prompt).toMatch(/By region[^]*\nSum it$/);
  expect(await items.listRunningWorkItemIds(workspaceId)).toEqual([id]);
  await expect(items.delete(workspaceId, id, 1)).rejects.toThrow("WORK_ACTIVE_EXECUTION");

  // Covers two edge cases at once. The answer is too long for one block, so the blocks are joined
  // before comparing, and only its first 49,000 characters are checked. It also mentions the agent
  // itself, which must not start another run.
  const answer = `42, ${mentionToken(agent)} ${"x".repeat(60_000)}`;
  succeed(id, answer);
  // The end of the run moves the status but leaves the version at 1, where the update had put it.
  // A page that is open meanwhile can still save its changes.
  expect(await items.get(workspaceId, id)).toMatchObject({
    status: "IN_REVIEW",
    version: 1,
    assignee: { displayName: "Analyst" },
  });
  const [{ comment } = {}] = (await items.loadCollaboration(workspaceId, id)).comments.items;
  expect([
    comment?.authorType,
    comment?.blocks
      .map(({ text }) => text)
      .join("")
      .startsWith(answer.slice(0, 49_000)),
    runs(id).length,
  ]).toEqual(["AGENT", true, 1]);
  // The finished task draws attention once, until its user has looked at it. This is separate from
  // needing a response, which outlasts the look.
  expect(await items.listTaskCompletionAttention(workspaceId)).toMatchObject([{ workItemId: id }]);
  await items.markTaskCompletionAttentionViewed(workspaceId, id);
  expect(await items.listTaskCompletionAttention(workspaceId)).toEqual([]);
});

// Comments made during a run are gathered for a single run after it. If the work is cancelled
// before that one can start, the waiting comment stays behind as a failed decision that can be
// retried.
test("a comment reaches a busy agent after its run, and one that is left over can be retried", async () => {
  const { owner, items, workspaceId, agent, runs, succeed, comment, plane } = await setUp();
  expect((await items.loadMentionRoster(workspaceId)).agents).toMatchObject([{ id: agent.id }]);
  const { id } = owner.create("Report", { assignees: [agent] });
  await comment(id, "A note", { executionIntent: { mode: "COMMENT_ONLY" } });
  // A comment that is kept from agents needs no signature, and starts nothing even though the task
  // has an agent assigned.
  expect([owner.network.signed, runs(id)]).toEqual([0, []]);
  // The agent needs no mention here, because the task is assigned to it.
  expect((await comment(id, "Begin")).agentTriggers).toEqual([{ agentId: agent.id, outcome: "DISPATCHED" }]);
  await comment(id, "Shorten it");
  const sent = { fileName: "sales.csv", mediaType: "text/csv", content: Buffer.from("1") };
  const file = await storeFile(plane, owner.caller(), { type: "ACTOR", id: owner.actorId }, sent);
  await comment(id, "", { attachmentIds: [file.id] });
  // The first run hasn't ended, so this comment joins "Shorten it" and the file instead of
  // starting a second run beside it.
  expect((await comment(id, `${mentionToken(agent)} add a chart`)).agentTriggers?.[0]?.outcome).toBe(
    "ALREADY_RUNNING",
  );
  succeed(id, "Begun");
  // The follow-up prompt quotes the conversation as lines of JSON: the result with the comment it
  // answers, then the latest request in plain words, then the earlier ones that are still open.
  // The comment without text counts through its file.
  expect(fullPromptOf(taskOf(plane, runs(id)[0]?.id ?? ""))).toMatch(
    /"from":"Analyst","at":"\w{3}, [-\d]{10}, \d\d:\d\d","inReplyTo":{"from":"owner","text":"Begin"},"text":"Begun[^]*\n@Analyst add a chart\n\nAsked of you before that[^]*"Shorten it"}\n.*"files":\["sales.csv"\],"text":""}$/,
  );

  // Made while the second run is active, so it waits. Cancelling everything then leaves it without
  // a run, which the timeline records as a failed decision.
  await comment(id, "And a table");
  await items.cancelAllExecutions(workspaceId, id, "Enough");
  const decision = (await items.loadCollaboration(workspaceId, id)).timeline.items.find(
    ({ type }) => type === "COLLABORATION_DECISION_FAILED",
  );
  expect(runs(id)).toHaveLength(2);
  const retry = () =>
    items.collaborate(workspaceId, id, { command: "retryDecision", decisionEventId: decision?.eventId });
  await retry();
  // The first retry uses the decision up. A repeated click finds none and adds no run, so the
  // count stays at three.
  await expect(retry()).rejects.toThrow("COLLAB_DECISION_NOT_FOUND");
  expect(runs(id)).toHaveLength(3);
});

// A stop counts only if it comes from the person who asked, is meant for the agent and is in their
// own words. The steps below change one of these at a time and compare the states, newest run
// first.
test("“Stop!” in a comment ends what its author has asked, and whatever else it says is answered", async () => {
  const { owner, workspaceId, agent, runs, comment, join, createForSquad, start } = await setUp();
  const { id } = owner.create("Letters", { assignees: [agent] });
  const states = () => runs(id).map(({ state }) => state);
  await comment(id, "Write to Zhao");
  // It may be for a colleague.
  await comment(id, "不用了，谢谢");
  const colleague = join("MEMBER");
  await colleague.runtime();
  const blocks = [{ kind: "PARAGRAPH", text: `${mentionToken(agent)} Stop!` }] as const;
  // The colleague names the agent, but the run was asked for by the owner and stays queued.
  await colleague.items.collaborate(workspaceId, id, { command: "create", blocks });
  expect(states()).toEqual(["QUEUED"]);
  // The same kind of words from the owner, addressed to the agent, cancel the run. No trigger is
  // reported, so the comment itself isn't taken as new work.
  expect((await comment(id, `${mentionToken(agent)} Never mind`)).agentTriggers).toBeUndefined();
  expect(states()).toEqual(["CANCELLED"]);
  await comment(id, "Write to Meier");
  // Neither what is kept from agents nor what somebody else has written.
  const text = "Stop! I'll call the customer first.";
  await comment(id, text, { executionIntent: { mode: "COMMENT_ONLY" } });
  // userText holds the part that the author wrote. "Stop!" stands outside it here, so it counts as
  // quoted, while in the comment after the next check it is the author's own.
  await comment(id, `${text}\n\nZhao says that.`, { userText: "Zhao says that." });
  expect(states()).toEqual(["QUEUED", "CANCELLED"]);
  await comment(id, "Stop! That's the wrong one.", { userText: "Stop! That's the wrong one." });
  expect(states()).toEqual(["QUEUED", "CANCELLED", "CANCELLED"]);

  // Nobody takes over from whom it stops.
  const { assignees } = await createForSquad("SEQUENTIAL");
  const squad = mentionToken({ id: assignees[0]?.id ?? "", name: "Crew", type: "SQUAD" });
  for (const text of [`${squad} Stop!`, "Stop!"]) {
    const report = owner.create("Report", { assignees });
    start(report);
    await comment(report.id, text);
    // Both members' runs exist from the start, the second waiting for the first. Stopping cancels
    // the two and adds none, whether the squad is named or not.
    expect(runs(report.id).map(({ state }) => state)).toEqual(["CANCELLED", "CANCELLED"]);
  }

  // Who was asked by name needs no name to be stopped, but isn't meant in talks about something else.
  const { id: taskId } = owner.create("Fair");
  await comment(taskId, `${mentionToken(agent)} Invite everybody`);
  await comment(taskId, "The hall is too small");
  const reply = async (to: string) => {
    const { comments } = await owner.items.loadCollaboration(workspaceId, taskId);
    // Compares the end of the text, because a mention token may stand before it.
    const found = comments.items.find((each) => each.comment.blocks[0]?.text.endsWith(to));
    await comment(taskId, "Stop!", { command: "reply", commentId: found?.comment.id });
    return runs(taskId).map(({ state }) => state);
  };
  // A reply below the remark about the hall leaves the run alone. The same word below the
  // invitation, which named the agent, ends it.
  expect(await reply("too small")).toEqual(["QUEUED"]);
  expect(await reply("everybody")).toEqual(["CANCELLED"]);
});

// Looking at a result clears its notice, but the task goes on needing a response until something
// is decided. What counts as a decision depends on how the agent came to the task: by assignment
// or by a mention.
test("what agents have brought or couldn't finish needs whoever asked for it until somebody decides, also once it was opened", async () => {
  const { owner, items, workspaceId, agent, start, succeed, drive, comment, plane, join, wait } =
    await setUp();
  const colleague = join("MEMBER");
  const needing = async (desktop = owner) => {
    // Asks the inbox only for tasks that need this user's response and maps their titles to
    // outcomes, so a task that is missing from the result needs nothing from them.
    const query = workInboxQueryFromParams(new URLSearchParams({ needsResponse: "true" }));
    const found = await loadWorkInboxPage(desktop.client, desktop.accessToken, query, String);
    return Object.fromEntries(found.items.map(({ title, outcome }) => [title, outcome]));
  };
  const giveUp = (id: string) => drive(id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  const [brought, blocked] = ["Brought", "Blocked"].map((title) =>
    owner.create(title, { assignees: [agent] }),
  );
  const asked = owner.create("Asked in a comment");
  // Tells the type checker that both items exist, since taking the mapped array apart makes them
  // possibly undefined.
  if (!brought || !blocked) expect.unreachable();
  for (const item of [brought, blocked]) start(item);
  await comment(asked.id, `${mentionToken(agent)} sum the sales`);
  succeed(brought.id, "42");
  for (const { id } of [blocked, asked]) giveUp(id);
  // Marks the three as viewed. They are expected in the list below all the same, and only for the
  // owner who asked for them.
  for (const { id } of [brought, blocked, asked])
    await items.markTaskCompletionAttentionViewed(workspaceId, id);
  const all = { Brought: "RESULT", Blocked: "UNFINISHED", "Asked in a comment": "UNFINISHED" };
  expect([await needing(), await needing(colleague)]).toEqual([all, {}]);

  // Lets time pass, so that the comments below come after the runs have ended.
  wait(1);
  // A later comment settles the task where the agent was only asked in a comment. The same kind of
  // comment doesn't settle the blocked one, which is assigned to the agent: that needs a new
  // status or another start.
  await comment(asked.id, "I'll do it", { executionIntent: { mode: "COMMENT_ONLY" } });
  await comment(blocked.id, "Why?", { executionIntent: { mode: "COMMENT_ONLY" } });
  await items.update(workspaceId, brought.id, 0, { status: "DONE" });
  expect(await needing()).toEqual({ Blocked: "UNFINISHED" });
  start(blocked);
  expect(await needing()).toEqual({});
});

test("a comment on a finished task offers its agents, and starts them only if its author wants that", async () => {
  const { owner, agent, runs, comment } = await setUp();
  const { id } = owner.create("Report", { assignees: [agent], status: "DONE" });
  // The preview names the agents that this comment could start, which lets the author choose.
  // Without a choice, the comment on the finished task starts nothing, and only the explicit AUTO
  // does.
  const { preview } = await comment(id, "Thanks", { command: "preview" });
  expect(preview?.authorizedAgentTriggers).toEqual([agent.id]);
  await comment(id, "Thanks");
  expect(runs(id)).toEqual([]);
  await comment(id, "And a chart", { executionIntent: { mode: "AUTO" } });
  expect(runs(id)).toHaveLength(1);
});

// The run stops to ask a question three times, and is answered by a comment, by a reply and by a
// file. Each answer continues the same run, so there is still just one at the end.
test("an answer that is typed as a comment, or below the one that has asked, reaches the agent that waits for it", async () => {
  const { owner, workspaceId, agent, runs, drive, comment, plane, join } = await setUp();
  const runtime =
    plane.service(runtimeRegistry).defaultOf(workspaceId, owner.actorId) ?? expect.unreachable();
  const { id } = owner.create("Report");
  await comment(id, `${mentionToken(agent)} sum the sales`);
  const { comments } = await owner.items.loadCollaboration(workspaceId, id);
  const asking = comments.items[0]?.comment.id;
  const ask = () =>
    drive(id, (execution) => {
      // Gives the run a session to take up again before it asks. The next claim then hands over a
      // resume with the answer, which is what resumed reads.
      execution.control.resume = { sessionId: "1", knowsUntil: "2000" };
      askHuman(plane, execution, { kind: "CLARIFICATION", prompt: "Which region?", questions: [] });
    });
  const resumed = () => plane.transaction(() => ({ claimed: claimNext(plane, runtime) })).claimed?.resume;

  ask();
  const colleague = join("MEMBER");
  const blocks = [{ kind: "PARAGRAPH", text: `${mentionToken(agent)} South` }] as const;
  await colleague.runtime();
  // A colleague's comment isn't the answer, even if it names the agent. It is kept for later, and
  // the run goes on waiting for the person it asked.
  const busy = await colleague.items.collaborate(workspaceId, id, { command: "create", blocks });
  expect([busy.agentTriggers?.[0]?.outcome, runs(id)[0]?.state]).toEqual([
    "ALREADY_RUNNING",
    "AWAITING_INPUT",
  ]);
  await comment(id, "Just a note", { executionIntent: { mode: "COMMENT_ONLY" } });
  expect(runs(id)[0]?.state).toBe("AWAITING_INPUT");

  const answered = [{ agentId: agent.id, outcome: "DISPATCHED" }];
  // DISPATCHED here means that the waiting run was taken up again, not that a new one began. No
  // mention is needed.
  expect((await comment(id, "North")).agentTriggers).toEqual(answered);
  const { response, userText } = resumed() ?? expect.unreachable();
  // The answer must appear once, at the end, and not again among the quoted comments. userText
  // holds the owner's word alone, so the colleague's "South" doesn't pass for it.
  expect([response?.match(/North/g)?.length, response?.endsWith("\nNorth"), userText]).toEqual([
    1,
    true,
    "North",
  ]);

  ask();
  // Replies to the comment that first set the agent to work, whose id was kept before others were
  // added.
  const reply = await comment(id, "West", { command: "reply", commentId: asking });
  expect(reply.agentTriggers).toEqual(answered);
  expect(resumed()?.response).toMatch(/\nWest$/);

  ask();
  const sent = { fileName: "regions.csv", mediaType: "text/csv", content: Buffer.from("1") };
  const file = await storeFile(plane, owner.caller(), { type: "ACTOR", id: owner.actorId }, sent);
  await comment(id, "", { attachmentIds: [file.id] });
  const { claimed } = plane.transaction(() => ({ claimed: claimNext(plane, runtime) }));
  // Without any text the file's name serves as the answer, and the file itself is handed over as
  // an input.
  expect(claimed?.resume?.response).toMatch(/"files":\["regions.csv"\][^]*\nregions.csv$/);
  expect(claimed?.inputs).toMatchObject([{ fileName: "regions.csv" }]);
  expect(runs(id)).toHaveLength(1);
});

// Deleting a comment withdraws its request only. The test deletes one whose run is under way, one
// that shares its run with another comment, and one that follows a finished result.
test("what a deleted comment has asked for ends, and nothing else that the agent was asked or has brought", async () => {
  const { owner, items, workspaceId, agent, runs, comment, remove, drive, succeed } = await setUp();
  const { id } = owner.create("Chairs", { assignees: [agent] });
  const latest = () => runs(id).map(({ state, taskBrief }) => [state, taskBrief.split("\n")[0]]);
  await comment(id, "Order 10");
  drive(id, () => {});
  await comment(id, "Order 12");
  // The run for the deleted comment is cancelled although it is under way, and "Order 12", which
  // had been waiting for it, gets its own run.
  await remove(id, "Order 10");
  expect(latest()).toEqual([
    ["QUEUED", "Order 12"],
    ["CANCELLED", "Order 10"],
  ]);
  drive(id, () => {});
  // This and the next comment wait for the current run and then share one, which is labelled by
  // the later of the two.
  await comment(id, "And a table");
  await comment(id, "Thanks");
  succeed(id, "Ordered");
  // The same run orders the table.
  await remove(id, "Thanks");
  expect(latest()[0]).toEqual(["QUEUED", "Thanks"]);
  succeed(id, "Ordered, too");
  await comment(id, "And a lamp");
  drive(id, () => {});
  await remove(id, "And a lamp");
  // The cancelled lamp run doesn't undo what was delivered before, so the task goes back to
  // IN_REVIEW.
  expect((await items.get(workspaceId, id)).status).toBe("IN_REVIEW");
});

// Follows one run through a request for approval, a failure and a retry. The task lies in a
// project that other members can't open, and they learn nothing of it on the way.
test("a run asks for approval, fails and is retried once, unseen outside its private project", async () => {
  const { owner, items, workspaceId, agent, runs, drive, start, plane, join } = await setUp();
  const item = owner.create("Clean up", {
    assignees: [agent],
    projectId: (await owner.createProject("Secret")).id,
  });
  const { id } = item;
  start(item);
  const attemptId = runs(id)[0]?.id ?? "";
  const approvalId = crypto.randomUUID();
  drive(id, (execution) =>
    requestApproval(plane, execution, { approvalId, action: "run_command", target: "rm old" }),
  );
  expect(
    (await items.search(workspaceId, parseWorkMonitorQuery({ execution: "waiting" }))).items,
  ).toMatchObject([{ id, executionState: "AWAITING_APPROVAL" }]);
  expect(countUnread(plane, owner.caller())).toBe(1);

  const outsider = join("MEMBER").items;
  // The outsider gets an empty list rather than an error, and the approval is reported as not
  // found, so neither answer reveals that there is something to see.
  expect(await outsider.loadExecutionActivity(workspaceId, id)).toEqual([]);
  await expect(outsider.loadExecutionApproval(workspaceId, approvalId)).rejects.toThrow(
    "EXECUTION_NOT_FOUND",
  );
  // The run exists but belongs to another task. Naming both must not be enough to cancel it from
  // the wrong one.
  await expect(
    items.cancelExecution(workspaceId, owner.create("Other").id, attemptId, "Stop"),
  ).rejects.toThrow("DESKTOP_WORK_EXECUTION_SCOPE_DENIED");

  await items.reauthorizeExecutionApproval(workspaceId, approvalId);
  // Once the approval is given, the notice that asked for it no longer counts as unread.
  await items.approveExecution(workspaceId, approvalId, "TASK");
  expect(countUnread(plane, owner.caller())).toBe(0);
  // The number says how far the log of this run is known already. With 1 given, only the later
  // entry comes back, the approval's resolution.
  const [{ logs } = { logs: [] }] = await items.loadExecutionActivity(workspaceId, id, { [attemptId]: 1 });
  expect(logs.map(({ kind }) => kind)).toEqual(["APPROVAL_RESOLVED"]);

  drive(id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  expect((await items.get(workspaceId, id)).status).toBe("BLOCKED");
  const retry = () => items.retryExecution(workspaceId, id, attemptId, " Again ", "INHERIT", true);
  // The second time as after a lost response: it starts no other run.
  expect([await retry(), await retry()]).toEqual([{ ok: true }, { ok: true }]);
  // Removing the assignee cancels the queued retry. The two states that remain, its own and that
  // of the failed run, also prove that the repeated retry added no third run.
  await items.update(workspaceId, id, 0, { clearAssignee: true });
  expect(runs(id).map(({ state }) => state)).toEqual(["CANCELLED", "FAILED"]);
});

// One command is placed under a rule that requires approval, while anything else is allowed by
// default. The test compares what the task's owner reads in both cases.
test("a step that only an administrator can allow isn't asked of the requester, who reads whom it waits for", async () => {
  const { owner, workspaceId, agent, drive, start, plane, join } = await setUp();
  // Adds someone who may allow the step, whose name the notice is expected to give.
  join("ADMIN");
  const rule = {
    name: "Commands",
    capability: "agent.step",
    resourceType: "tool",
    resourceId: "run_command",
    effect: "REQUIRE_APPROVAL",
  } as const;
  const policy = { mode: "ENFORCING", defaultEffect: "ALLOW", rules: [rule] } as const;
  // The quoted 0 is the version the policy must still have, in the form of an entity tag.
  await owner.client.configureGuardrailsV1(owner.tenantId, workspaceId, '"0"', policy, owner.accessToken);
  const ask = (action: string) => {
    // Makes a new task for each request, so the newest notice in look is the one that belongs to
    // it.
    const item = owner.create("Clean up", { assignees: [agent] });
    start(item);
    drive(item.id, (execution) =>
      requestApproval(plane, execution, { approvalId: crypto.randomUUID(), action, target: "rm old" }),
    );
  };
  const look = async () => {
    const page = { page: 1, pageSize: 10, unreadOnly: false };
    const { items: notices } = await owner.client.listNotificationPageV1(
      workspaceId,
      page,
      owner.accessToken,
    );
    const query = workInboxQueryFromParams(new URLSearchParams());
    const { counts } = await loadWorkInboxPage(owner.client, owner.accessToken, query, String);
    return { title: notices[0]?.title, body: notices[0]?.body, waiting: counts.approval };
  };
  ask("run_command");
  // The count stays at 0 because the owner can't decide this one. Otherwise the inbox would show a
  // task that they have no means to settle.
  expect(await look()).toEqual({
    title: expect.stringContaining("is waiting for an administrator's approval"),
    body: "Can be allowed by: admin-2\nrm old",
    waiting: 0,
  });
  // No rule covers this action, so the approval is the owner's to give and is counted for them.
  ask("delete_file");
  expect(await look()).toMatchObject({ title: expect.stringContaining("needs your approval"), waiting: 1 });
});

// A retry builds its task anew from the item as it stands. The description and the attached file
// are both replaced after the failure, so a copy of the first attempt would show.
test("whoever tries a task again has it done as it is now, and not by somebody else's words", async () => {
  const { owner, items, workspaceId, agent, comment, runs, drive, plane, join } = await setUp();
  const { id } = owner.create("Sum the sales", { description: "Of 2025" });
  const attach = (content: string) =>
    storeFile(
      plane,
      owner.caller(),
      { type: WORK_ITEM_FILE_OWNER, id },
      { fileName: "sales.csv", mediaType: "text/csv", content: Buffer.from(content) },
    );
  const wrong = await attach("1");
  await comment(id, `${mentionToken(agent)} see example.com`);
  const attemptId = runs(id)[0]?.id ?? "";
  drive(id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  await items.update(workspaceId, id, 0, { description: "Of 2026" });
  deleteFile(plane, wrong);
  const right = await attach("2");
  const retry = async ({ items: own, runtime }: typeof owner) => {
    // Whoever retries needs a runtime of their own, as the run is then theirs. For the owner, who
    // has one since setUp, the call is only a repetition.
    await runtime();
    const result = await own.retryExecution(workspaceId, id, attemptId, "Again", "INHERIT", true);
    return { result, task: taskOf(plane, runs(id)[0]?.id ?? "") };
  };
  const { task } = await retry(owner);
  expect(task).toMatchObject({
    inputFileIds: [right.id],
    prompt: expect.stringContaining("Of 2026") as string,
  });
  // The owner's own words from the comment are kept when the owner tries again.
  expect(task.userText).toContain("example.com");
  drive(id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  // A colleague who retries hasn't written those words, so nothing may count as said by the user
  // of the new run.
  expect((await retry(join("MEMBER"))).task.userText).toBe("");
});

// Takes one delegation through its whole life: refused while it runs, sent back four times,
// stopped in between and accepted at last. After a change the version is read again, because
// results and reworks raise it.
test("a child that goes to an agent is a delegation, which is sent back and then accepted", async () => {
  const { owner, items, workspaceId, agent, start, succeed, runs, drive, plane } = await setUp();
  const parent = owner.create("Launch").id;
  const child = owner.create("Draft the mail", { parentId: parent, assignees: [agent] });
  start(child);
  const current = async () => (await items.listDelegations(workspaceId, parent))[0] ?? expect.unreachable();
  const { id, version } = await current();
  // There is no result to accept as long as the run hasn't ended.
  await expect(items.acceptDelegation(workspaceId, id, version, "Early")).rejects.toThrow(
    "WORK_DELEGATION_STATE_CONFLICT",
  );
  succeed(child.id, "First");
  // This version was read before the result came in, so whoever sends it can't have seen the
  // result.
  await expect(items.reworkDelegation(workspaceId, id, version, "Stale")).rejects.toThrow(
    "WORK_DELEGATION_STATE_CONFLICT",
  );
  await items.reworkDelegation(workspaceId, id, (await current()).version, "Shorter");
  expect(taskOf(plane, runs(child.id)[0]?.id ?? "").prompt).toMatch(/\nShorter(?:\n|$)/);
  succeed(child.id, "Second");
  await items.reworkDelegation(workspaceId, id, (await current()).version, "Mail it to Miller");
  drive(child.id, (execution) => finish(plane, execution, "CANCELLED"));
  await items.reworkDelegation(workspaceId, id, (await current()).version, "Add the date");
  // Earlier instructions are quoted to the agent, and the one whose run was cancelled is marked as
  // stopped. Without the mark the agent would take the mail to Miller as still wanted.
  expect(taskOf(plane, runs(child.id)[0]?.id ?? "").prompt).toMatch(
    /"to":"Analyst","text":"Shorter"}\n.*"wasStopped":true,"text":"Mail it to Miller"}[^]*\nAdd the date(?:\n|$)/,
  );
  // Whoever stops that and tries it again wants it after all.
  drive(child.id, (execution) => finish(plane, execution, "CANCELLED"));
  await items.retryExecution(workspaceId, child.id, runs(child.id)[0]?.id ?? "", "Again", "INHERIT", true);
  // The retry lifts the mark from "Add the date", while "Mail it to Miller" keeps it.
  expect(taskOf(plane, runs(child.id)[0]?.id ?? "").prompt).toMatch(
    /"wasStopped":true,"text":"Mail it to Miller"}\n.*"to":"Analyst","text":"Add the date"}/,
  );
  drive(child.id, (execution) => finish(plane, execution, "CANCELLED"));
  await items.reworkDelegation(workspaceId, id, (await current()).version, "Sign it");
  expect(taskOf(plane, runs(child.id)[0]?.id ?? "").prompt).toContain(
    '"wasStopped":true,"text":"Add the date"}',
  );
  succeed(child.id, "Third");
  // The count is 4 for "Shorter", "Mail it to Miller", "Add the date" and "Sign it". The retry
  // isn't a rework and adds nothing. The reason is stored without its outer spaces.
  expect(await items.acceptDelegation(workspaceId, id, (await current()).version, " Good ")).toMatchObject({
    status: "ACCEPTED",
    reason: "Good",
    reworkCount: 4,
  });
  expect((await items.get(workspaceId, child.id)).status).toBe("DONE");
});

// Closing a task settles its delegations, so nobody has to accept them one by one, and reopening
// it brings them back. This is checked for subtasks and for the parts of a squad.
test("a part of the work ends with the task in which it was done, and is done again with that", async () => {
  const { owner, items, workspaceId, agent, start, succeed, runs, plane, createForSquad } = await setUp();
  const parent = owner.create("Launch").id;
  const fields = { parentId: parent, assignees: [agent] };
  const [sent, dropped] = [owner.create("Sent", fields), owner.create("Dropped", fields)];
  const squadWork = await createForSquad();
  for (const item of [sent, dropped, squadWork]) start(item);
  for (const { id } of [sent, dropped]) succeed(id, "Done");
  runs(squadWork.id).forEach(({ id }, index) =>
    plane.transaction(() => {
      const execution = requireExecution(plane, id);
      enterState(plane, execution, "RUNNING");
      // One of the two parts fails and the other succeeds, so that the squad's task holds both
      // kinds when it is closed.
      if (index === 0) fail(plane, execution, "EXECUTION_AGENT_FAILED");
      else finish(plane, execution, "SUCCEEDED");
    }),
  );
  const change = async (id: string, status: string) =>
    items.update(workspaceId, id, (await items.get(workspaceId, id)).version, { status });
  // Joins a status with the actions it still allows, as in "RUNNING CANCEL". An ended part yields
  // its status alone, which also shows that nothing more can be done to it.
  const parts = async (id: string) =>
    (await items.listDelegations(workspaceId, id))
      .map(({ status, allowedActions }) => [status, ...allowedActions].join(" "))
      .toSorted();
  await change(sent.id, "DONE");
  await change(dropped.id, "CANCELLED");
  await change(squadWork.id, "DONE");
  const ended = ["ACCEPTED", "CANCELLED"];
  // For the subtasks the outcome follows their own status. For the squad's finished task the part
  // that was done is accepted, and the failed one is cancelled.
  expect([await parts(parent), await parts(squadWork.id)]).toEqual([ended, ended]);
  const { id, version } = (await items.listDelegations(workspaceId, parent))[0] ?? expect.unreachable();
  await expect(items.acceptDelegation(workspaceId, id, version, "Good")).rejects.toThrow(
    "WORK_DELEGATION_STATE_CONFLICT",
  );

  await change(dropped.id, "TODO");
  // The earlier result counts again as submitted, with its full choice of actions. Once the task
  // is started, only cancelling is left.
  expect(await parts(parent)).toEqual(["ACCEPTED", "SUBMITTED ACCEPT REWORK CANCEL"]);
  start(dropped);
  expect(await parts(parent)).toEqual(["ACCEPTED", "RUNNING CANCEL"]);
});

// Later results are added to the delegation instead of replacing what it has. The second case lets
// the delivery come from a later run than the one the delegation began with.
test.each(["first", "after a failure"])(
  "what an agent says to a result that it brought %s stands below that where it is accepted",
  async (when) => {
    const { owner, items, workspaceId, agent, start, succeed, runs, plane, comment, remove, drive } =
      await setUp();
    const parent = owner.create("Launch").id;
    const child = owner.create("Draft the mail", { parentId: parent, assignees: [agent] });
    const deliver = async (text: string, ...names: string[]) => {
      // Files are stored under the latest run before it is finished, since they have to be there
      // when the result is submitted.
      const output = { type: OUTPUT_OWNER, id: runs(child.id)[0]?.id ?? "" };
      const content = Buffer.from(text);
      for (const fileName of names)
        await storeFile(plane, owner.caller(), output, { fileName, mediaType: "text/plain", content });
      succeed(child.id, text);
    };
    start(child);
    if (when !== "first") {
      drive(child.id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
      await comment(child.id, "Try again");
    }
    await deliver("For 12 March", "mail.txt", "guests.txt");
    const [before] = await items.listDelegations(workspaceId, parent);
    // Starts a run and withdraws it again. The delivery that was there before must outlast this.
    await comment(child.id, "Thanks");
    await remove(child.id, "Thanks");
    await comment(child.id, "It is on the 19th");
    await deliver("For 19 March", "mail.txt");
    const [after] = await items.listDelegations(workspaceId, parent);
    expect(after).toMatchObject({
      status: "SUBMITTED",
      resultSummary: expect.stringMatching(/^For 12 March[^]*For 19 March$/),
    });
    const filesOf = (each: typeof after) => parseDelegationArtifacts(each?.delivery ?? "");
    // The first delivery had both files and the second only a new mail.txt. The new one takes the
    // place of its namesake, and guests.txt is kept.
    expect(filesOf(after).map(({ fileName }) => fileName)).toEqual(["guests.txt", "mail.txt"]);
    // The name alone can't tell the two versions apart, so this makes sure that the entry for
    // mail.txt has really changed.
    expect(filesOf(before)).not.toContainEqual(filesOf(after)[1]);
  },
);

// A parent task must not give away a subtask that its reader can't open. The child is moved to
// another project only after its first result, when the parent already has something to show.
test("a task shows what agents have brought in its subtasks to whoever can open those", async () => {
  const { owner, join, items, workspaceId, agent, start, succeed, comment } = await setUp();
  const parent = owner.create("Launch").id;
  const child = owner.create("Draft the mail", { parentId: parent, assignees: [agent] });
  start(child);
  succeed(child.id, "Dear all");
  await items.update(workspaceId, child.id, 0, { projectId: (await owner.createProject("Secret")).id });
  await comment(child.id, "What does it cost?");
  succeed(child.id, "A million");
  const shown = { resultSummary: expect.stringMatching(/^Dear all[^]*A million$/) };
  expect(await items.listDelegations(workspaceId, parent)).toMatchObject([shown]);
  const bob = join("MEMBER");
  expect(await bob.items.listDelegations(workspaceId, parent)).toEqual([]);
  const childCount = async ({ client, accessToken }: typeof bob) =>
    (await client.listWorkItems("", "50", accessToken)).items.find(({ id }) => id === parent)?.childCount;
  // The number of subtasks follows the same rule, since a count of 1 would already tell Bob that
  // there is one.
  expect([await childCount(owner), await childCount(bob)]).toEqual([1, 0]);
});

// Titles are matched with the members' parts. "Translate" finds "Contract translation" although
// the word forms differ, the Chinese title shares the word for data with the analyst's part, and
// the third title fits neither, so it falls to the lead.
test.each([
  ["Translate the contracts", "Translator"],
  ["核对报表数据", "Analyst"],
  ["Plan the offsite", "Lead"],
])("a squad that matches capabilities gives %j to %s, with its rules each time", async (title, name) => {
  const { plane, owner, items, workspaceId, agent, start, comment, succeed, runs } = await setUp();
  const create = (each: string) => createWorkAgent(owner.client, owner, owner.accessToken, each);
  const settings = {
    name: "Crew",
    instructions: "Cite sources.",
    routingStrategy: "CAPABILITY_MATCH",
  } as const;
  const parts = { [agent.id]: "数据分析", [(await create("Translator")).id]: "Contract translation" };
  const { id } = await createTestSquad(
    owner.client,
    owner,
    { ...settings, leaderId: (await create("Lead")).id },
    parts,
  );
  expect((await items.loadMentionRoster(workspaceId)).squads).toEqual([{ id, name: "Crew" }]);
  const item = owner.create(title, { assignees: [{ type: "SQUAD", id }] });
  start(item);
  // Only the chosen member gets a run, not the whole squad.
  expect(runs(item.id).map(({ workerName }) => workerName)).toEqual([name]);
  const latestPrompt = (itemId: string) => fullPromptOf(taskOf(plane, runs(itemId)[0]?.id ?? ""));
  expect(latestPrompt(item.id)).toContain("Cite sources.");
  succeed(item.id, "Done");
  const [delegation = expect.unreachable()] = await items.listDelegations(workspaceId, item.id);
  await items.reworkDelegation(workspaceId, delegation.id, delegation.version, "Shorter");
  // The squad's instructions are added again when the work is sent back, after the new request.
  // Otherwise the second attempt wouldn't know the rules.
  expect(latestPrompt(item.id)).toMatch(/\nShorter\n\n.*\nCite sources\./);

  const other = owner.create("Monday");
  // Mentioning the squad chooses by the text of the comment, as the task's own title, "Monday",
  // says nothing about the work.
  await comment(other.id, `${mentionToken({ id, name: "Crew", type: "SQUAD" })} ${title}`);
  expect(runs(other.id).map(({ workerName }) => workerName)).toEqual([name]);
  expect(latestPrompt(other.id)).toContain("Cite sources.");
});

test("a squad gets a plan with one delegation for each member", async () => {
  const { items, workspaceId, start, runs, createForSquad } = await setUp();
  const item = await createForSquad();
  start(item);
  // A page with a single entry is enough to learn the plan's id, and the delegation on it is the
  // one that gets cancelled.
  const {
    id,
    version,
    planId = "",
  } = (await items.pageDelegations(workspaceId, item.id, 1, 1)).items[0] ?? expect.unreachable();
  await items.cancelDelegation(workspaceId, id, version, "Not needed");
  // "Figures" counts as RUNNING although its run is still queued, as the check below shows.
  // Cancelling the other part doesn't touch it.
  expect(
    (await items.loadDelegationPlan(workspaceId, planId)).delegations.map(({ task, status }) => [
      task,
      status,
    ]),
  ).toEqual([
    ["Figures", "RUNNING"],
    ["Text", "CANCELLED"],
  ]);
  expect(runs(item.id).map(({ state }) => state)).toEqual(["CANCELLED", "QUEUED"]);
});

// The part that fails ends first here, so the later success of the other one must not hide it.
test("a squad's work is done once each has done their part, whoever ends last", async () => {
  const { plane, owner, items, workspaceId, start, runs, createForSquad } = await setUp();
  const item = await createForSquad();
  const end = async (attemptId = "", step: (execution: Execution) => void) => {
    plane.transaction(() => {
      const execution = requireExecution(plane, attemptId);
      enterState(plane, execution, "RUNNING");
      step(execution);
    });
    return (await items.get(workspaceId, item.id)).status;
  };
  const succeed = (execution: Execution) => finish(plane, execution, "SUCCEEDED");
  start(item);
  // Newest first, so the writer's run precedes the analyst's.
  const [text, figures] = runs(item.id);
  await end(figures?.id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  expect(await end(text?.id, succeed)).toBe("BLOCKED");
  // A retry is a run with an id of its own, and it is this one that has to end for the part to
  // count as done.
  const again = plane.service(executionQueue).retry(owner.caller(), figures?.id ?? "");
  expect(await end(again.id, succeed)).toBe("IN_REVIEW");
});

test.each([
  ["PARALLEL", "tried again"],
  ["SEQUENTIAL", "tried again"],
  ["PARALLEL", "asked in a comment to go on"],
] as const)(
  "a squad's task (%s) whose two parts weren't done ends once both are %s",
  async (routingStrategy, how) => {
    const { plane, owner, items, workspaceId, start, runs, comment, wait, createForSquad } = await setUp();
    const item = await createForSquad(routingStrategy);
    const end = (attemptId: string, step: (execution: Execution) => void) =>
      plane.transaction(() => {
        const execution = requireExecution(plane, attemptId);
        // In a sequential squad the first failure also cancels the run that waits for it. That one
        // is no longer queued when the loop reaches it, and is left as it is.
        if (execution.record.state !== "QUEUED") return;
        enterState(plane, execution, "RUNNING");
        step(execution);
      });
    start(item);
    const begun = runs(item.id).toReversed();
    for (const { id } of begun) end(id, (execution) => fail(plane, execution, "EXECUTION_MODEL_UNAVAILABLE"));
    wait(60_000);
    const statuses: unknown[] = [];
    for (const { id, workerId, workerName } of begun) {
      if (how === "tried again") plane.service(executionQueue).retry(owner.caller(), id);
      else await comment(item.id, `${mentionToken({ id: workerId, name: workerName, type: "AGENT" })} go on`);
      // The run must still know its part in the squad, even if it was started by a comment that
      // says no more than "go on".
      expect(taskOf(plane, runs(item.id)[0]?.id ?? "").briefing).toMatch(/Your part in the squad Crew: \w+$/);
      end(runs(item.id)[0]?.id ?? "", (execution) => finish(plane, execution, "SUCCEEDED"));
      statuses.push((await items.get(workspaceId, item.id)).status);
    }
    // One part is still undone after the first success, so the task stays BLOCKED until the
    // second.
    expect(statuses).toEqual(["BLOCKED", "IN_REVIEW"]);
    expect((await items.listDelegations(workspaceId, item.id)).map(({ status }) => status)).toEqual([
      "SUBMITTED",
      "SUBMITTED",
    ]);
  },
);

// The leader takes part as soon as they have a part of their own. With an empty one they are left
// out, as the third row shows. In the last row "Lead" in the title is the leader's name but not
// their part, so the figures decide.
test.each([
  ["PARALLEL", "Annual report", "Letter", ["Analyst Figures", "Lead Letter"]],
  ["SEQUENTIAL", "Annual report", "Letter", ["Analyst Figures", "Lead Letter after Analyst"]],
  ["SEQUENTIAL", "Annual report", "", ["Analyst Figures"]],
  ["CAPABILITY_MATCH", "Write the letter", "Letter", ["Lead Letter"]],
  ["CAPABILITY_MATCH", "Lead us to the figures", "Letter", ["Analyst Figures"]],
] as const)(
  "a squad's leader does their own part (%s, %s, %j)",
  async (routingStrategy, title, part, expected) => {
    const { plane, owner, agent, start, runs } = await setUp();
    const { id: leaderId } = await createWorkAgent(owner.client, owner, owner.accessToken, "Lead");
    const settings = { name: "Crew", leaderId, routingStrategy };
    const { id, version } = await createTestSquad(owner.client, owner, settings, { [agent.id]: "Figures" });
    const membership = { role: "LEADER", status: "ACTIVE", responsibility: part } as const;
    const { client, tenantId, workspaceId, accessToken } = owner;
    // The leader's part is set after the squad is made, since the parts passed at its creation
    // name only the analyst. The quoted version says which state of the squad this changes.
    await client.setSquadMemberV1(
      tenantId,
      workspaceId,
      id,
      leaderId,
      `"${version}"`,
      membership,
      accessToken,
    );
    const item = owner.create(title, { assignees: [{ type: "SQUAD", id }] });
    start(item);
    const begun = runs(item.id).toReversed();
    const told = begun.map(({ id: attemptId, workerName }) => {
      // Reads the part from the briefing and the predecessor from the id in after, and writes both
      // as one line, such as "Lead Letter after Analyst".
      const { briefing = "", after } = taskOf(plane, attemptId);
      const before = begun.find((run) => run.id === after);
      const role = /Your part in the squad Crew: (\w+)/.exec(briefing)?.[1];
      return `${workerName} ${role}${before ? ` after ${before.workerName}` : ""}`;
    });
    expect(told).toEqual(expected);
  },
);

// A question to the agent and its answer come between the failure and the next attempt. The part
// must not get lost over that, or the task could never be completed.
test("whoever first asks what a squad's agent lacks, and then gives it, has the part done", async () => {
  const { plane, items, workspaceId, start, runs, comment, createForSquad, drive, succeed } = await setUp();
  const item = await createForSquad("SEQUENTIAL");
  start(item);
  // Newest first: the writer, who works second and will fail, and then the analyst's run.
  const [{ workerId, workerName }, first] = runs(item.id) as [ExecutionRecord, ExecutionRecord];
  plane.transaction(() => finish(plane, requireExecution(plane, first.id), "SUCCEEDED"));
  drive(item.id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  const say = (text: string) =>
    comment(item.id, `${mentionToken({ id: workerId, name: workerName, type: "AGENT" })} ${text}`);
  await say("What do you lack?");
  succeed(item.id, "The prices");
  await say("It costs 2, go on");
  // The run after the question carries the part again, so its outcome decides about the task: its
  // failure blocks it, and the next success completes it.
  expect(taskOf(plane, runs(item.id)[0]?.id ?? "").briefing).toMatch(/Your part in the squad Crew: \w+$/);
  drive(item.id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  expect((await items.get(workspaceId, item.id)).status).toBe("BLOCKED");
  await say("Now it should work");
  succeed(item.id, "The whole text");
  expect((await items.get(workspaceId, item.id)).status).toBe("IN_REVIEW");
  const parts = await items.listDelegations(workspaceId, item.id);
  // The delegation takes its result from the last run, which was started by a comment and not by
  // the squad's own plan.
  expect(parts.map(({ resultSummary }) => resultSummary)).toContain("The whole text");
});

test.each(["while it is worked on", "after it has failed"])(
  "a squad's work is done without a part that is given up %s",
  async (when) => {
    const { plane, items, workspaceId, start, runs, drive, createForSquad } = await setUp();
    const item = await createForSquad();
    start(item);
    // Index 1 is the older run, the analyst's. The writer's run is the latest and succeeds on the
    // next line, so only this part is open when it is given up.
    const first = runs(item.id)[1]?.id ?? "";
    drive(item.id, (execution) => finish(plane, execution, "SUCCEEDED"));
    if (when === "after it has failed")
      plane.transaction(() => {
        const execution = requireExecution(plane, first);
        enterState(plane, execution, "RUNNING");
        fail(plane, execution, "EXECUTION_AGENT_FAILED");
      });
    const delegations = await items.listDelegations(workspaceId, item.id);
    const { id, version } = delegations.find(({ attemptId }) => attemptId === first) ?? expect.unreachable();
    await items.cancelDelegation(workspaceId, id, version, "Not needed");
    expect((await items.get(workspaceId, item.id)).status).toBe("IN_REVIEW");
  },
);

// The squad has no members besides its leader, a private agent, who therefore gets the work.
// Whether a colleague may start that agent again follows from the squad's visibility.
test("a colleague tries the work of a squad's private agent again only with a right to the squad", async () => {
  const { plane, owner, join, start, drive, runs } = await setUp();
  const { tenantId, workspaceId, accessToken, client } = owner;
  const body = testAgent("Auditor", { visibility: "PRIVATE" });
  const { id: leaderId } = await client.createAgentV1(tenantId, workspaceId, body, accessToken);
  const settings = {
    name: "Crew",
    description: "",
    instructions: "",
    routingStrategy: "PARALLEL",
    leaderId,
  } as const;
  const squad = await createTestSquad(client, owner, { ...settings, visibility: "PRIVATE" });
  const item = owner.create("Check the books", { assignees: [{ type: "SQUAD", id: squad.id }] });
  start(item);
  const attemptId = runs(item.id)[0]?.id ?? "";
  drive(item.id, (execution) => fail(plane, execution, "EXECUTION_AGENT_FAILED"));
  const colleague = join("MEMBER");
  // Gives the colleague a runtime, so that the refusal below can only be about the agent.
  await colleague.runtime();
  const retry = ({ caller }: typeof owner) =>
    plane.service(executionQueue).retry(caller(), attemptId).workerName;
  expect(() => retry(colleague)).toThrow("WORKER_NOT_FOUND");
  // Only the squad is opened to the workspace. The agent itself stays private, and yet the retry
  // now finds it.
  const shared = { ...settings, visibility: "WORKSPACE" } as const;
  await client.updateSquadV1(tenantId, workspaceId, squad.id, `"${squad.version}"`, shared, accessToken);
  expect(retry(colleague)).toBe("Auditor");
});

test("members who take turns do so, too, while one of them is still busy, who comes last", async () => {
  const { plane, owner, agent, comment, runs } = await setUp();
  const create = (name: string) => createWorkAgent(owner.client, owner, owner.accessToken, name);
  const [writer, editor, lead] = [await create("Writer"), await create("Editor"), await create("Lead")];
  const settings = { name: "Crew", leaderId: lead.id, routingStrategy: "SEQUENTIAL" } as const;
  // Members take their turns even without a described part, unlike a leader, who is left out then.
  const parts = { [agent.id]: "", [writer.id]: "", [editor.id]: "" };
  const { id } = await createTestSquad(owner.client, owner, settings, parts);
  const item = owner.create("Report");
  await comment(item.id, `${mentionToken(writer)} Begin`);
  const busy = runs(item.id)[0]?.id ?? "";
  // The writer is still busy with the first comment. The other two are lined up at once, and the
  // writer's turn is put at the end instead of holding them up.
  await comment(item.id, `${mentionToken({ id, name: "Crew", type: "SQUAD" })} Write it`);
  const order = () =>
    runs(item.id).map(({ id: attemptId, workerName }) => {
      const { after = "" } = taskOf(plane, attemptId);
      return [workerName, plane.service(executionQueue).find(after)?.workerName];
    });
  // Only the two newest are compared, because the third is the writer's earlier run.
  expect(order().slice(0, 2)).toEqual([
    ["Editor", "Analyst"],
    ["Analyst", undefined],
  ]);
  plane.transaction(() => finish(plane, requireExecution(plane, busy), "SUCCEEDED"));
  // The writer's turn is created once the earlier run ends, and it waits for the editor.
  expect(order()[0]).toEqual(["Writer", "Editor"]);
});

// Plays the runtime that claims work. It can get only one member's run at a time, whether the
// squad was assigned to the task or mentioned in it.
test.each(["assigned", "mentioned"])(
  "the members of a sequential squad that is %s take turns",
  async (how) => {
    const { plane, owner, workspaceId, agent, start, comment, runs } = await setUp();
    const create = async (name: string) =>
      (await createWorkAgent(owner.client, owner, owner.accessToken, name)).id;
    const parts = {
      [agent.id]: "Figures",
      [await create("Writer")]: "Text",
      [await create("Editor")]: "Polish",
    };
    const settings = { name: "Crew", leaderId: await create("Lead"), routingStrategy: "SEQUENTIAL" } as const;
    const { id } = await createTestSquad(owner.client, owner, settings, parts);
    const item = owner.create("Report", how === "assigned" ? { assignees: [{ type: "SQUAD", id }] } : {});
    if (how === "assigned") start(item);
    else await comment(item.id, `${mentionToken({ id, name: "Crew", type: "SQUAD" })} Write it`);
    const runtime =
      plane.service(runtimeRegistry).defaultOf(workspaceId, owner.actorId) ?? expect.unreachable();
    const claim = () => plane.transaction(() => ({ claimed: claimNext(plane, runtime) })).claimed;
    const end = (attemptId = "", step: (execution: Execution) => void) =>
      plane.transaction(() => step(requireExecution(plane, attemptId)));

    const first = claim();
    // The first run has been claimed but hasn't ended, so the two others can't be handed out yet.
    expect(claim()).toBeUndefined();
    const { client, tenantId, accessToken } = owner;
    const waiting = await client.pageExecutionsV1(tenantId, workspaceId, { states: ["QUEUED"] }, accessToken);
    // Waiting for a predecessor has no time limit, as nobody can say how long the work before it
    // takes.
    expect(waiting.items.map(({ queueReason, queueExpiresAt }) => [queueReason, queueExpiresAt])).toEqual([
      ["WORK_ITEM_PREDECESSOR_ACTIVE", undefined],
      ["WORK_ITEM_PREDECESSOR_ACTIVE", undefined],
    ]);
    end(first?.attemptId, (execution) => {
      appendMessages(plane, execution, [{ kind: "FINAL_RESPONSE", content: "Sales grew." }]);
      finish(plane, execution, "SUCCEEDED");
    });
    const second = claim();
    expect(second?.prompt).toMatch(/Analyst, who worked before you\n.*Sales grew/);
    // The analyst's answer is passed on in the prompt, but not as words of the user, who didn't
    // write it.
    expect(second?.userText).not.toContain("Sales grew");
    expect(claim()).toBeUndefined();
    end(second?.attemptId, (execution) => fail(plane, execution, "EXECUTION_TIMEOUT"));
    // The editor would have built on the writer's text. As that failed, their run is cancelled
    // rather than left waiting.
    expect(runs(item.id).map(({ workerName, state }) => `${workerName} ${state}`)).toEqual([
      "Editor CANCELLED",
      "Writer FAILED",
      "Analyst SUCCEEDED",
    ]);
  },
);
