/** What the whole application costs while idle on the workbench. Reads Linux's process table. */
import { setTimeout as delay } from "node:timers/promises";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { report } from "./report.ts";
import { openEmptyWindow } from "./support/emptyWindow.ts";
import { descendantMegabytes, idleShare, reportIdleApplication, untilIdle } from "./support/processTime.ts";

const SETTLE_MS = 10_000;

if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

async function application(): Promise<number> {
  await using app = await startSignedInApplication();
  await untilIdle(app.page, "the start");
  const megabytes = descendantMegabytes();
  await reportIdleApplication("idle application, from 60 s after its start on");
  return megabytes;
}

const whole = await application();
await using _window = await openEmptyWindow();
await delay(SETTLE_MS);
// Part of the figures above, and more than nothing on a busy machine.
const share = await idleShare();
const alone = descendantMegabytes();
console.log(`       an empty browser window: ${share.toFixed(2)} % of a core, ${alone.toFixed(0)} MB`);
report("memory of the idle application, in empty windows", whole / alone, "times", 2.2);
