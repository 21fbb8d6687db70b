/**
 * `npm run node -- tests/torture/orchestrationRuns.ts [RUNS] [KILLS] [SEED]`: the control plane is killed
 * while orchestrations ask and change a website and a database, in loops, joins and called flows. Each run
 * must end once and nothing outside may be done twice. Only a run whose changing step was cut off may end
 * early.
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
import { withDatabase } from "../../platform/control-plane/orchestrations/databases/services.ts";
import {
  hasPostgresql,
  startPostgresql,
} from "../../platform/control-plane/orchestrations/databases/testing/servers.ts";
import {
  createFlows,
  graphOf,
  nodeId,
  settled,
} from "../../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { createRandom } from "../../src/host/testing/random.ts";

const SERVER = path.resolve(import.meta.dirname, "../../platform/control-plane/main.ts");
const MAX_KILL_DELAY_MS = 300;
/**
 * The only reason for which a run may end without being completed.
 */
const UNKNOWN = "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN";

const [runs = 60, kills = 25, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${runs} runs, ${kills} kills, seed ${seed}`);
const { below } = createRandom(seed);

// Releases in reverse order: the last control plane, then PostgreSQL if there is one, then the
// website.
await using resources = new AsyncDisposableStack();
/**
 * Counts the POST requests for each path. The path holds the run's ID, so a count of 2 means that
 * one run made the same change twice.
 */
const changes = new Map<string, number>();
let requests = 0;
const outside = createServer(({ url = "", method }, response) => {
  requests += 1;
  // Counted on arrival, before the delayed answer, so a change also counts when a kill keeps its
  // answer from the control plane.
  if (method === "POST") changes.set(url, (changes.get(url) ?? 0) + 1);
  setTimeout(() => response.end("{}"), below(30));
});
await once(outside.listen(0, "127.0.0.1"), "listening");
resources.defer(() => void outside.close());
const host = `127.0.0.1:${(outside.address() as AddressInfo).port}`;
// Must be set before the first control plane starts; the spawned ones inherit it with the rest of
// the environment.
process.env["CORVANE_ORCHESTRATION_LOCAL_HOSTS"] = host;

const database = hasPostgresql ? resources.use(await startPostgresql()) : undefined;
const query = (text: string) =>
  withDatabase(database?.uri ?? "", { timeoutMs: 10_000 }, (connection) =>
    connection.query(text, { maxRows: 10_000, readOnly: false }),
  );
if (database) {
  // Repeated until it succeeds, since the database may not accept connections yet.
  while (!(await query("CREATE TABLE changes (run text)").catch(() => undefined))) await delay(100);
} else console.log("Without PostgreSQL, nothing is asked of a database.");

const look = (key: string) => ["http-request", { url: `http://${host}/${key}` }] as const;
/**
 * The braces are filled in by the control plane for each run, which keeps the changes of different
 * runs apart.
 */
const change = (key: string) =>
  ["http-request", { url: `http://${host}/{{sys.run_id}}/${key}`, method: "POST" }] as const;
/**
 * Without a database, a node that only returns the text takes its place, so the flow keeps its
 * shape.
 */
const sql = (text: string, readOnly: boolean) =>
  database
    ? (["sql-database", { connection_uri: database.uri, query: text, readOnly }] as const)
    : (["mock-data", { data: text }] as const);

using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"));
const dataRoot = folder.path;
const first = await startControlPlane({ dataRoot });
const client = createControlPlaneClient({ baseUrl: first.baseUrl(), surface: "test" });
const { accessToken } = openLoginSession(first, createAccount(first, "owner@example.com").id);
const team = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(team, accessToken);
const flows = createFlows(client, { tenantId, workspaceId, accessToken });

/**
 * Asks, reads, changes once and answers. It is published before the flow that calls it is drawn.
 */
const called = await flows.draw(
  graphOf({ ask: ["user-input"], read: look("inner"), write: change("inner"), say: ["output"] }, [
    ["ask", "read"],
    ["read", "write"],
    ["write", "say"],
  ]),
);
await client.publishOrchestrationV1(...flows.own, called, '"2"', accessToken);
/**
 * Two branches start at `begin`: the database steps, and a loop over four items, two at a time, in
 * which `see` and `touch` lie. They meet in `both`, then the other flow is called. A complete run
 * thus makes four changes in the loop, one in the called flow and one row in the database.
 */
const flow = await flows.draw(
  graphOf(
    {
      begin: ["start"],
      count: sql("SELECT count(*) FROM changes", true),
      note: sql("INSERT INTO changes VALUES ({{sys.run_id}})", false),
      each: ["loop", { collection: [1, 2, 3, 4], parallelism: 2 }],
      see: [...look("loop"), "each"],
      touch: [...change("{{loop.index}}"), "each"],
      both: ["join"],
      call: ["orchestration", { orchestration_id: called, input: "Go" }],
      last: look("last"),
    },
    [
      ["begin", "count"],
      ["count", "note"],
      ["begin", "each"],
      ["see", "touch"],
      ["note", "both"],
      ["each", "both"],
      ["both", "call"],
      ["call", "last"],
    ],
  ),
);
const ids: string[] = [];
// All runs are started before the first server closes, so each later server finds them in the data
// folder.
for (let index = 0; index < runs; index += 1) ids.push((await flows.start(flow)).id);
await first.close();

for (let kill = 0; kill < kills; kill += 1) {
  // Any free port will do, as nothing here calls these servers: they take up the stored runs by
  // themselves.
  const server = spawn(process.execPath, [SERVER, "--data", dataRoot, "--port", "0"], {
    stdio: ["pipe", "ignore", "inherit"],
  });
  // A request to the website is the sign that the server is at work. If none comes within ten
  // seconds, it is killed all the same.
  const before = requests;
  const deadline = Date.now() + 10_000;
  // Until it is at work, or has nothing left to do.
  while (requests === before && Date.now() < deadline) await delay(5);
  await delay(below(MAX_KILL_DELAY_MS));
  server.kill("SIGKILL");
  // The next server must not open the data while this one still has it.
  await once(server, "exit");
}

/**
 * Nobody kills this one, so it can bring every remaining run to its end before the checks.
 */
const plane = await startControlPlane({ dataRoot });
resources.defer(() => plane.close());
await Promise.all(ids.map((id) => settled(plane, id)));
/**
 * Finds runs with no final event as well as those with two or more, called runs included.
 */
const unended = plane.sql.all`SELECT id FROM orchestration_runs WHERE 1 <> (
  SELECT count(*) FROM orchestration_run_events WHERE run_id = id AND record ->> 'type' = 'RUN_STATUS_CHANGED'
    AND record ->> 'status' IN ('COMPLETED', 'FAILED', 'CANCELLED', 'TIMED_OUT'))`;
assert.deepEqual(unended, [], "Each run ends once.");
/**
 * `frame` belongs to the key because the nodes in the loop rightly run once for each item.
 */
const repeated = plane.sql.all`SELECT run_id, node_id FROM orchestration_node_runs
  GROUP BY run_id, node_id, frame HAVING count(*) > 1`;
assert.deepEqual(repeated, [], "No node is done twice.");
// Also fails if no change was made at all, as the maximum of nothing is -Infinity.
assert.equal(Math.max(...changes.values()), 1, "No change is made twice.");
if (database)
  assert.deepEqual((await query("SELECT run FROM changes GROUP BY run HAVING count(*) > 1")).rows, []);

/**
 * Steps that change something, together with the loop and the call that contain such a step and
 * fail with it.
 */
const mayEnd = ["note", "touch", "write", "each", "call"].map(nodeId);
const cutOff = plane.sql.all`SELECT run_id, node_id FROM orchestration_node_runs
  WHERE record ->> 'errorMessage' = ${UNKNOWN}`;
/**
 * Called runs are left out, since their outcome shows in the run that called them. A missing
 * reason becomes an empty string, which the check below expects of completed runs.
 */
const outcomes = plane.sql
  .all`SELECT status, ifnull(record ->> 'errorMessage', '') AS reason, count(*) AS runs
  FROM orchestration_runs WHERE parent_id IS NULL GROUP BY 1, 2 ORDER BY 1`;
for (const { status, reason, runs: count } of outcomes) {
  console.log(`${String(count)} ${String(status)} ${String(reason)}`);
  assert.equal(reason, status === "COMPLETED" ? "" : UNKNOWN);
}
// A step that only reads can simply be asked again after a kill, so `count`, `see`, `read` or
// `last` must not appear here.
for (const { node_id: id } of cutOff) assert.ok(mayEnd.includes(String(id)), "What only reads goes on.");
