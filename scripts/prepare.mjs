// Gets the checkout ready to run. Plain JavaScript without dependencies, as in setup.mjs.
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { buildIfChanged, builds } from "./builds.mjs";
import { installBrowser, installPackages } from "./setup.mjs";

const mark = path.join(builds, ".preparing");
/** By then another program can have the number of a process that was killed. */
const STALE_LOCK_MS = 10 * 60_000;
const POLL_INTERVAL_MS = 200;

/** Whether this process is the one that prepares. The mark of one that was killed counts for nothing. */
function takeTurn() {
  try {
    mkdirSync(path.dirname(mark), { recursive: true });
    writeFileSync(mark, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    // Where nothing can be written, nothing has to wait.
    if (/** @type {NodeJS.ErrnoException} */ (error).code !== "EEXIST") return true;
  }
  try {
    const owner = Number(readFileSync(mark, "utf8"));
    process.kill(owner, 0);
    // In a container, the next start often has the number of the one that was killed.
    if (owner !== process.pid && Date.now() - statSync(mark).mtimeMs < STALE_LOCK_MS) return false;
  } catch {
    // Its process is gone.
  }
  rmSync(mark, { force: true });
  return false;
}

/** Starts that come at the same time install and build one after the other, and so only once. */
function inTurn(/** @type {() => void} */ work) {
  for (let polls = 0; !takeTurn(); polls += 1) {
    if (polls === 5) console.log("Another start is getting things ready …");
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, POLL_INTERVAL_MS);
  }
  try {
    work();
  } finally {
    rmSync(mark, { force: true });
  }
}

/** Throws what to tell the user. */
export const prepare = () =>
  inTurn(() => {
    installPackages();
    installBrowser();
    buildIfChanged();
  });

/** For a program that can do nothing before. */
export function prepareOrExit({ build = true } = {}) {
  try {
    if (build) prepare();
    else inTurn(installPackages);
  } catch (failure) {
    console.error(/** @type {Error} */ (failure).message);
    process.exit(1);
  }
}
