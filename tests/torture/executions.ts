/**
 * `npm run node -- tests/torture/executions.ts [EXECUTIONS] [SEED]`: the worker, the host and the control
 * plane are killed in rotation at random moments. The worker must come back, each execution must reach
 * exactly one final state, no replaced lease may have left anything behind, and no process may be left.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposableSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import {
  startScriptedProvider,
  type ChatRequest,
  type Reply,
} from "../../platform/agent-runtime/testing/scriptedProvider.ts";
import { createControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { executionQueue } from "../../platform/control-plane/executions/services.ts";
import { contentPath } from "../../platform/control-plane/files/contentStore.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import { processesWith } from "../support/application.ts";
import { openExecutions, workerPids } from "../support/executions.ts";
import { startSignedInApplication } from "../support/signedInApplication.ts";
import { connectProvider, until } from "../support/workbench.ts";

/**
 * The rotation follows this order.
 */
const VICTIMS = ["worker", "server", "host"] as const;
const SERVER = path.resolve(import.meta.dirname, "../../dist/control-plane/main.js");
/**
 * Slows each answer of the model. An execution asks at least twice, for the tool call and for the
 * end, so it lasts a second or more and a kill can hit it midway.
 */
const STEP_MS = 500;
const MAX_KILL_DELAY_MS = 3000;
/** A dead host's leases have to run out, and the supervisor backs off between restarts. */
const RECOVERY_MS = 180_000;

/** Writes the name of its folder, which holds the fencing token, into a file. */
async function script({ messages }: ChatRequest): Promise<Reply> {
  await delay(STEP_MS);
  // The script keeps no state of its own. A tool result in the messages means that the file was
  // written, which also holds when an execution starts over with a new conversation.
  if (messages.some(({ role }) => role === "tool")) return "Done.";
  // Finds the execution's id and its token in the first message: a path with "<id>/2/workspace"
  // gives "<id>/2". The lookahead leaves out the last part.
  const [folder] = /[\da-f-]{36}\/\d+(?=\/workspace)/.exec(messages[0]?.content ?? "") ?? [];
  return { tool: "write_file", input: { path: "result.txt", content: folder } };
}

const [count = 50, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${count} executions, seed ${seed}`);
const { below } = createRandom(seed);

// Disposes in reverse order: the database is closed and the server killed first, then the
// application and the provider end, and the folder goes last.
await using resources = new AsyncDisposableStack();
const dataRoot = resources.use(mkdtempDisposableSync(path.join(tmpdir(), "corvane-torture-"))).path;
const provider = resources.use(await startScriptedProvider(script));
const app = resources.use(await startSignedInApplication({ dataRoot }));
await connectProvider(app, provider);
const { enqueue } = await openExecutions(app);
const ids = Array.from({ length: count }, (_, index) => enqueue(`Task number ${index}`));

// From here on the control plane is a process that can be killed, and this one only reads its database.
const { port } = new URL(app.plane.baseUrl());
// The port and the data folder must be free before the spawned server takes them.
await app.plane.close();
const startServer = () =>
  spawn(process.execPath, [SERVER, "--data", dataRoot, "--port", port], {
    stdio: ["pipe", "ignore", "inherit"],
  });
let server = startServer();
// Reads the variable only when it runs, so it kills the latest server and not the first.
resources.defer(() => void server.kill("SIGKILL"));
/**
 * This plane does not listen; it gives access to the same database, which is why only the database
 * is closed at the end.
 */
const plane = resources.adopt(createControlPlane({ dataRoot }), ({ database }) => database.close());
const queue = plane.service(executionQueue);
const records = () => queue.list({ workspaceId: app.workspace.id });
const isDone = () => records().every(({ state }) => isTerminalExecutionState(state));
const agents = () => processesWith(`acp --cwd ${app.instance.folder}`);
/**
 * A noted pid counts only if a running process with this marker has it, so dead workers and reused
 * numbers drop out.
 */
const liveWorkers = () =>
  workerPids(app).filter((pid) => processesWith("__corvane_desktop_runtime").includes(pid));

async function kill(victim: (typeof VICTIMS)[number]): Promise<void> {
  if (victim === "worker") return liveWorkers().forEach((pid) => process.kill(pid, "SIGKILL"));
  if (victim === "server") {
    server.kill("SIGKILL");
    await once(server, "exit");
    // The server stays away for a random time, so that the host and the worker have to cope
    // without it.
    await delay(below(MAX_KILL_DELAY_MS));
    server = startServer();
    return;
  }
  await app.quit("SIGKILL");
  // Checked before the restart, since afterwards a leftover could not be told from a new process.
  await until(
    "nothing outlives the host",
    () => liveWorkers().length + app.instance.leftovers().length === 0,
  );
  await app.restart();
}

let kills = 0;
while (!isDone()) {
  const since = Date.now();
  const succeeded = () => records().filter(({ state }) => state === "SUCCEEDED").length;
  const before = succeeded();
  // One more success, or the end of all work, is required before the next kill. This proves
  // recovery and keeps the rotation from starving the executions.
  await until("the worker works again", () => isDone() || succeeded() > before, RECOVERY_MS);
  const victim = VICTIMS[kills++ % VICTIMS.length] ?? "worker";
  console.log(`${succeeded()} done after ${Date.now() - since} ms; killing the ${victim}`);
  await delay(below(MAX_KILL_DELAY_MS / 3));
  await kill(victim);
  await delay(STEP_MS);
}

for (const id of ids) {
  const { state, fencingToken, failureCode, logVersion } = queue.find(id) ?? assert.fail();
  // The events must hold one final state, the same as in the queue. A second one, even an equal
  // one, makes the list longer and fails.
  const finalStates = plane.sql.all`SELECT envelope ->> '$.payload.state' AS state FROM events
    WHERE envelope ->> 'aggregateId' = ${id}`.filter((row) =>
    isTerminalExecutionState(row["state"] as string),
  );
  assert.deepEqual(
    finalStates.map((row) => row["state"]),
    [state],
  );
  // A message stored twice or lost makes the number of rows differ from the version of the log.
  assert.equal(plane.sql.all`SELECT seq FROM execution_messages WHERE attempt_id = ${id}`.length, logVersion);
  // Being killed too often is the only accepted reason not to succeed.
  if (state !== "SUCCEEDED") assert.equal(failureCode, "EXECUTION_LEASE_LOST");
  else {
    // The file names the folder it was written in. If the execution ended with token 3, it must
    // say "<id>/3"; "<id>/2" would come from a replaced lease. There must be exactly one file.
    const delivered = queue.result(id).files.map((file) => readFileSync(contentPath(plane, file.id), "utf8"));
    assert.deepEqual(delivered, [`${id}/${fencingToken}`]);
  }
}
await app.quit();
await until("no process is left", () => liveWorkers().length + agents().length === 0);
/**
 * A token above 1 means that the execution was leased again after its first lease.
 */
const restarted = records().filter(({ fencingToken }) => fencingToken > 1).length;
console.log({ kills, restarted, failed: records().filter(({ state }) => state !== "SUCCEEDED").length });
