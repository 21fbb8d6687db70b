/**
 * `node tests/torture/orchestrationRuns.ts [RUNS] [KILLS] [SEED]`: the control plane is killed while orchestrations
 * run. Each run must end once, no node may be done twice, and a call that was cut off must not be repeated.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import {
  createFlows,
  graphOf,
  settled,
} from "../../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { createRandom } from "../../src/host/testing/random.ts";

const SERVER = path.resolve(import.meta.dirname, "../../platform/control-plane/main.ts");
const STEPS = 20;
const MAX_KILL_DELAY_MS = 300;

const [runs = 200, kills = 12, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${runs} runs, ${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);

const calls = new Map<string, number>();
const outside = createServer(({ url = "" }, response) => {
  calls.set(url, (calls.get(url) ?? 0) + 1);
  setTimeout(() => response.end("{}"), below(30));
});
await once(outside.listen(0, "127.0.0.1"), "listening");
const host = `127.0.0.1:${(outside.address() as AddressInfo).port}`;
process.env["CORVANE_ORCHESTRATION_LOCAL_HOSTS"] = host;

/** Every fifth node calls the outside system. */
const names = Array.from({ length: STEPS }, (_, index) => `step${index}`);
const stepAt = (index: number) => {
  if (index === 0) return ["start"] as const;
  const call = { url: `http://${host}/{{sys.run_id}}/${index}`, method: "POST" };
  return index % 5 === 0 ? (["http-request", call] as const) : (["mock-data", { data: index }] as const);
};
const chain = graphOf(
  Object.fromEntries(names.map((name, index) => [name, stepAt(index)])),
  names.slice(1).map((name, index) => [names[index] ?? "", name]),
);

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
const dataRoot = folder.path;
const first = await startControlPlane({ dataRoot });
const client = createControlPlaneClient({ baseUrl: first.baseUrl(), surface: "test" });
const { accessToken } = openLoginSession(first, createAccount(first, "owner@example.com").id);
const team = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(team, accessToken);
const flows = createFlows(client, { tenantId, workspaceId, accessToken });
const flow = await flows.draw(chain);
const ids: string[] = [];
for (let index = 0; index < runs; index += 1) ids.push((await flows.start(flow)).id);
await first.close();

for (let kill = 0; kill < kills; kill += 1) {
  const server = spawn(process.execPath, [SERVER, "--data", dataRoot, "--port", "0"], {
    stdio: ["pipe", "ignore", "inherit"],
  });
  const before = calls.size;
  const deadline = Date.now() + 10_000;
  // Until it is at work, or has nothing left to do.
  while (calls.size === before && Date.now() < deadline) await delay(5);
  await delay(below(MAX_KILL_DELAY_MS));
  server.kill("SIGKILL");
  await once(server, "exit");
}

const plane = await startControlPlane({ dataRoot });
await Promise.all(ids.map((id) => settled(plane, id)));
const ends = plane.sql.all`SELECT count(*) AS times FROM orchestration_run_events
  WHERE record ->> 'type' = 'RUN_STATUS_CHANGED'
    AND record ->> 'status' IN ('COMPLETED', 'FAILED', 'CANCELLED', 'TIMED_OUT') GROUP BY run_id`;
assert.equal(ends.filter(({ times }) => times === 1).length, runs, "Each run ends once.");
const repeated = plane.sql.all`SELECT run_id, node_id FROM orchestration_node_runs
  GROUP BY run_id, node_id HAVING count(*) > 1`;
assert.deepEqual(repeated, [], "No node is done twice.");
assert.equal(Math.max(...calls.values()), 1, "No call is repeated.");
const outcomes = plane.sql
  .all`SELECT status, ifnull(record ->> 'errorMessage', '') AS reason, count(*) AS runs
  FROM orchestration_runs GROUP BY 1, 2 ORDER BY 1`;
for (const { status, reason, runs: count } of outcomes) {
  console.log(`${String(count)} ${String(status)} ${String(reason)}`);
  // A kill during a call leaves its outcome unknown; nothing else may end a run early.
  const expected = status === "COMPLETED" ? "" : "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN";
  assert.equal(reason, expected);
}
await plane.close();
outside.close();
