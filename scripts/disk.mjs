// How much room the checkout's disk has. Plain JavaScript without dependencies, as in setup.mjs.
import { spawnSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)));
/** With less, a program fails for want of space. */
const FULL_MB = 20;
const LOOK_INTERVAL_MS = 500;

export const DISK_IS_FULL = "The disk is full. Make room and start again.";

/** For this user; endless where the system doesn't tell. */
export function freeMegabytes() {
  // Since Node 18.15.
  if (fs.statfsSync) {
    const { blocks, bavail, bsize } = fs.statfsSync(root);
    return blocks > 0 ? (bavail * bsize) / 1e6 : Infinity;
  }
  const { stdout } = spawnSync("df", ["-Pk", root], { encoding: "utf8" });
  const [, available] = / (\d+) +\d+% /.exec(stdout ?? "") ?? [];
  return available === undefined ? Infinity : (Number(available) * 1024) / 1e6;
}

/**
 * Ends the work once the disk is full: some programs then try on for minutes, and others leave files cut short
 * and report success.
 *
 * @template Result
 * @param {(signal: AbortSignal) => Promise<Result>} work
 */
export async function whileThereIsRoom(work) {
  const full = new AbortController();
  const look = () => {
    if (freeMegabytes() < FULL_MB) full.abort();
  };
  const watch = setInterval(look, LOOK_INTERVAL_MS);
  try {
    const result = await work(full.signal);
    look();
    return { result, isFull: full.signal.aborted };
  } finally {
    clearInterval(watch);
  }
}
