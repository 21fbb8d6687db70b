import { conversationMessageIntent } from "@corvane/client-sdk/conversations/intents.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { tokenUsageOf } from "../agents/runs/history.ts";
import { agentDirectory } from "../agents/services.ts";
import { findWorker, type Worker } from "../agents/store.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { storeFile } from "../files/fileStore.ts";
import { requestIntentDigest } from "../runtimeIdentity/digests.ts";
import { beginModelCall } from "../usage/services.ts";
import { forgetNoted } from "./forgetting.ts";
import { actAs } from "./queue.ts";
import { OUTPUT_OWNER } from "./services.ts";
import { startTestRunner } from "./testing/runner.ts";

const SECRET = "divorce";

/** Asks an agent in its own chat and by a run of the conversation "talk", which has told of itself in the bell. */
async function startTalks() {
  const started = await startTestRunner();
  const { plane, client, scope, identity, queue, run, report } = started;
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const { id: workerId } = await api.createAgentV1(testAgent("Scout"));
  const chat = await api.createConversationV1({ workerId, title: `My ${SECRET}` });
  const send = (text: string) => {
    const body = { clientMessageId: crypto.randomUUID(), text, context: [], fileIds: [] };
    const intent = conversationMessageIntent(requestIntentDigest, scope.workspaceId, chat.id, body);
    return identity.withOriginAssertion(scope.workspaceId, intent, (originAssertion) =>
      api.sendConversationMessageV1(chat.id, { ...body, ...(originAssertion && { originAssertion }) }),
    );
  };
  const work = async () => {
    const lease = await run();
    const caller = { ...actAs(plane, { ...scope, locale: "en-US" }), sessionId: lease.attemptId };
    const call = { provider: "CUSTOM", model: "test", pricing: undefined, source: "RUN" } as const;
    const tokens = { inputTokens: 100, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };
    plane.service(beginModelCall)(caller, call)(tokens);
    return lease;
  };
  const finish = async () => {
    const lease = await work();
    const names = { fileName: `${SECRET}.txt`, mediaType: "text/plain" };
    const owner = { type: OUTPUT_OWNER, id: lease.attemptId };
    await storeFile(plane, scope, owner, { ...names, content: Buffer.from(SECRET) });
    const step = { kind: "TEXT", content: `About the ${SECRET}` } as const;
    await report(lease, 1, { messages: [step] });
    await report(lease, 2, { outcome: { type: "SUCCEEDED", response: `The ${SECRET} takes a year` } });
    return lease.attemptId;
  };
  await send(`What does a ${SECRET} cost?`);
  const answered = await finish();
  const talk = crypto.randomUUID();
  const inTalk = (prompt: string) => {
    const caller = actAs(plane, { ...scope, locale: "en-US" });
    const worker = plane.service(agentDirectory).profile(caller, workerId);
    queue.enqueue(caller, { worker, prompt, userText: prompt, source: { type: "DIRECT", id: talk } });
  };
  inTalk(`Explain the ${SECRET}`);
  await finish();
  // One still waits for an answer.
  inTalk(`Plan the ${SECRET}`);
  const asking = await work();
  const question = { kind: "CLARIFICATION", prompt: `Whose ${SECRET}?` } as const;
  await report(asking, 1, { outcome: { type: "ASKED", sessionId: "s", ...question, questions: [] } });
  await api.recordWorkbenchNotificationV1({
    sessionId: talk,
    sessionTitle: `The ${SECRET}`,
    kind: "COMPLETION",
    eventKey: "1",
    state: "COMPLETED",
  });
  const day = { from: "2026-05-04T00:00:00Z", to: "2026-05-05T00:00:00Z" };
  const usage = () => tokenUsageOf(plane, findWorker(plane, scope, workerId) as Worker, day);
  /** The tables in which the word still stands. Responses are kept a week for retries, which no page reads. */
  const leaks = () =>
    plane.database
      .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name <> 'idempotency_keys'")
      .all()
      .flatMap(({ name }) => {
        const rows = plane.database.prepare(`SELECT * FROM "${String(name)}"`).all();
        return JSON.stringify(rows).includes(SECRET) ? [name] : [];
      });
  return { ...started, api, queue, chat, talk, answered, asking, usage, leaks };
}

test("nothing is left of what agents were asked in deleted conversations, except what it has cost", async () => {
  const { plane, api, client, scope, addMember, chat, talk, leaks, usage, asking, report } =
    await startTalks();
  const stranger = addMember("MEMBER");
  await client.forgetWorkbenchSessionV1(scope.workspaceId, talk, stranger.accessToken);
  expect(leaks()).toEqual(expect.arrayContaining(["events", "executions", "notifications"]));
  const used = usage();
  expect(used).toMatchObject({ runs: 3, inputTokens: 300 });

  await api.deleteConversationV1(chat.id, '"1"');
  await api.forgetWorkbenchSessionV1(talk);
  expect(leaks()).toEqual([]);
  expect(usage()).toEqual(used);
  await expect(report(asking, 2)).rejects.toThrow("LEASE_LOST");
  expect(plane.sql.all`SELECT id FROM files`).toEqual([]);
});

test("whoever leaves takes their chats with agents along, and all else that was theirs alone with the account", async () => {
  const { plane, client, scope, addMember, queue, answered, asking, leaks } = await startTalks();
  const { workspaceId, actorId, accessToken } = scope;
  addMember("OWNER");
  const isKept = () => {
    forgetNoted(plane);
    return [answered, asking.attemptId].map((id) => queue.find(id) !== undefined);
  };
  await client.leaveWorkspaceV1(workspaceId, '"1"', accessToken);
  // The conversation on their computer is theirs again if they come back.
  expect(isKept()).toEqual([false, true]);
  await client.deleteAccountV1('"1"', actorId, accessToken);
  expect(isKept()).toEqual([false, false]);
  expect(leaks()).toEqual([]);
});
