/** A message to an agent in a one-to-one chat, until its model is asked, in the real application. */
import type { Conversation } from "@corvane/client-sdk/conversations/records.ts";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { createAgent } from "../tests/support/agents.ts";
import { openExecutions } from "../tests/support/executions.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, until } from "../tests/support/workbench.ts";
import { median, report } from "./report.ts";

const ROUNDS = 12;
const MAX_WAIT_MS = 300;

/**
 * When the model was first asked in the current round; 0 means not yet. The provider sets it with
 * ||=, so a further request in the same round doesn't move it.
 */
let asked = 0;
using provider = await startScriptedProvider(() => {
  asked ||= performance.now();
  return "Done.";
});
await using app = await startSignedInApplication();
await connectProvider(app, provider);
await openExecutions(app);
const { id: workspaceId } = app.workspace;
const worker = await createAgent(app, "Writer");
const id = await app.invoke<string>("directChat.create", workspaceId, worker, "Plans");
const read = () =>
  app.invoke<{ messages: unknown[]; sessions: Conversation[] }>("directChat.load", workspaceId, id);

const waits: number[] = [];
const wholes: number[] = [];
// Runs 13 times, as the first round is only a warm-up that the median leaves out.
for (let round = 0; round <= ROUNDS; round += 1) {
  // Must be reset before sending, or the time of the round before would stay.
  asked = 0;
  const sent = performance.now();
  await app.invoke("directChat.send", workspaceId, id, { message: `Message ${round}` });
  // Each round adds a question and an answer, so after round 3 the chat must hold 8 messages. The
  // wait also keeps rounds from overlapping.
  await until("the agent has answered", async () => (await read()).messages.length === 2 * (round + 1));
  waits.push(asked - sent);
  wholes.push(performance.now() - sent);
}
// Prints the warm-up round as well, with the times until the model was asked before the bar and
// those until the answer after it.
console.log(waits.map(Math.round).join(" "), "|", wholes.map(Math.round).join(" "));
report("from a message to an agent until its model is asked", median(waits.slice(1)), "ms", MAX_WAIT_MS);
await app.quit();
