import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";

/** The fields after the command's name, which may itself hold blanks. */
export const statusOf = (pid: number) =>
  readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)?.split(" ") ?? [];

/** User and system time of a process and of its children that have ended. */
const ticksOf = (pid: number) =>
  statusOf(pid)
    .slice(11, 15)
    .reduce((sum, ticks) => sum + Number(ticks), 0);

/** What these processes use together over a while, in percent of one core. Linux only. */
export async function processorShare(processes: readonly number[], durationMs: number): Promise<number> {
  const totalTicks = () => processes.reduce((sum, pid) => sum + ticksOf(pid), 0);
  const ticksPerSecond = Number(execFileSync("getconf", ["CLK_TCK"], { encoding: "utf8" }));
  const before = totalTicks();
  await delay(durationMs);
  return (100 * (totalTicks() - before)) / ticksPerSecond / (durationMs / 1000);
}
