// Each build has a folder of its own below `builds`, so that what is running keeps its files; `dist` is a link
// to the newest.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { whileThereIsRoom } from "./disk.mjs";
import { during, run } from "./processes.mjs";
import { node, root } from "./setup.mjs";

const sources = ["src", "shared", "platform", "resources", "scripts", "package-lock.json", "vite.config.ts"];
export const builds = path.join(root, "builds");
const dist = path.join(root, "dist");

/** Programs that are started from here stay the same, whatever is built later. */
export const newestBuild = () => realpathSync(dist);

/** Names, sizes and times of all sources: cheaper than their contents, and enough. */
function fingerprint() {
  const hash = createHash("sha256");
  const visit = (/** @type {string} */ file) => {
    const status = statSync(file);
    if (status.isDirectory()) {
      for (const name of readdirSync(file).sort()) visit(path.join(file, name));
    } else hash.update(`${file}\0${status.size}\0${status.mtimeMs}\n`);
  };
  for (const name of sources) visit(path.join(root, name));
  return hash.digest("hex");
}

/** Of all processes; nothing where the system doesn't tell. */
function commandLines() {
  if (process.platform === "linux") {
    return readdirSync("/proc").map((id) => {
      try {
        return readFileSync(`/proc/${id}/cmdline`, "utf8").replaceAll("\0", " ");
      } catch {
        return "";
      }
    });
  }
  const [command, ...options] =
    process.platform === "win32"
      ? ["powershell.exe", "-NoProfile", "-Command", "(Get-CimInstance Win32_Process).CommandLine"]
      : ["ps", "-Awwo", "args="];
  const result = spawnSync(command, options, { encoding: "utf8", maxBuffer: Infinity, windowsHide: true });
  return result.status === 0 ? result.stdout.split("\n") : undefined;
}

function removeUnusedBuilds() {
  const newest = existsSync(dist) ? path.dirname(newestBuild()) : undefined;
  const old = readdirSync(builds)
    .filter((name) => /^\d+$/.test(name))
    .map((name) => path.join(builds, name))
    .filter((build) => build !== newest);
  const running = old.length > 0 ? commandLines() : undefined;
  // What was started through the link can run from any of them.
  if (!running || running.some((line) => line.includes(dist + path.sep))) return;
  for (const build of old) {
    if (running.some((line) => line.includes(build + path.sep))) continue;
    try {
      rmSync(build, { recursive: true, force: true });
    } catch {
      // Windows keeps files that are open. The next start tries again.
    }
  }
}

function showAsNewest(/** @type {string} */ build) {
  let newest = `${dist}.new`;
  rmSync(newest, { force: true });
  try {
    symlinkSync(path.relative(root, build), newest, "junction");
  } catch {
    // Where there are no links, as on many memory sticks, the build itself moves there.
    newest = build;
  }
  const present = lstatSync(dist, { throwIfNoEntry: false });
  // Older versions built into a folder of that name, and Windows puts no link in another's place.
  if (present?.isDirectory()) rmSync(dist, { recursive: true });
  else if (present && process.platform === "win32") unlinkSync(dist);
  renameSync(newest, dist);
}

export async function buildIfChanged() {
  removeUnusedBuilds();
  const wanted = fingerprint();
  const stamp = path.join(dist, ".sources");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === wanted) return;
  let number = 1;
  while (existsSync(path.join(builds, String(number)))) number += 1;
  const build = path.join(builds, String(number), "dist");
  mkdirSync(build, { recursive: true });
  const program = path.join(root, "scripts", "build.ts");
  // Tests and some users set it to what makes React slow.
  const env = { ...process.env, NODE_ENV: "production" };
  const { result, shortage } = await during("Building the application", () =>
    whileThereIsRoom((signal) => run([node, program, build], { cwd: root, env, signal })),
  );
  if (result.output && !shortage) console.error(result.output.trim());
  if (shortage || !result.ok) {
    rmSync(path.dirname(build), { recursive: true, force: true });
    throw new Error(shortage ?? "The sources can't be built.");
  }
  writeFileSync(path.join(build, ".sources"), wanted);
  showAsNewest(build);
  removeUnusedBuilds();
}
