/** An agent at work in a room where 500 runs have finished before: neither host nor page may be blocked. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import { runWithWorkbenchAccess } from "../src/main/identity/ownerAccess.ts";
import { OwnerPartitionedWorkbenchSessionStore } from "../src/main/workbench/access/ownerPartitionedStore.ts";
import type { MessageExecutionView } from "../src/shared/groupChats/executions.ts";
import { createAgent } from "../tests/support/agents.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, until } from "../tests/support/workbench.ts";
import { report } from "./report.ts";
import { hostDelays } from "./support/hostDelays.ts";

const FINISHED = 500;
const ENTRIES_PER_RUN = 20;
/**
 * At 5 ms or more per chunk the answer takes at least 7.5 s. That must stay longer than the 1 s of
 * settling and the 4 s of measuring below, or the run ends too early.
 */
const CHUNKS = 1500;
const CHUNK_INTERVAL_MS = 5;
const MAX_BLOCK_MS = 50;

/**
 * Made before the application, which has to be started with the environment that it supplies.
 */
const delays = hostDelays();
/**
 * Read anew at each request to the provider: the first run gets a short answer, and the run to be
 * measured gets the stream once this is set.
 */
let isLong = false;
using provider = await startScriptedProvider(() => {
  if (!isLong) return "Done.";
  return async (response) => {
    response.writeHead(200, streamHeaders);
    for (let count = 0; count < CHUNKS; count += 1) {
      response.write(words(`Sentence number ${count} of a long answer. `));
      await delay(CHUNK_INTERVAL_MS);
    }
    response.end(END_OF_ANSWER);
  };
});
await using app = await startSignedInApplication({ environment: delays.environment });
await connectProvider(app, provider);
const { plane, actorId } = app;
const { id: workspaceId, tenantId } = app.workspace;
const agent = { id: await createAgent(app, "Writer"), name: "Writer", type: "AGENT" } as const;
const { id: roomId } = await app.invoke<ListedRoom>("groupChats.createRoom", workspaceId, {
  title: "Release",
  description: "",
  visibility: "PRIVATE",
  participants: [{ id: agent.id, type: "AGENT" }],
});
const say = (text: string) =>
  app.invoke("groupChats.sendMessage", workspaceId, roomId, `${mentionToken(agent)} ${text}`);
const list = async () =>
  (
    await app.invoke<{ executions: MessageExecutionView[] }>("groupChats.execution", workspaceId, roomId, {
      action: "list",
    })
  ).executions;
// A real run comes first because it creates the conversation that is loaded and filled up below.
// It must be completed before the application quits.
await say("Begin");
await until("the first run has finished", async () => (await list())[0]?.state === "completed");

// The room's conversation and records, as 500 runs would have left them.
await app.quit();
/**
 * Opens the application's own session folder from this process, which is why the application has
 * been shut down first.
 */
const sessions = new OwnerPartitionedWorkbenchSessionStore(
  path.join(app.instance.userData, "work-messages", "sessions"),
  (directory) => new SqliteJsonlWorkbenchSessionStore(directory, process.platform),
);
const owner = { tenantId, workspaceId, actorId };
// `list`, `load` and `save` are not told whose sessions they handle. The owner comes from this
// surrounding access, so all three calls have to stay inside it.
await runWithWorkbenchAccess({ owner, loginSessionId: "bench" }, async () => {
  const [summary] = await sessions.list(workspaceId);
  const session = summary && (await sessions.load(summary.id));
  if (!session) throw new Error("The room has no conversation.");
  const history: StructuredHistoryEntry[] = [...session.history];
  // Entries of the first run count towards the 10,000, so the loop adds only what is still
  // lacking.
  while (history.length < FINISHED * ENTRIES_PER_RUN) {
    // Continues from the last entry, so the sequence keeps rising without a repeat; an empty
    // history would start at 1.
    const sequence = (history.at(-1)?.sequence ?? 0) + 1;
    const text = `Message ${sequence} says what there is to say. `.repeat(10);
    // One entry in 20 is from the user: 40 is a user message, 41 to 59 are the agent's, and 60 is
    // the user's again.
    const kind = sequence % ENTRIES_PER_RUN === 0 ? "user-message" : "agent-message";
    history.push({ kind, sequence, at: session.updatedAt, messageId: `m${sequence}`, text });
  }
  await sessions.save({ ...session, history });
});
/**
 * Each of the 500 finished runs gets this snapshot of a little over 50,000 characters, about 25 MB
 * in all. Reading them all whenever runs are listed would show up in the measurement.
 */
