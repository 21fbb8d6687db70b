/** What heartbeats, health checks and the waiting worker cost while nobody works. Reads Linux's process table. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { WORKER_HEALTH_FILE, workerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { readJsonFile } from "../src/host/hostProgram/files.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { report } from "./report.ts";
import { processorShare, statusOf } from "./support/processTime.ts";

const SETTLE_MS = 10_000;
/** Two heartbeats and thirty health checks. */
const MEASURE_MS = 60_000;

// Leaves with code 0, so that a skipped run doesn't count as a failure.
if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

await using app = await startSignedInApplication();
// Lets the work of starting up pass, so that only the idle state is measured.
await delay(SETTLE_MS);
const healthFile = path.join(app.instance.userData, "runtime-host/embedded-task-runtime", WORKER_HEALTH_FILE);
/**
 * The health file names the worker's process. The check below stops the run if there is no ready
 * worker, since the figure would then say nothing.
 */
const worker = await readJsonFile(healthFile, workerHealth);
if (worker?.state !== "READY") throw new Error("The host program's worker is not running");

/**
 * The second entry of the worker's status is the id of the other process that is counted.
 */
const processes = [worker.pid, Number(statusOf(worker.pid)[1])];
report("idle host process and worker", await processorShare(processes, MEASURE_MS), "% of a core", 1);
