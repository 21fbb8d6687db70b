/*
 * Follows one published flow through the places that can start it: a work item's comment, its
 * assignment, a group chat, a desktop conversation and an employee. The flow echoes its input
 * after the word Heard, so an output shows which text reached it. Each test publishes a fresh copy
 * in setUp, starts a run, waits for it to settle and then reads the result where a user would see
 * it.
 */
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { expect, test } from "vitest";
import {
  createFlows,
  graphOf,
  nodeId,
  settled,
} from "../../../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { createWorkAgent } from "../../../platform/control-plane/workItems/testing/agents.ts";
import { createDesktopOrchestrationService } from "./service.ts";
import { startTeam } from "../workItems/testing/team.ts";

/**
 * The output node's template reads the ask node's out port by node id, so the input "the news"
 * gives "Heard the news". Input is optional.
 */
const echo = graphOf(
  {
    ask: ["user-input", { inputRequired: false }],
    say: ["output", { template: `Heard {{upstream.${nodeId("ask")}.outputs.out}}` }],
  },
  [["ask", "say"]],
);

/**
 * Builds the service from a member's own core and client, so two members of a team get separate
 * desktops with their own identity.
 */
function desktopOf({ core, client }: Awaited<ReturnType<typeof startTeam>>["owner"]) {
  const { identity, executionOrigin } = core;
  const files = { client, baseUrl: "", fetchImpl: fetch };
  return createDesktopOrchestrationService(client, identity, { files, executionOrigin });
}

async function setUp() {
  const team = await startTeam();
  const { owner } = team;
  await owner.runtime();
  const flows = createFlows(owner.client, owner);
  const id = await flows.draw(echo);
  // Drawing the graph leaves the definition at version 2, and publishing expects that version as a
  // quoted entity tag.
  await owner.client.publishOrchestrationV1(...flows.own, id, '"2"', owner.accessToken);
  // The literal type is kept by as const, since mention tokens and chat participants use it.
  return { ...team, flows, flow: { id, name: "Flow", type: "ORCHESTRATION" } as const };
}

test("a comment and an assignment start a flow, whose result the item shows", async () => {
  const { plane, owner, workspaceId, flow } = await setUp();
  const { items } = owner;
  expect((await items.loadMentionRoster(workspaceId)).orchestrations).toEqual([
    { id: flow.id, name: "Flow" },
  ]);
  const { id } = owner.create("Quarterly report", { assignees: [{ type: "MEMBER", id: owner.actorId }] });
  const blocks = [{ kind: "PARAGRAPH", text: `${mentionToken(flow)} look at this` }] as const;
  await items.collaborate(workspaceId, id, { command: "create", blocks: [...blocks] });
  // Loads the comments anew on each call, so the same function shows the run before and after it
  // settles.
  const asked = async () =>
    (await items.loadCollaboration(workspaceId, id)).comments.items[0]?.orchestrationRuns;
  const runId = (await asked())?.[0]?.runId ?? "";
  expect(await settled(plane, runId)).toBe("COMPLETED");
  // The pattern leaves the middle open, because text from the mention may stand between Heard and
  // the comment's own words.
  expect(await asked()).toMatchObject([
    { status: "COMPLETED", outputPayload: expect.stringMatching(/^Heard .*look at this$/) },
  ]);

  // Assigning the item to the flow starts a second run, listed on the item itself and not under
  // the comment.
  await items.update(workspaceId, id, 0, {
    assignee: { type: flow.type, id: flow.id } as never,
  });
  const [run] = (await items.loadCollaboration(workspaceId, id)).orchestrationRuns;
  await settled(plane, run?.runId ?? "");
  // Once that run has settled, the item has moved on to review.
  expect(await items.get(workspaceId, id)).toMatchObject({ status: "IN_REVIEW" });
});

