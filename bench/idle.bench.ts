/** What the whole application costs while idle on the workbench. Reads Linux's process table. */
import { setTimeout as delay } from "node:timers/promises";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { reportIdleApplication } from "./support/processTime.ts";

const SETTLE_MS = 10_000;
/** Twelve status polls and thirty health checks. */
const MEASURE_MS = 60_000;

if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

await using app = await startSignedInApplication();
// The page would go on reporting its requests to the test driver.
await app.page.context().browser()?.close();
await delay(SETTLE_MS);
await reportIdleApplication("idle application", MEASURE_MS);
// The figure above includes the garbage collection that follows the start.
await reportIdleApplication("idle application, from 70 s on", MEASURE_MS);
