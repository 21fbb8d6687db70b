/*
 * Gives the same order in a conversation, a group chat, a cloud phone and a task, so that a test
 * can compare what people read in each. startAnswering sets up the workspace and an agent, and its
 * `answer` plays the worker: it writes fixed messages into the open execution and finishes it,
 * without claiming a lease. Each place sends the order through its own entrance, calls `answer`,
 * and reads the result back from where people would see it. The order has to come first, because
 * `answer` waits for an unfinished execution.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { conversationMessageIntent } from "@corvane/client-sdk/conversations/intents.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { groupChatCollaborationIntent } from "@corvane/client-sdk/groupChats/intents.ts";
import type { WorkComment } from "@corvane/client-sdk/workItems/collaboration.ts";
import { commentPlainText } from "@corvane/client-sdk/workItems/comments.ts";
import { vi } from "vitest";
import { testAgent } from "../../agents/testing/workers.ts";
import { openCloudPhone } from "../../assistantChannels/testing/phone.ts";
import { requestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { appendMessages } from "../messages.ts";
import { actAs } from "../queue.ts";
import { requireExecution } from "../store.ts";
import { finish } from "../transitions.ts";
import { startTestRunner } from "./runner.ts";

/** A workspace with an agent that answers every order with these messages. */
export async function startAnswering(messages: readonly Omit<ExecutionMessage, "seq" | "occurredAt">[]) {
  const started = await startTestRunner();
  const { client, scope, plane, queue } = started;
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const agent = await api.createAgentV1(testAgent("Ada"));
  return {
    ...started,
    api,
    agent,
    // Expects one order at a time: it takes the first unfinished execution in the workspace and
    // ignores others.
    answer: async () => {
      // The execution may be queued only after the order's call has returned, so this looks again
      // until the list has an entry. An empty list gives false, which keeps the wait going.
      const [execution] = await vi.waitUntil(() => {
        const open = queue.list({ workspaceId: scope.workspaceId, unfinished: true });
        return open.length > 0 && open;
      });
      plane.transaction(() => {
        // Loaded anew inside the transaction, as the copy from the list may be out of date and
        // saving writes the whole record.
        const open = requireExecution(plane, execution?.id ?? "");
        appendMessages(plane, open, messages);
        finish(plane, open, "SUCCEEDED");
      });
    },
  };
}

export type Place = (
  started: Awaited<ReturnType<typeof startAnswering>>,
) => Promise<readonly (string | undefined)[]>;

export const ORDER = "Delete the old list";

/** Each gives the order there, and returns what people read at the end. */
export const PLACES: Readonly<Record<string, Place>> = {
  async conversation({ api, agent, identity, scope, answer }) {
    const { id } = await api.createConversationV1({ workerId: agent.id, title: "Lists" });
    const body = { clientMessageId: "1", text: ORDER, context: [], fileIds: [] };
    // The intent is made from the body as it stands here; the assertion is added only when
    // sending, so it isn't part of what was digested.
    const intent = conversationMessageIntent(requestIntentDigest, scope.workspaceId, id, body);
    await identity.withOriginAssertion(scope.workspaceId, intent, (originAssertion) =>
      api.sendConversationMessageV1(id, { ...body, ...(originAssertion && { originAssertion }) }),
    );
    await answer();
    const { messages } = await api.getConversationV1(id, undefined, undefined, undefined, undefined);
    return [messages.at(-1)?.text];
  },
  async room({ api, agent, identity, scope, answer }) {
    const { id } = await api.createGroupChatV1({
      title: "Lists",
      description: "",
      visibility: "PRIVATE",
      invocationPolicy: "EXPLICIT_MENTION",
      kind: "GROUP",
      participants: [{ id: agent.id, type: "AGENT" }],
    });
    const goal = {
      clientMessageId: "1",
      prompt: ORDER,
      userText: ORDER,
      coordinatorId: agent.id,
      coordinatorType: "AGENT",
    } as const;
    const limits = {
      maxTurns: 3,
      timeoutSeconds: 600,
      tokenBudget: 10_000,
      allowWriteTools: true,
      allowedSkillIds: [],
    };
    const body = { ...goal, ...limits };
    const intent = groupChatCollaborationIntent(requestIntentDigest, scope.workspaceId, id, body);
    await identity.withOriginAssertion(scope.workspaceId, intent, (originAssertion) =>
      api.startGroupChatCollaborationV1(id, { ...body, ...(originAssertion && { originAssertion }) }),
    );
    await answer();
    const { messages } = await api.getGroupChatV1(id, "", "", "", "");
    return [messages.at(-1)?.content];
  },
  async "phone, while the desktop is off"(started) {
    // Opened before the order is written, so that `said` can collect the reply.
    const { said, write } = openCloudPhone(started, started.scope);
    await write(ORDER);
    await started.answer();
    // The reply may get to the phone some time after the execution has ended, so this waits for
    // the first words.
    return vi.waitUntil(() => said.length > 0 && said);
  },
  async task({ agent, plane, scope, answer }) {
    const caller = actAs(plane, { ...scope, locale: "en-US" });
    const records = plane.service(workItemRecords);
    const assignees = [{ type: "AGENT", id: agent.id }] as const;
    const item = records.create(caller, { title: ORDER, description: "", assignees });
    records.start(caller, item, {});
    await answer();
    // Returns all comments on the task, not just the last, so anything else that was posted there
    // shows up too.
    return plane.sql.all`SELECT record FROM work_comments WHERE work_item_id = ${item.id}`.map((row) =>
      commentPlainText((JSON.parse(String(row["record"])) as Pick<WorkComment, "blocks">).blocks),
    );
  },
};
