/**
 * `npm run node -- tests/torture/schedules.ts [TIMES] [KILLS] [SEED]`: the control plane is killed while
 * schedules are due, on a clock that runs 20 times as fast. Each due time must start one run, or be named as
 * missed.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { OrchestrationTrigger } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { startControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { runContent, selectRuns } from "../../platform/control-plane/orchestrations/runs/store.ts";
import { createFlows, graphOf } from "../../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { fragment } from "../../platform/control-plane/storage/fragments.ts";
import { fireDueSchedules } from "../../platform/control-plane/triggers/schedules.ts";
import { createRandom } from "../../src/host/testing/random.ts";

const SPEED = 20;
/**
 * Must agree with the cron expression below. Ten seconds of the clock pass in 500 real ms, so 200
 * due times take about 100 seconds.
 */
const PERIOD_MS = 10_000;
/**
 * This is real time: a pause of 3000 ms is 60 seconds of the clock, or six due times.
 */
const MAX_PAUSE_MS = 3000;

/**
 * Derived from the wall clock and a shared `start`, so the parent and every restarted server agree
 * on the time, and it runs on while no server is up. 1500 ms after `start` it shows `start` +
 * 30,000.
 */
const clockFrom = (start: number) => () => start + (Date.now() - start) * SPEED;

if (process.argv[2] === "--serve") {
  const [dataRoot = "", start] = process.argv.slice(3);
  await startControlPlane({ dataRoot, now: clockFrom(Number(start)) });
  console.log("ready");
  // Never settles, so the child doesn't go on to the parent's code below and serves until it is
  // killed.
  await new Promise(() => undefined);
}

const [times = 200, kills = 20, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${times} due times, ${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);
using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
const dataRoot = folder.path;
const start = Date.now();
const now = clockFrom(start);

/**
 * The clock stands still during the set-up, so this server sees no schedule come due, however long
 * the set-up takes.
 */
const first = await startControlPlane({ dataRoot, now: () => start });
const client = createControlPlaneClient({ baseUrl: first.baseUrl(), surface: "test" });
const { accessToken } = openLoginSession(first, createAccount(first, "owner@example.com").id);
const team = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(team, accessToken);
const { own, draw } = createFlows(client, { tenantId, workspaceId, accessToken });
const flow = await draw(graphOf({ begin: ["start"], end: ["end"] }, [["begin", "end"]]));
await client.publishOrchestrationV1(...own, flow, '"2"', accessToken);
const triggers: OrchestrationTrigger[] = [];
for (const misfirePolicy of ["SKIP", "FIRE_ONCE", "CATCH_UP"] as const) {
  const draft = {
    definitionId: flow,
    type: "CRON" as const,
    enabled: true,
    configuration: { expression: "*/10 * * * * *" },
    timezone: "UTC",
    misfirePolicy,
    maxCatchUp: 3,
  };
  triggers.push((await client.createOrchestrationTrigger(...own, draft, accessToken)).trigger);
}
await first.close();

const end = start + times * PERIOD_MS;
// Ends when the due times have passed and the kills are done, so both arguments are minimums.
for (let kill = 0; now() < end || kill < kills; kill += 1) {
  const server = spawn(process.execPath, [import.meta.filename, "--serve", dataRoot, String(start)], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(server.stdout, "data");
  await delay(below(MAX_PAUSE_MS));
  server.kill("SIGKILL");
  // Waiting for the exit keeps two servers from working on the same data at once.
  await once(server, "exit");
  // Due times that pass in this pause find no server, which is how some come to be missed.
  await delay(below(MAX_PAUSE_MS));
}

/**
 * The time is frozen for the check, so the set of due times no longer grows while the rest are
 * fired and counted.
 */
const last = now();
const plane = await startControlPlane({ dataRoot, now: () => last });
while (fireDueSchedules(plane));
for (const { id, misfirePolicy, nextDueAt = "" } of triggers) {
  const runs = selectRuns(plane, fragment`source_id = ${id}`);
  const counts = new Map<number, number>();
  const count = (time: number) => counts.set(time, (counts.get(time) ?? 0) + 1);
  for (const run of runs) {
    const { payload } = runContent(plane, run).values;
    const scheduledAt = (payload as { scheduledAt?: unknown } | undefined)?.scheduledAt;
    if (isString(scheduledAt)) count(Date.parse(scheduledAt));
    // A run can also stand for a range of missed times, both ends included: 10:00:10 to 10:00:30
    // counts three.
    const { missed } = run;
    for (
      let time = Date.parse(missed?.first ?? "");
      time <= Date.parse(missed?.last ?? "");
      time += PERIOD_MS
    )
      count(time);
  }
  // The `nextDueAt` from the trigger's creation is the first time expected. From there each time
  // must be counted exactly once: a lost one gives undefined, a repeated one 2.
  let due = 0;
  for (let time = Date.parse(nextDueAt); time <= last; time += PERIOD_MS, due += 1)
    assert.equal(counts.get(time), 1, `${misfirePolicy}: ${new Date(time).toISOString()}`);
  const missedCount = runs.reduce((sum, { missed }) => sum + (missed?.count ?? 0), 0);
  console.log(`${misfirePolicy}: ${due} due, ${due - missedCount} started, ${missedCount} named as missed`);
  // With every due time counted once, an equal size proves that no run names a time outside them.
  assert.equal(counts.size, due);
}
await plane.close();