test("a flow in a chat answers the message that mentions it", async () => {
  const { plane, owner, flows, flow } = await setUp();
  const { client, accessToken, actorId } = owner;
  // The flow takes part in the chat but is invoked by explicit mention, so the message below has
  // to carry its token.
  const room = await client.createGroupChatV1(
    ...flows.own,
    {
      title: "Ops",
      description: "",
      visibility: "PRIVATE",
      invocationPolicy: "EXPLICIT_MENTION",
      kind: "GROUP",
      participants: [{ id: flow.id, type: flow.type }],
    },
    accessToken,
  );
  const content = `${mentionToken(flow)} hello`;
  const body = { clientMessageId: "1", content, fileIds: [], orchestrationInputs: {} };
  const sent = await client.sendGroupChatMessageV1(...flows.own, room.id, body, accessToken);
  const [run] = sent.orchestrationRuns;
  expect(run).toMatchObject({ orchestrationId: flow.id });
  await settled(plane, run?.runId ?? "");
  const read = await client.getGroupChatV1(...flows.own, room.id, "", "", "", "", accessToken);
  expect(read.messages[0]?.progress?.state).toBe("COMPLETED");
  // The answer is a message of its own that replies to the asking one. Here the input is the text
  // without the mention: "hello" gives "Heard hello".
  expect(read.messages.at(-1)).toMatchObject({ content: "Heard hello", replyTo: sent.message.id });
  expect(read.messages[0]?.senderId).toBe(actorId);
});

test("a conversation starts flows once for each message, and only its member follows them", async () => {
  const { plane, owner, workspaceId, flows, flow, join } = await setUp();
  const desktop = desktopOf(owner);
  // The entry input names the published snapshot, which the launch target must carry along with
  // the flow's id.
  const { snapshotId } = await desktop.loadWorkbenchOrchestrationEntryInput(workspaceId, flow.id);
  const sessionId = crypto.randomUUID();
  const target = { id: flow.id, snapshotId, input: "the news", fields: {} };
  const message = {
    messageId: crypto.randomUUID(),
    prompt: "the news",
    origin: "DESKTOP",
    dedicated: false,
    attachmentIds: [],
    targets: [target],
  };
  const send = (change = {}) =>
    desktop.sendWorkbenchOrchestration(workspaceId, sessionId, { ...message, ...change });
  // Each change breaks one limit: no target, five targets, or a body file that is not among the
  // message's attachments, which are empty here.
  for (const change of [
    { targets: [] },
    { targets: Array.from({ length: 5 }, () => target) },
    { targets: [{ ...target, bodyFileReferences: [crypto.randomUUID()] }] },
  ])
    await expect(send(change)).rejects.toThrow("IPC_PAYLOAD_INVALID");
  const receipt = await send();
  // The message id stays the same, so a repeated send returns the first receipt and starts nothing
  // new; the total of 1 below confirms it.
  expect(await send()).toEqual(receipt);
  const runId = receipt.launches[0]?.runId ?? "";
  await settled(plane, runId);
  const { items, total } = await desktop.loadWorkbenchOrchestrations(workspaceId, sessionId, 1, 10);
  expect([total, items[0]]).toMatchObject([1, { runId, run: { outputPayload: "Heard the news" } }]);
  // Reading before the sole launch's own sequence leaves no items, while the navigation still
  // lists its prompt.
  const history = await desktop.loadWorkbenchOrchestrationHistory(workspaceId, sessionId, {
    beforeSequence: items[0]?.sequence,
    includeNavigation: true,
  });
  expect(history).toMatchObject({ items: [], navigation: [{ prompt: "the news" }] });
  expect(await desktop.loadWorkbenchOrchestrationSummaries(workspaceId, [sessionId])).toEqual({
    [sessionId]: { total: 1, running: 0, latestStatus: "COMPLETED" },
  });
  const colleague = desktopOf(join("MEMBER", "ben@example.com"));
  // A colleague in the same workspace gets an empty record for this session, not an error.
  expect(await colleague.loadWorkbenchOrchestrationSummaries(workspaceId, [sessionId])).toEqual({});

  const { id: employeeId } = await createWorkAgent(owner.client, owner, owner.accessToken, "Ada");
  const { accessToken } = owner;
  const seen = await owner.client.describeOrchestrationStepsV1(...flows.own, flow.id, accessToken);
  // The described steps belong to the same snapshot the desktop was given, so its id can be used
  // for the employee's start.
  expect(seen).toMatchObject({ snapshotId, steps: expect.arrayContaining([expect.anything()]) });
  const anchor = { orchestrationId: flow.id, snapshotId, sessionId, messageId: "1" };
  const start = (input = "a task") =>
    owner.client.startEmployeeOrchestrationV1(...flows.own, employeeId, { ...anchor, input }, accessToken);
  // Session, message and input are the same, so the second start returns the first result. With
  // another input under the same anchor the result differs.
  expect(await start()).toEqual(await start());
  expect(await start("another task")).not.toEqual(await start());
});
