/**
 * `npm run node -- tests/torture/orchestrationTools.ts [RUNS] [KILLS] [SEED]`: the desktop and the servers of
 * its tools are killed while orchestrations call them. Each run must end once, no call may be made twice, and
 * a call whose outcome can't be known must be told as such.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempDisposableSync, readFileSync } from "node:fs";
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
  nodeId,
  settled,
} from "../../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { processesWith } from "../support/application.ts";

const DESKTOP = path.resolve(import.meta.dirname, "orchestrationDesktop.ts");
const STEPS = 20;
const CONCURRENT_RUNS = 8;
const MAX_KILL_DELAY_MS = 1500;
const UNKNOWN = "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN";
const NOT_CALLED = "ORCHESTRATION_LOCAL_MCP_CONNECTION_FAILED";

/**
 * A left-out argument makes the array shorter and so takes its default. The seed is printed
 * because it decides the pauses and the choice of victims below.
 */
const [runs = 200, kills = 40, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${runs} runs, ${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);

// The stack is undone in reverse: the desktop is killed, then the control plane closed, then the
// folder removed that both have been using.
await using resources = new AsyncDisposableStack();
const folder = resources.use(mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"))).path;
const plane = await startControlPlane({ dataRoot: path.join(folder, "plane") });
resources.defer(() => plane.close());
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test" });
const { accessToken, actorId } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
const team = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(team, accessToken);
const scope = { tenantId, workspaceId, actorId, accessToken };

/** The last node calls a tool as well: what it gives must not get lost at the end. */
const names = Array.from({ length: STEPS }, (_, index) => `step${index}`);
const tools = [7, STEPS - 1];
const server = crypto.randomUUID();
const stepAt = (index: number) => {
  if (index === 0) return ["start"] as const;
  // The run's id is filled in when the step runs, so step 7 of run "abc" leaves the line "abc/7"
  // in the effects. The key differs for every run and step, hence a line that occurs twice is a
  // call made twice.
  const call = { server, tool: "mark", arguments: { key: `{{sys.run_id}}/${index}` } };
  return tools.includes(index) ? (["mcp-call", call] as const) : (["mock-data", { data: index }] as const);
};
const flows = createFlows(client, scope);
const flow = await flows.draw(
  graphOf(
    Object.fromEntries(names.map((name, index) => [name, stepAt(index)])),
    names.slice(1).map((name, index) => [names[index] ?? "", name]),
  ),
);
const ids: string[] = [];
const live = () =>
  Number(plane.sql.get`SELECT count(*) AS live FROM orchestration_runs WHERE is_live = 1`?.["live"]);
/** A kill would otherwise hit nearly all runs at once. */
async function startAll(): Promise<void> {
  // Starts go one at a time, so the count of live runs can't be outdated by another start, and at
  // most 8 runs are live together.
  while (ids.length < runs) {
    if (live() < CONCURRENT_RUNS) ids.push((await flows.start(flow)).id);
    else await delay(10);
  }
}

const startDesktop = () =>
  spawn(process.execPath, [DESKTOP, plane.baseUrl(), JSON.stringify(scope), folder], {
    stdio: ["ignore", "inherit", "inherit"],
  });
let desktop = startDesktop();
// The variable is read when the stack is undone, so this kills the latest desktop and not the
// first one.
resources.defer(() => void desktop.kill("SIGKILL"));
/**
 * Until the first call there is no file, which counts as no effects. The filter drops the empty
 * piece after the last newline.
 */
const effects = () => {
  const file = path.join(folder, "effects");
  return existsSync(file) ? readFileSync(file, "utf8").split("\n").filter(Boolean) : [];
};
/**
 * Both parts are needed: between two starts there can be no live run although more are still to
 * come.
 */
const isOver = () => ids.length === runs && live() === 0;
const started = startAll();

const killed = { desktop: 0, server: 0 };
for (let kill = 0; kill < kills && !isOver(); kill += 1) {
  const before = effects().length;
  // A new effect shows that a tool has just been at work. The random pause of less than 1.5 s then
  // spreads the kills over what follows it.
  while (effects().length === before && !isOver()) await delay(5);
  await delay(below(MAX_KILL_DELAY_MS));
  if (kill % 2 === 0) {
    desktop.kill("SIGKILL");
    // The old desktop has to be gone before the next one starts, or two would work on the same
    // runs at once.
    await once(desktop, "exit");
    desktop = startDesktop();
    killed.desktop += 1;
    continue;
  }
  const running = processesWith(`--serve ${folder}`);
  // With no server running, the bound of 1 still gives a valid draw; the empty list then yields
  // undefined, and this turn passes without a kill.
  const victim = running[below(Math.max(1, running.length))];
  if (victim === undefined) continue;
  try {
    process.kill(victim, "SIGKILL");
    killed.server += 1;
  } catch {
    // It was done.
  }
}

await started;
await Promise.all(ids.map((id) => settled(plane, id)));
/**
 * One row per run that has ended. A run with two ends has a count of 2 and one without an end has
 * no row, so either leaves the number below short of the runs.
 */
const ends = plane.sql.all`SELECT count(*) AS times FROM orchestration_run_events
  WHERE record ->> 'type' = 'RUN_STATUS_CHANGED'
    AND record ->> 'status' IN ('COMPLETED', 'FAILED', 'CANCELLED', 'TIMED_OUT') GROUP BY run_id`;
assert.equal(ends.filter(({ times }) => times === 1).length, runs, "Each run ends once.");
const made = effects();
assert.equal(new Set(made).size, made.length, "No call is made twice.");
const failures = new Map<string, number>();
for (const id of ids) {
  const { run, nodes } = await flows.view(id);
  const reason = run.status === "COMPLETED" ? "" : (run.errorMessage ?? "");
  failures.set(`${run.status} ${reason}`, (failures.get(`${run.status} ${reason}`) ?? 0) + 1);
  // A failed run must give one of the two codes as its reason; a different message fails here and
  // is shown.
  assert.ok(run.status === "COMPLETED" || [UNKNOWN, NOT_CALLED].includes(reason), reason);
  for (const index of tools) {
    const node = nodes.find((each) => each.nodeId === nodeId(`step${index}`));
    const isMade = made.includes(`${id}/${index}`);
    if (node?.status === "COMPLETED") assert.ok(isMade, "What is done was done.");
    // A call that is said not to have been made must have left no line. For an unknown outcome
    // nothing is checked, as both are possible.
    if (node?.errorMessage === NOT_CALLED) assert.ok(!isMade, "What wasn't called has done nothing.");
  }
}
desktop.kill("SIGKILL");
/**
 * The servers get 15 s to notice that their desktop is gone. After that the loop gives up, and the
 * assertion shows those that remain.
 */
const deadline = Date.now() + 15_000;
while (processesWith(`--serve ${folder}`).length > 0 && Date.now() < deadline) await delay(50);
assert.deepEqual(processesWith(`--serve ${folder}`), [], "No server outlives its desktop.");
console.log(Object.fromEntries(failures), killed);
