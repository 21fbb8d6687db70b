// One process of a checkout at a time. Plain JavaScript without dependencies, as in setup.mjs.
import { mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";

const POLL_INTERVAL_MS = 200;
const BEAT_INTERVAL_MS = 1000;
/** Counted in polls, which stop while the computer sleeps, as the beats do. */
const MAX_SILENT_POLLS = 300;

/** Whether this process has the mark now. */
function take(/** @type {string} */ mark) {
  try {
    mkdirSync(path.dirname(mark), { recursive: true });
    writeFileSync(mark, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    // Where nothing can be written, nothing has to wait.
    return /** @type {NodeJS.ErrnoException} */ (error).code !== "EEXIST";
  }
}

/** Changes for as long as the mark's process lives; nothing once it is gone. */
function signOfLife(/** @type {string} */ mark) {
  try {
    const owner = Number(readFileSync(mark, "utf8"));
    // In a container, the next start often has the number of the one that was killed.
    if (owner === process.pid) return undefined;
    process.kill(owner, 0);
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code === "ESRCH") return undefined;
  }
  return statSync(mark, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/**
 * Whoever comes at the same time waits, however long the work takes. The mark of a process that was killed
 * holds nobody up, even if another program has got its number.
 *
 * @param {string} mark
 * @param {() => Promise<unknown> | void} work
 */
export async function inTurn(mark, work) {
  let seen = 0;
  let silentPolls = 0;
  for (let polls = 0; !take(mark); polls += 1) {
    const sign = signOfLife(mark);
    silentPolls = sign === seen ? silentPolls + 1 : 0;
    if (sign === undefined || silentPolls === MAX_SILENT_POLLS) rmSync(mark, { force: true });
    else seen = sign;
    if (polls === 5) console.log("Another start is getting things ready …");
    await new Promise((resolve) => setTimeout(resolve, POLL_INTERVAL_MS));
  }
  const beat = setInterval(() => {
    const now = new Date();
    try {
      utimesSync(mark, now, now);
    } catch {
      // Somebody has cleaned up.
    }
  }, BEAT_INTERVAL_MS);
  try {
    await work();
  } finally {
    clearInterval(beat);
    rmSync(mark, { force: true });
  }
}
