/** What the whole application costs while idle on the workbench, also in a full account. Reads Linux's process table. */
import { subscribe } from "node:diagnostics_channel";
import { setTimeout as delay } from "node:timers/promises";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { report } from "./report.ts";
import { openEmptyWindow } from "./support/emptyWindow.ts";
import { fillAccount, FULL_ACCOUNT } from "./support/fullAccount.ts";
import { descendantMegabytes, idleShare, reportIdleApplication, untilIdle } from "./support/processTime.ts";

const SETTLE_MS = 10_000;
const MEASURE_MS = 120_000;
/** Beyond it, the application is still at work on what the account holds. */
const MAX_SETTLED_SHARE = 5;
/** Of two runs of the same application. */
const MAX_NOISE = 1.25;

if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

/** Of the control plane, which runs in this process. */
let requestCount = 0;
subscribe("http.server.request.start", () => (requestCount += 1));

async function application(account: string, counts?: typeof FULL_ACCOUNT) {
  await using app = await startSignedInApplication();
  if (counts) await fillAccount(app, counts);
  await app.page.locator("[data-destination=workbench]").click();
  await untilIdle(app.page, "the start");
  while (counts && (await idleShare(SETTLE_MS)) > MAX_SETTLED_SHARE);
  const megabytes = descendantMegabytes();
  const [requestsBefore, before] = [requestCount, process.cpuUsage()];
  const share = await reportIdleApplication(
    `idle application in ${account}, from 60 s after its start on`,
    MEASURE_MS,
  );
  const { user, system } = process.cpuUsage(before);
  const planeShare = (user + system) / 10 / MEASURE_MS;
  const requests = requestCount - requestsBefore;
  console.log(`       its control plane: ${planeShare.toFixed(2)} % of a core, ${requests} requests`);
  return { megabytes, share: share + planeShare, requests };
}

const empty = await application("an empty account");
const full = await application("a full account", FULL_ACCOUNT);
report(
  "processor time in a full account, against an empty one",
  full.share / empty.share,
  "times",
  MAX_NOISE,
);
report(
  "requests in a full account, against an empty one",
  full.requests / empty.requests,
  "times",
  MAX_NOISE,
);

await using _window = await openEmptyWindow();
await delay(SETTLE_MS);
// Part of the figures above, and more than nothing on a busy machine.
const share = await idleShare();
const alone = descendantMegabytes();
console.log(`       an empty browser window: ${share.toFixed(2)} % of a core, ${alone.toFixed(0)} MB`);
report("memory of the idle application, in empty windows", empty.megabytes / alone, "times", 2.2);
