/** From a write to the page's listener, against that write's own round trip; and reloads during a burst. */
import { setTimeout as delay } from "node:timers/promises";
import { build } from "rolldown";
import { appendEvent } from "../platform/control-plane/events/eventLog.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";

const WRITES = 60;
const BURST_EVENTS = 1000;
const RELOAD_INTERVAL_MS = 120;

await using app = await startSignedInApplication();
const { id: workspaceId, tenantId } = app.workspace;
const input = new URL("../src/renderer/realtime/invalidation.ts", import.meta.url).pathname;
/**
 * Built in memory into one script that leaves its exports in a global named live, since the page
 * can't import the TypeScript source.
 */
const { output } = await build({ input, write: false, output: { format: "iife", name: "live" } });

// Each event goes to window.onEvent, if there is one, but only those of a note are answered with
// true. So the changed preferences below can time the listener, and the burst of note events can
// count the reloads.
await app.page.evaluate(`(() => {
  ${output[0].code}
  window.reloads = [];
  live.onWorkspaceEvents("${workspaceId}", (event) => {
    window.onEvent?.(event);
    return event.aggregateType === "note";
  })(() => reloads.push(performance.now()));
})()`);
// The first reload says that the connection is live; one that was live already causes none.
for (let waited = 0; waited < 2000 && !(await app.page.evaluate("reloads.length")); waited += 20)
  await delay(20);

// Timed from the start of the write, which is before its commit.
const timings = await app.page.evaluate<{ write: number; event: number }[]>(`(async () => {
  const timings = [];
  for (let index = 0; index < ${WRITES}; index += 1) {
    const arrived = new Promise((resolve) => (window.onEvent = () => resolve(performance.now())));
    const start = performance.now();
    await corvaneDesktop.inbox.updatePreference("${workspaceId}", "MENTION", "EMAIL", index % 2 === 0);
    const write = performance.now() - start;
    timings.push({ write, event: (await arrived) - start });
  }
  return timings;
})()`);
/**
 * Both times begin at the same start, so the event's includes the write. With a write of 4 ms, the
 * event may take 12 ms.
 */
const roundTrip = median(timings.map(({ write }) => write));
report("from a write to the page's listener", median(timings.map(({ event }) => event)), "ms", 3 * roundTrip);

// Only reloads of the burst may count, not the one from connecting.
await app.page.evaluate("reloads.length = 0");
for (let aggregateVersion = 1; aggregateVersion <= BURST_EVENTS; aggregateVersion += 1) {
  const event = { aggregateType: "note", aggregateId: workspaceId, aggregateVersion, eventType: "CHANGED" };
  // Goes straight into the event log, each time as the next version of the same note.
  appendEvent(app.plane, { tenantId, workspaceId }, event);
  // Stretches the burst to a second or more, so that several intervals of 120 ms fit into it.
  await delay(1);
}
// Leaves time for a reload that is still due after the last event.
await delay(3 * RELOAD_INTERVAL_MS);
const reloads = await app.page.evaluate<number[]>("reloads");
/**
 * The slice moves the list by one, so each time meets the one before it: 0, 125 and 250 give 125
 * twice.
 */
const shortestMs = Math.min(...reloads.slice(1).map((time, index) => time - (reloads[index] ?? 0)));
/**
 * Whole milliseconds, so that 119.6 ms still counts as 120 and gives 1, while 60 ms gives 2 and is
 * over the limit. Without any reload the result is NaN, and not a 0 that would look good.
 */
const perInterval = reloads.length === 0 ? Number.NaN : RELOAD_INTERVAL_MS / Math.round(shortestMs);
report(`reloads in ${RELOAD_INTERVAL_MS} ms during ${BURST_EVENTS} events`, perInterval, "", 1);
