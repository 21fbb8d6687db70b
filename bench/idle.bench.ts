/** What the whole application costs while idle on the workbench. Reads Linux's process table. */
import { setTimeout as delay } from "node:timers/promises";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { report } from "./report.ts";
import { openEmptyWindow } from "./support/emptyWindow.ts";
import { descendantMegabytes, idleShare, reportIdleApplication } from "./support/processTime.ts";

const SETTLE_MS = 10_000;
/** The application is idle from then on; before, it still does what the start has put off. */
const STARTED_MS = 60_000;
/** Twelve status polls and thirty health checks. */
const MEASURE_MS = 60_000;

if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

async function application(): Promise<number> {
  await using app = await startSignedInApplication();
  const started = performance.now();
  // The page would go on reporting its requests to the test driver.
  await app.page.context().browser()?.close();
  await delay(SETTLE_MS);
  const untilIdle = STARTED_MS - (performance.now() - started);
  await reportIdleApplication("the first minute after the start", untilIdle, Infinity);
  const megabytes = descendantMegabytes();
  await reportIdleApplication("idle application, from 60 s after its start on", MEASURE_MS);
  return megabytes;
}

const whole = await application();
await using _window = await openEmptyWindow();
await delay(SETTLE_MS);
// Part of the figures above, and more than nothing on a busy machine.
const share = await idleShare(MEASURE_MS);
const alone = descendantMegabytes();
console.log(`       an empty browser window: ${share.toFixed(2)} % of a core, ${alone.toFixed(0)} MB`);
report("memory of the idle application, in empty windows", whole / alone, "times", 2.2);
