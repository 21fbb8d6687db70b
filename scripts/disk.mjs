// How much room the checkout's disk has. Plain JavaScript without dependencies, as in setup.mjs.
import { spawnSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)));
/** With less, a program fails for want of space. */
const FULL_MB = 20;
const LOOK_INTERVAL_MS = 500;

/** For this user; endless where the system doesn't tell. */
export function freeMegabytes(folder = root) {
  try {
    // Since Node 18.15.
    if (fs.statfsSync) {
      const { blocks, bavail, bsize } = fs.statfsSync(folder);
      return blocks > 0 ? (bavail * bsize) / 1e6 : Infinity;
    }
  } catch {
    return Infinity;
  }
  const { stdout } = spawnSync("df", ["-Pk", folder], { encoding: "utf8" });
  const [, available] = / (\d+) +\d+% /.exec(stdout ?? "") ?? [];
  return available === undefined ? Infinity : (Number(available) * 1024) / 1e6;
}

/**
 * Ends the work once a disk that it writes to is full, and then says so in `shortage`: some programs try on for
 * minutes, and others leave files cut short and report success.
 *
 * @template Result
 * @param {(signal: AbortSignal) => Promise<Result>} work
 * @param {readonly string[]} [folders]
 */
export async function whileThereIsRoom(work, folders = [root]) {
  const end = new AbortController();
  /** @type {string | undefined} */
  let full;
  const look = () => {
    full ??= folders.find((folder) => freeMegabytes(folder) < FULL_MB);
    if (full !== undefined) end.abort();
  };
  const watch = setInterval(look, LOOK_INTERVAL_MS);
  try {
    const result = await work(end.signal);
    look();
    const shortage = full && `The disk that holds ${full} is full. Make room and start again.`;
    return { result, shortage };
  } finally {
    clearInterval(watch);
  }
}
