import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import type { Page } from "playwright-core";
import { WORKER_COMMAND } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { report } from "../report.ts";

/** By what their command lines hold. */
const ROLES = { host: "host/main.js", worker: WORKER_COMMAND, "agent runtime": "agentic-cli" };

/** Twelve status polls and thirty health checks. */
const MEASURE_MS = 60_000;

const ticksPerSecond = () => Number(execFileSync("getconf", ["CLK_TCK"], { encoding: "utf8" }));

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

/** The fields after the command's name, which may itself hold blanks. */
export const statusOf = (pid: number) =>
  readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)?.split(" ") ?? [];

/** User and system time, by process, of all that this one has started, with their children that have ended. */
export function descendantTicks(): Map<number, number> {
  const processes = readdirSync("/proc")
    .map(Number)
    .filter(Number.isInteger)
    .flatMap((pid) => {
      try {
        return [{ pid, status: statusOf(pid).map(Number) }];
      } catch {
        // It has just ended.
        return [];
      }
    });
  const ticks = new Map<number, number>();
  const parents = [process.pid];
  for (const parent of parents) {
    for (const { pid, status } of processes.filter((each) => each.status[1] === parent)) {
      parents.push(pid);
      ticks.set(pid, sum(status.slice(11, 15)));
    }
  }
  return ticks;
}

function roleOf(pid: number): string {
  const commandLine = readFileSync(`/proc/${pid}/cmdline`, "utf8");
  return Object.entries(ROLES).find(([, mark]) => commandLine.includes(mark))?.[0] ?? "browser";
}

/**
 * The memory of all that this process has started, in MB. A shared page counts in equal parts for every process
 * that maps it, so another browser on the machine makes the figure smaller.
 */
export function descendantMegabytes(): number {
  const kilobytes = [...descendantTicks().keys()].map((pid) => {
    const mappings = readFileSync(`/proc/${pid}/smaps_rollup`, "utf8");
    return Number(/^Pss:\s+(\d+)/m.exec(mappings)?.[1] ?? 0);
  });
  return sum(kilobytes) / 1024;
}

/** What this process's own descendants use over a while, in percent of one core. */
export async function idleShare(durationMs = MEASURE_MS): Promise<number> {
  const total = () => sum([...descendantTicks().values()]);
  const before = total();
  await delay(durationMs);
  return ((total() - before) / ticksPerSecond() / (durationMs / 1000)) * 100;
}

/**
 * What the application that this process has started uses over a while, in percent of one core: host, worker,
 * agent runtime and every process of the browser. The control plane runs in this process. Linux only.
 */
export async function reportIdleApplication(
  what: string,
  durationMs = MEASURE_MS,
  limit = 1,
): Promise<number> {
  const rate = ticksPerSecond();
  const share = (ticks: number) => (100 * ticks) / rate / (durationMs / 1000);
  const before = descendantTicks();
  await delay(durationMs);
  const after = descendantTicks();
  const byRole = Map.groupBy(after.keys(), roleOf);
  if (!byRole.has("worker")) throw new Error("The host program's worker is not running");
  // A process that has ended meanwhile is now counted, whole, in its parent's time.
  const used = share(sum([...after.values()]) - sum([...before.values()]));
  report(what, used, "% of a core", limit);
  const parts = [...byRole].map(
    ([role, pids]) =>
      `${role} ${share(sum(pids.map((pid) => (after.get(pid) ?? 0) - (before.get(pid) ?? 0)))).toFixed(2)}`,
  );
  console.log(`       ${parts.join(", ")}`);
  return used;
}

/** The application is idle a minute after its last work; before, it still does what that has put off. */
export async function untilIdle(page: Page, lastWork: string): Promise<void> {
  // The page would go on reporting its requests to the test driver.
  await page.context().browser()?.close();
  await reportIdleApplication(`the first minute after ${lastWork}`, MEASURE_MS, Infinity);
}
