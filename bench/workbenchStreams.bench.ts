/** The host's event loop while conversations stream through gateway, agent runtime, engine, store and bridge. */
import { setTimeout as delay } from "node:timers/promises";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "../tests/support/workbench.ts";
import { report } from "./report.ts";
import { hostDelays } from "./support/hostDelays.ts";

const CONVERSATIONS = 8;
const CHUNKS = 800;
const CHUNK_INTERVAL_MS = 5;
const MAX_BLOCK_MS = 50;

const delays = hostDelays();
/**
 * Holds back every answer until all requests have arrived, so that the conversations stream at the
 * same time rather than one after another.
 */
const allOpen = Promise.withResolvers<void>();
using provider = await startScriptedProvider(() => async (response) => {
  await allOpen.promise;
  response.writeHead(200, streamHeaders);
  // With 800 pauses of 5 ms, an answer takes at least 4 seconds.
  for (let count = 0; count < CHUNKS; count += 1) {
    response.write(words(`Sentence number ${count} of a long answer. `));
    await delay(CHUNK_INTERVAL_MS);
  }
  response.end(END_OF_ANSWER);
});
await using app = await startSignedInApplication({ environment: delays.environment });
await connectProvider(app, provider);
const { run, untilState } = await openWorkbenchFolder(app);
// Gives the deltas a listener in the page. The comma expression returns 0 in place of whatever
// subscribing returns.
await app.page.evaluate("corvaneDesktop.workbench.onHistoryDelta(() => undefined), 0");
const sessions = await Promise.all(Array.from({ length: CONVERSATIONS }, (_, index) => run(`Task ${index}`)));
await until("all conversations are open", () => provider.requests.length === CONVERSATIONS);

/**
 * Measuring begins once all requests are waiting and before the answers are let go, so starting
 * the conversations isn't counted.
 */
const longestBlock = delays.start();
allOpen.resolve();
// Waiting in turn takes no longer than the slowest conversation, as all of them are already
// running.
for (const { id } of sessions) await untilState(id, "completed");
report(
  `longest block of the host with ${CONVERSATIONS} conversations streaming`,
  longestBlock(),
  "ms",
  MAX_BLOCK_MS,
);
