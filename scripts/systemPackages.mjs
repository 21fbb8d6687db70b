// Installs what the system lacks with its package manager. Plain JavaScript without dependencies, as in setup.mjs.
import { spawnSync } from "node:child_process";
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { during, run } from "./processes.mjs";

const LOCK_RETRY_MS = 1000;
/** Of what a failed installation printed, whose reasons come last. */
const SHOWN_LINES = 5;
/** Remembers that the user was asked for a password. */
const asked = fileURLToPath(new URL("../builds/.asked", import.meta.url));

let hasNewLists = false;

export const succeeds = (/** @type {string} */ command, /** @type {string[]} */ ...options) =>
  spawnSync(command, options).status === 0;

/**
 * If this start is interrupted, the package manager still finishes the package at hand. Printing to a pipe that is
 * gone would kill it there, and then it refuses its next work.
 */
async function runToEnd(/** @type {readonly string[]} */ command) {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-setup-"));
  const file = path.join(folder, "output");
  const printed = openSync(file, "w");
  const { ok } = await run(["sh", "-c", 'trap "" INT HUP; exec "$@"', "sh", ...command], {
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive", LC_ALL: "C" },
    stdio: ["ignore", printed, printed],
  });
  closeSync(printed);
  const output = readFileSync(file, "utf8");
  rmSync(folder, { recursive: true });
  return { ok, output };
}

/**
 * @param {readonly string[]} prefix
 * @param {readonly string[]} command
 * @param {(title: string) => void} say
 * @returns {Promise<void>}
 */
async function apt(prefix, command, say) {
  const { ok, output } = await runToEnd([...prefix, "apt-get", "-qq", ...command]);
  if (ok) return;
  // The system's updates hold it, or what an interrupted start has left running.
  if (/Could not get lock/.test(output)) {
    say("Waiting for the system's package manager, which is busy");
    await new Promise((resolve) => setTimeout(resolve, LOCK_RETRY_MS));
    return apt(prefix, command, say);
  }
  const finish = ["dpkg", "--configure", "-a"];
  if (output.includes(finish.join(" ")) && (await runToEnd([...prefix, ...finish])).ok) {
    return apt(prefix, command, say);
  }
  console.error(`\n${output.trim().split("\n").slice(-SHOWN_LINES).join("\n")}`);
}

/** What to put before a command that installs something; nothing if this user may not. */
async function authorise(/** @type {string} */ packages, /** @type {boolean} */ isOptional) {
  if (process.getuid?.() === 0) return [];
  const sudo = ["sudo", "-n"];
  if (succeeds("sudo", "-n", "true")) return sudo;
  if (!process.stdin.isTTY || !succeeds("sudo", "--version") || (isOptional && existsSync(asked))) {
    return undefined;
  }
  mkdirSync(path.dirname(asked), { recursive: true });
  writeFileSync(asked, "");
  console.log(`To install ${packages}, the system wants your password.`);
  // Who presses Ctrl+C instead of typing it still reads what to install by hand.
  const ignore = () => undefined;
  process.on("SIGINT", ignore);
  const { ok } = await run(["sudo", "-v"], { stdio: "inherit" });
  process.off("SIGINT", ignore);
  return ok ? sudo : undefined;
}

/**
 * Installs Debian packages if this user may, and returns how it is done by hand; nothing on other systems. For
 * an optional one, the user is asked for a password only once.
 *
 * @param {readonly string[]} packages
 */
export async function installSystemPackages(packages, { isOptional = false } = {}) {
  if (packages.length === 0 || !succeeds("apt-get", "--version")) return undefined;
  const names = packages.join(" ");
  const prefix = await authorise(names, isOptional);
  if (prefix) {
    const title = `Installing ${names}`;
    await during(title, async (say) => {
      if (!hasNewLists) await apt(prefix, ["update"], say);
      hasNewLists = true;
      say(title);
      // Not every distribution has them all.
      const known = packages.filter((name) => succeeds("apt-cache", "show", name));
      await apt(prefix, ["install", "-y", "--no-install-recommends", ...known], say);
    });
  }
  return `${succeeds("sudo", "--version") ? "sudo " : ""}apt-get install ${names}`;
}