const snapshot = JSON.stringify({ session: { history: [] }, text: "x".repeat(50_000) });
// Places 2 to 501 make 500 rows with the sequences 12 to 511, which leaves the low numbers to the
// messages of the real run. The place also forms the id: 2 becomes
// 00000002-0000-7000-8000-000000000000.
plane.sql
  .run`WITH RECURSIVE places (place) AS (SELECT 2 UNION ALL SELECT place + 1 FROM places WHERE place < ${FINISHED + 1})
  INSERT INTO chat_messages (room_id, sequence, id, sender_type, sender_id, sender_name, content, details, created_at)
  SELECT ${roomId}, place + 10, printf('%08x-0000-7000-8000-000000000000', place), 'MEMBER', ${actorId}, 'Ann', 'Do this', '{}', ${plane.now()}
  FROM places`;
// Picks the inserted messages by their text, so that text must differ from what `say` sends. The
// message id is selected twice, and the next statement relies on that when it compares the
// execution key with the source message.
plane.sql
  .run`INSERT INTO chat_executions SELECT room_id, sequence, id, sender_id, id, '[]', 0, 3, 'completed', ${plane.now()}
  FROM chat_messages WHERE room_id = ${roomId} AND content = 'Do this'`;
plane.sql.run`INSERT INTO chat_execution_snapshots SELECT source_message_id, ${snapshot} FROM chat_executions
  WHERE room_id = ${roomId} AND execution_key = source_message_id`;
// The highest inserted sequence is 511, so 520 lies above all of them and the next message cannot
// take a number that is in use.
plane.sql.run`UPDATE chat_rooms SET latest_sequence = ${FINISHED + 20} WHERE id = ${roomId}`;
await app.restart();

await app.open(`/group-chat?room=${roomId}`);
// The room has to be on the page before the measurement, or its first rendering would count as a
// long task.
await app.page.getByRole("log").getByRole("article").last().waitFor();
// Must precede the message, since the provider chooses its answer when the request arrives.
isLong = true;
await say("Write a long answer");
// More than one entry in a run's history shows that the agent has begun to add to it. The second
// of delay that follows keeps the work of starting out of the figures.
await until("the run has begun", async () => (await list()).some(({ history = [] }) => history.length > 1));
await delay(1000);
// Only tasks of more than 50 ms are reported.
await app.page.evaluate(
  `globalThis.longTasks = [], new PerformanceObserver((entries) => longTasks.push(...entries.getEntries().map((task) => task.duration))).observe({ type: "longtask" })`,
);
const longestBlock = delays.start();
await delay(4000);
/**
 * Listing the runs is part of what is measured: `longestBlock` is read only after this request has
 * been answered.
 */
const runs = await list();
if (runs.length <= FINISHED) throw new Error("The finished runs are missing.");
// A run that had already finished would leave part of the 4 s idle and make the figure look better
// than it is.
if (!runs.some(({ state }) => state === "running"))
  throw new Error("The run ended before the measurement did.");
report(
  `longest block of the host while an agent works beside ${FINISHED} finished runs`,
  longestBlock(),
  "ms",
  MAX_BLOCK_MS,
);
// The leading 0 matters when the observer has reported nothing, as `Math.max` of no values is
// -Infinity.
report(
  "longest task of the page meanwhile (0 = none above 50 ms)",
  Math.max(0, ...(await app.page.evaluate<number[]>("longTasks"))),
  "ms",
  MAX_BLOCK_MS,
);
