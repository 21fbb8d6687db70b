/** How much the run engine costs: beside bare commits, beside waiting, and with a long history. */
import { createServer } from "node:http";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { DatabaseSync } from "node:sqlite";
import { tmpdir } from "node:os";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import {
  createFlows,
  graphOf,
  settled,
} from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { median, report } from "./report.ts";

const ROUNDS = 15;
const NODES = 100;
const WAITING_RUNS = 50;
const SLOW_MS = 2000;

/**
 * Answers after 2 seconds without using the processor in between, so runs that call it do little
 * but wait. Port 0 lets the system choose a free one.
 */
const slow = createServer((_request, response) => setTimeout(() => response.end("{}"), SLOW_MS)).listen(
  0,
  "127.0.0.1",
);
await new Promise((resolve) => slow.once("listening", resolve));
const host = `127.0.0.1:${(slow.address() as AddressInfo).port}`;
// Needs the port, which is known only once the server listens, and is set before the control plane
// starts in this same process.
process.env["CORVANE_ORCHESTRATION_LOCAL_HOSTS"] = host;

const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
const plane = await startControlPlane({ dataRoot });
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
const { accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
const flows = createFlows(client, { tenantId, workspaceId, accessToken });

/**
 * `rounds` is lowered for actions that take seconds and raised for the quick page loads.
 */
async function time(action: () => unknown, rounds = ROUNDS): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    const start = performance.now();
    await action();
    times.push(performance.now() - start);
  }
  return median(times);
}

const steps = Array.from({ length: NODES }, (_, index) => `node${index}`);
/**
 * A chain of 100 nodes: the first starts the run and the others return fixed data, so the time is
 * the engine's own and not that of outside work.
 */
const mocks = await flows.draw(
  graphOf(
    Object.fromEntries(
      steps.map((name, index) => [name, index === 0 ? ["start"] : ["mock-data", { data: { index } }]]),
    ),
    steps.slice(1).map((name, index) => [steps[index] ?? "", name]),
  ),
);
/**
 * The id of the run started most recently. The rows for the bare commits are read by it, and later
 * the long history is copied from it.
 */
let last = "";
const run = async (flow: string) => {
  const { id } = await flows.start(flow);
  last = id;
  await settled(plane, id);
};
// One run before the timing, to warm up the code.
await run(mocks);
const ofRun = await time(() => run(mocks));

const rows = plane.sql
  .all`SELECT node_id, attempt, record, content FROM orchestration_node_runs WHERE run_id = ${last}`;
/**
 * Lies in the same folder as the control plane's data, so both write to the same disk.
 */
const bare = new DatabaseSync(path.join(dataRoot, "bare.sqlite"));
bare.exec(
  "PRAGMA journal_mode = WAL; CREATE TABLE records (id INTEGER PRIMARY KEY, record TEXT, content TEXT) STRICT",
);
const insert = bare.prepare("INSERT INTO records (record, content) VALUES (?, ?)");
/**
 * Writes 200 records, two for each node, with a transaction for each, taking real records in turn
 * so that their size is that of a run. Putting all in one transaction would hide the cost of
 * committing.
 */
const ofCommits = await time(() => {
  for (let index = 0; index < 2 * NODES; index += 1) {
    const row = rows[index % rows.length];
    bare.exec("BEGIN IMMEDIATE");
    insert.run(row?.["record"] as string, row?.["content"] as string);
    bare.exec("COMMIT");
  }
});
bare.close();
report(`a run of ${NODES} nodes with mock data`, ofRun, "ms", 2 * ofCommits);

const waits = await flows.draw(
  graphOf({ begin: ["start"], call: ["http-request", { url: `http://${host}/` }] }, [["begin", "call"]]),
);
/**
 * Three rounds are enough, as a round lasts at least 2 seconds.
 */
const ofOne = await time(() => run(waits), 3);
/**
 * Starts all 50 at once. One after another they would take at least 100 seconds, so staying within
 * one and a half times a single run shows that waiting runs don't hold each other up.
 */
const ofMany = await time(() => Promise.all(Array.from({ length: WAITING_RUNS }, () => run(waits))), 3);

report(`${WAITING_RUNS} runs that wait for a slow server`, ofMany, "ms", 1.5 * ofOne);

const page = () =>
  client.loadOrchestrationWorkspaceRunPage(tenantId, workspaceId, { page: 1, pageSize: 20 }, accessToken);
/**
 * Copies the last run under new ids, with empty content, which is far quicker than running 9,999
 * flows. One transaction for all spares a commit for each row.
 */
const fill = (total: number) =>
  plane.transaction(() => {
    for (let index = 0; index < total; index += 1)
      plane.sql.run`
        INSERT INTO orchestration_runs (id, workspace_id, orchestration_id, status, is_live, record, content)
        SELECT ${crypto.randomUUID()}, workspace_id, orchestration_id, status, is_live, record, ''
        FROM orchestration_runs WHERE id = ${last}`;
  });
const count = () => Number(plane.sql.get`SELECT count(*) AS runs FROM orchestration_runs`?.["runs"]);
// Leaves a single run, so adding 99 makes 100, and adding 9,900 later makes 10,000. The page of 20
// is full in both cases, and only the length of the history differs.
plane.sql.run`DELETE FROM orchestration_runs WHERE id <> ${last}`;
fill(99);
// Fifty loads that aren't counted, here and after the second filling, so both medians are taken
// from warm code.
await time(page, 50);
const ofFew = await time(page, 100);
fill(9900);
// The name of the result promises this number, so a wrong count stops the benchmark.
if (count() !== 10_000) throw new Error(`${count()} runs.`);
await time(page, 50);
const ofAll = await time(page, 100);

report("the first page of 10,000 runs", ofAll, "ms", 2 * ofFew);
// The control plane has its database in `dataRoot`, so it is closed before the folder is removed.
await plane.close();
slow.close();
rmSync(dataRoot, { recursive: true, force: true });
