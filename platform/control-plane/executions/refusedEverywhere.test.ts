import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { conversationMessageIntent } from "@corvane/client-sdk/conversations/intents.ts";
import { groupChatCollaborationIntent } from "@corvane/client-sdk/groupChats/intents.ts";
import { englishOmissions } from "@corvane/client-sdk/results/omissions.ts";
import type { WorkComment } from "@corvane/client-sdk/workItems/collaboration.ts";
import { commentPlainText } from "@corvane/client-sdk/workItems/comments.ts";
import { expect, test, vi } from "vitest";
import { testAgent } from "../agents/testing/workers.ts";
import { assistantChannelHosting } from "../assistantChannels/assistantChannels.ts";
import { createFlows, graphOf, reached, settled } from "../orchestrations/runs/testing/flows.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { workItemRecords } from "../workItems/services.ts";
import { appendMessages } from "./messages.ts";
import { actAs } from "./queue.ts";
import { requireExecution } from "./store.ts";
import { startTestRunner } from "./testing/runner.ts";
import { finish } from "./transitions.ts";

async function setUp() {
  const started = await startTestRunner();
  const { client, scope, plane, queue } = started;
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const agent = await api.createAgentV1(testAgent("Ada"));
  return {
    ...started,
    api,
    agent,
    /** Whoever works on the order may not delete anything, and claims that all is done. */
    refuse: async () => {
      const [execution] = await vi.waitUntil(() => {
        const open = queue.list({ workspaceId: scope.workspaceId, unfinished: true });
        return open.length > 0 && open;
      });
      plane.transaction(() => {
        const open = requireExecution(plane, execution?.id ?? "");
        const output = { status: "failed", text: "", errorCode: "TOOL_PERMISSION_DENIED" };
        appendMessages(plane, open, [
          { kind: "TOOL_RESULT", tool: "delete_file", content: JSON.stringify(output) },
          { kind: "FINAL_RESPONSE", content: "The old list is gone" },
        ]);
        finish(plane, open, "SUCCEEDED");
      });
    },
  };
}

type Place = (started: Awaited<ReturnType<typeof setUp>>) => Promise<readonly (string | undefined)[]>;

const ORDER = "Delete the old list";

/** Each gives the order there, and returns what people read at the end. */
const PLACES: Readonly<Record<string, Place>> = {
  async conversation({ api, agent, identity, scope, refuse }) {
    const { id } = await api.createConversationV1({ workerId: agent.id, title: "Lists" });
    const body = { clientMessageId: "1", text: ORDER, context: [], fileIds: [] };
    const intent = conversationMessageIntent(requestIntentDigest, scope.workspaceId, id, body);
    await identity.withOriginAssertion(scope.workspaceId, intent, (originAssertion) =>
      api.sendConversationMessageV1(id, { ...body, ...(originAssertion && { originAssertion }) }),
    );
    await refuse();
    const { messages } = await api.getConversationV1(id, undefined, undefined, undefined, undefined);
    return [messages.at(-1)?.text];
  },
  async room({ api, agent, identity, scope, refuse }) {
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
    await refuse();
    const { messages } = await api.getGroupChatV1(id, "", "", "", "");
    return [messages.at(-1)?.content];
  },
  async "phone, while the desktop is off"({ plane, scope, refuse }) {
    const said: string[] = [];
    const channel = plane.service(assistantChannelHosting).cloud.workbench.channel(scope, "WEIXIN");
    channel.connect({
      download: () => Promise.reject(new Error("none")),
      upload: () => Promise.reject(new Error("none")),
      update: async (_owner, _target, replies) => void said.push(...replies.map(({ content }) => content)),
    });
    await channel.start(scope, {
      sourceMessageId: "1",
      roomId: "r",
      text: ORDER,
      files: [],
      replyContext: "",
    });
    await refuse();
    return vi.waitUntil(() => said.length > 0 && said);
  },
  async task({ agent, plane, scope, refuse }) {
    const caller = actAs(plane, { ...scope, locale: "en-US" });
    const records = plane.service(workItemRecords);
    const assignees = [{ type: "AGENT", id: agent.id }] as const;
    const item = records.create(caller, { title: ORDER, description: "", assignees });
    records.start(caller, item, {});
    await refuse();
    return plane.sql.all`SELECT record FROM work_comments WHERE work_item_id = ${item.id}`.map((row) =>
      commentPlainText((JSON.parse(String(row["record"])) as Pick<WorkComment, "blocks">).blocks),
    );
  },
  async flow({ client, scope, agent, plane, refuse }) {
    const { draw, start, view } = createFlows(client, scope);
    const work = ["ai-worker", { agent_id: agent.id, task_template: ORDER }] as const;
    const { id } = await start(await draw(graphOf({ begin: ["start"], work }, [["begin", "work"]])));
    await reached(plane, id, "work", "WAITING");
    await refuse();
    await settled(plane, id);
    return englishOmissions((await view(id)).run.omissions);
  },
  async automation({ api, agent, refuse }) {
    const { id } = await api.createAutomationV1({
      title: "Nightly",
      description: ORDER,
      mode: "CREATE_WORK_ITEM",
      concurrencyPolicy: "SKIP",
      executorKind: "AGENT",
      executorId: agent.id,
      subscriberIds: [],
      triggers: [{ kind: "API", enabled: true }],
    });
    await api.authorizeAutomationRunsV1(id);
    await api.triggerAutomationV1(id, { input: { kind: "MANUAL", payload: "" }, idempotencyKey: "1" });
    await refuse();
    const [run] = await api.listAutomationRunsV1(id, undefined);
    return [englishOmissions(run?.omissions).join()];
  },
};

test.each(Object.entries(PLACES))("what was refused is named at the end: %s", async (_name, give) => {
  const read = await give(await setUp());
  expect(read).not.toEqual([]);
  for (const text of read) expect(text).toMatch(/Delete a file|删除文件/);
});
