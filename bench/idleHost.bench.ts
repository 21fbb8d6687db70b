/** What heartbeats, health checks and the waiting worker cost while nobody works. Reads Linux's process table. */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { WORKER_HEALTH_FILE, workerHealth } from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { readJsonFile } from "../src/host/hostProgram/files.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { report } from "./report.ts";

const SETTLE_MS = 10_000;
/** Two heartbeats and thirty health checks. */
const MEASURE_MS = 60_000;

if (process.platform !== "linux") {
  console.log("skipped: needs /proc");
  process.exit(0);
}

/** The fields after the command's name, which may itself hold blanks. */
const statusOf = (pid: number) =>
  readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)?.split(" ") ?? [];

/** User and system time of a process and of its children that have ended. */
const ticksOf = (pid: number) =>
  statusOf(pid)
    .slice(11, 15)
    .reduce((sum, ticks) => sum + Number(ticks), 0);

await using app = await startSignedInApplication();
await delay(SETTLE_MS);
const healthFile = path.join(app.instance.userData, "runtime-host/embedded-task-runtime", WORKER_HEALTH_FILE);
const worker = await readJsonFile(healthFile, workerHealth);
if (worker?.state !== "READY") throw new Error("The host program's worker is not running");

const processes = [worker.pid, Number(statusOf(worker.pid)[1])];
const totalTicks = () => processes.reduce((sum, pid) => sum + ticksOf(pid), 0);
const ticksPerSecond = Number(execFileSync("getconf", ["CLK_TCK"], { encoding: "utf8" }));
const before = totalTicks();
await delay(MEASURE_MS);
const share = (totalTicks() - before) / ticksPerSecond / (MEASURE_MS / 1000);
report("idle host process and worker", share * 100, "% of a core", 1);
