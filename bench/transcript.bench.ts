/** The transcript in the real window: what a streamed chunk costs the page, and how fast a long conversation opens. */
import { writeFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
  type Reply,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { sessionRoute } from "../tests/support/transcript.ts";
import { connectProvider, openWorkbenchFolder } from "../tests/support/workbench.ts";
import { median, report } from "./report.ts";

const ANSWER_LENGTH = 60_000;
const CHUNK_LENGTH = 20;
/**
 * A chunk is due every 5 ms, so the 3,000 chunks of the answer take about 15 seconds.
 */
const CHUNKS_PER_SECOND = 200;
/** The answer is split into this many equal parts; the first and the last are compared. */
const PARTS = 10;
const FILES = Array.from({ length: 20 }, (_, index) => `${index}.txt`);
const ROUNDS = 9;

/**
 * The number goes into the heading, figures, link and code, so sections differ, while their mix of
 * table, list, code and two scripts stays the same.
 */
const section = (number: number) => `## Section ${number}

Revenue grew by **${number}%** in the south, while the north stayed \`flat\`. 南区的增长主要来自新客户，详见[报告](https://example.com/${number})。${"The figures were checked against last year's ledger. ".repeat(4)}

- New customers: ${number * 3}
- Renewals: ${number * 7}

| Region | Revenue | Growth |
|---|--:|--:|
| North | 5,910 | 11% |
| South | 4,360 | 29% |

\`\`\`python
def growth_${number}(now, before):
    return round((now / before - 1) * 100)
\`\`\`

`;

let answer = "";
// Whole sections are added until the length is reached, then the surplus is cut off. The exact
// length lets the answer divide into equal parts without a remainder.
for (let number = 1; answer.length < ANSWER_LENGTH; number += 1) answer += section(number);
answer = answer.slice(0, ANSWER_LENGTH);

/**
 * Hands the open response from the provider's callback to the code below, which then writes the
 * chunks at its own pace.
 */
const streaming = Promise.withResolvers<ServerResponse>();
// Chooses the reply by the request: an empty object if nothing is to be streamed, one section once
// tool results have come back, an open stream for the measured question, and otherwise calls that
// read all the files. A reading turn thus takes two requests, the calls and then the section that
// ends it.
using provider = await startScriptedProvider(({ stream, messages }): Reply => {
  const last = messages.at(-1);
  if (stream === false || last?.role === "tool")
    return (response) =>
      stream === false
        ? response.end("{}")
        : response.writeHead(200, streamHeaders).end(words(section(1)) + END_OF_ANSWER);
  // The end alone is the question: what is remembered of earlier conversations stands before it.
  if (JSON.stringify(last?.content).endsWith('Stream it"'))
    return (response) => streaming.resolve(response.writeHead(200, streamHeaders));
  return FILES.map((file) => ({ tool: "read_file", input: { path: file } }));
});
await using app = await startSignedInApplication();
await connectProvider(app, provider);
const { page } = app;
const { folder, run, untilState } = await openWorkbenchFolder(app);
// The files must exist before the first conversation asks for them, and each contains just its own
// name.
await Promise.all(FILES.map((file) => writeFile(path.join(folder.directory, file), file)));

const streamed = await run("Stream it");
await app.open(sessionRoute(streamed.id));
await page.getByRole("log").getByText("Stream it").waitFor();
/**
 * Resolves once the agent's request has reached the provider. The question is already on the page
 * by then, so its own drawing stays out of the measurement.
 */
const response = await streaming.promise;
const devtools = await page.context().newCDPSession(page);
// Thread ticks count the processor time of the page's thread, so waiting for other processes
// doesn't add to the cost.
await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
/**
 * The metric is in seconds, hence the factor. If it were missing, the result would be NaN rather
 * than a zero that looks like an idle page.
 */
const busyMs = async () =>
  1000 *
  ((await devtools.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration")
    ?.value ?? NaN);
// Only tasks of more than 50 ms are reported.
await page.evaluate(
  `globalThis.longTasks = [], new PerformanceObserver((list) => longTasks.push(...list.getEntries().map((task) => task.duration))).observe({ type: "longtask" })`,
);

/**
 * 60,000 characters in chunks of 20 make 3,000 chunks, so 300 for each of the ten parts.
 */
const chunksPerPart = ANSWER_LENGTH / CHUNK_LENGTH / PARTS;
const costs: number[] = [];
for (let part = 0; part < PARTS; part += 1) {
  const [before, start] = [await busyMs(), performance.now()];
  for (let chunk = 0; chunk < chunksPerPart; chunk += 1) {
    // Counts chunks from the start of the answer: chunk 5 of part 2 begins at (2 × 300 + 5) × 20 =
    // 12,100.
    const offset = (part * chunksPerPart + chunk) * CHUNK_LENGTH;
    response.write(words(answer.slice(offset, offset + CHUNK_LENGTH)));
    // Due times count from the start of the part, not from the previous chunk, so delays that
    // overshoot don't add up. A late chunk is sent without waiting.
    const wait = start + ((chunk + 1) * 1000) / CHUNKS_PER_SECOND - performance.now();
    if (wait > 0) await delay(wait);
  }
  costs.push(((await busyMs()) - before) / chunksPerPart);
}
response.end(words("\n```\n\nThe end.") + END_OF_ANSWER);
await untilState(streamed.id, "completed");
await page.getByRole("log").getByText("The end.").waitFor();
/**
 * Read only after the end of the answer is visible, so that the tasks which draw it are included.
 */
const longTasks = await page.evaluate<number[]>("longTasks");
// The leading zero gives an empty list a maximum of 0 instead of minus infinity.
report(
  "longest task while 60,000 characters stream (0 = none above 50 ms)",
  Math.max(0, ...longTasks),
  "ms",
  50,
);
// The limit comes from the same run, so a slow machine raises both sides. What shows is a cost
// that grows with the text already on the page.
report(
  "page time for a chunk at the end, against twice that at the start",
  costs.at(-1) ?? NaN,
  "ms",
  2 * (costs[0] ?? NaN),
);

/** Adds turns of about 25 entries each. */
async function conversationOf(entries: number): Promise<string> {
  const { id } = await run("Read the files");
  for (;;) {
    await untilState(id, "completed");
    // A page of one entry is enough, since only the total is needed.
    const { total } = await app.invoke<{ total: number }>("workbench.historyPage", id, { limit: 1 });
    // Turns don't add up to round numbers, so five entries fewer will do. Without that, a
    // conversation of 48 would get another whole turn and end far above 50.
    if (total >= entries - 5) return id;
    await run("Read them again", { resumeSessionId: id });
  }
}

const [short, long] = [await conversationOf(50), await conversationOf(5000)];
// Nothing of either conversation stays in the host's memory.
await app.restart();
// From the empty transcript to the frame after its answers appear; the page's own start would hide any difference.
await app.page.addInitScript(`globalThis.opened = new Promise((resolve) => {
  let start;
  new MutationObserver((_, observer) => {
    if (document.querySelector("[role=log]")) start ??= performance.now();
    if (!document.querySelector("[data-slot=agent-message]")) return;
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
  }).observe(document, { childList: true, subtree: true });
})`);

/**
 * The init script makes a new promise in each document it runs in. A measurement therefore needs
 * the page to be loaded afresh, or it would read the earlier duration again.
 */
async function openingMs(id: string): Promise<number> {
  await app.open(sessionRoute(id));
  return app.page.evaluate<number>("opened");
}

const times = { short: [] as number[], long: [] as number[] };
// Short and long take turns, so that a machine that gets slower or faster meanwhile affects both
// alike.
for (let round = 0; round < ROUNDS; round += 1) {
  times.short.push(await openingMs(short));
  times.long.push(await openingMs(long));
}
report(
  "opening 5,000 entries, against 1.5 times 50 entries",
  median(times.long),
  "ms",
  1.5 * median(times.short),
);
