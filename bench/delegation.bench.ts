/** From a delegated run's message in the control plane to its entry in the page, against the polling pause. */
import { setTimeout as delay } from "node:timers/promises";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { subscribeToEvents } from "../platform/control-plane/events/eventLog.ts";
import { DELEGATION_POLL_PAUSE_MS } from "../src/main/agents/delegation/mentionRuns.ts";
import { createAgent } from "../tests/support/agents.ts";
import { openExecutions } from "../tests/support/executions.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder } from "../tests/support/workbench.ts";
import { report } from "./report.ts";

const MESSAGES = 40;
/** No divisor of the pause, so that messages fall on every phase of the polling. */
const INTERVAL_MS = 230;
const MAX_OVERHEAD_MS = 100;
/**
 * With the global flag, match() returns every mark in a text as a plain list, and null if there is
 * none.
 */
const MARK = /<\d+>/g;

// Answers with <0> to <39>, one every 230 ms, so a run takes a little over nine seconds. The
// numbers identify each message on both sides.
using provider = await startScriptedProvider(() => async (response) => {
  response.writeHead(200, streamHeaders);
  for (let index = 0; index < MESSAGES; index += 1) {
    response.write(words(`<${index}> `));
    await delay(INTERVAL_MS);
  }
  response.end(END_OF_ANSWER);
});
// Declared after the provider and so disposed before it, which leaves the provider running for as
// long as the application may call it.
await using app = await startSignedInApplication();
await connectProvider(app, provider);
await openExecutions(app);
const mention = mentionToken({ id: await createAgent(app, "Writer"), name: "Writer", type: "AGENT" });

const committed = new Map<string, number>();
// Subscribed before the run starts, so that its first message isn't missed.
subscribeToEvents(app.plane, ({ envelope }) => {
  if (!envelope.eventType.endsWith("_MESSAGES_APPENDED")) return;
  // Searches the whole payload as text, whatever its shape. A mark can turn up in more than one
  // event, and the first time is the one that counts.
  for (const mark of JSON.stringify(envelope.payload).match(MARK) ?? [])
    if (!committed.has(mark)) committed.set(mark, Date.now());
});
// The pattern is written into the script as a literal, /<\d+>/g, because the page can't see this
// module's variables. Again the first arrival of a mark is kept. Page and control plane run on one
// machine, so their clocks can be compared.
await app.page.evaluate(`window.arrivals = {};
  void corvaneDesktop.workbench.onHistoryDelta(({ entry }) => {
    for (const mark of entry.text?.match(${MARK}) ?? []) arrivals[mark] ??= Date.now();
  })`);

const { run, untilState } = await openWorkbenchFolder(app);
// Waits for the whole run, so the arrivals are read after its last message was sent.
await untilState((await run(`/formal ${mention} Count`)).id, "completed");
const arrivals = await app.page.evaluate<Record<string, number>>("arrivals");
/**
 * A mark missing on either side gives NaN, which Math.max passes on, so a lost message can't hide
 * behind the others.
 */
const delays = Array.from(
  { length: MESSAGES },
  (_, index) => (arrivals[`<${index}>`] ?? NaN) - (committed.get(`<${index}>`) ?? NaN),
);
// At worst a message just misses one poll and waits a full pause for the next. The allowance on
// top covers the way into the page.
report(
  "slowest message of a delegated run",
  Math.max(...delays),
  "ms",
  DELEGATION_POLL_PAUSE_MS + MAX_OVERHEAD_MS,
);
await app.quit();
