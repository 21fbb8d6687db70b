/*
 * Builds only if the sources differ from those of the last successful build. A hash of their
 * metadata is compared with the one stored in dist/.sources; if they differ, build.ts runs in a
 * child process, and the new hash is stored once that has succeeded, so a failed build is tried
 * again.
 */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { node, root } from "./setup.mjs";

const sources = ["src", "shared", "platform", "resources", "scripts", "package-lock.json", "vite.config.ts"];
const stamp = path.join(root, "dist", ".sources");

/** Names, sizes and times of all sources: cheaper than their contents, and enough. */
function fingerprint() {
  const hash = createHash("sha256");
  const visit = (/** @type {string} */ file) => {
    const status = statSync(file);
    if (status.isDirectory()) {
      // Sorted, because the order in which files are visited changes the hash.
      for (const name of readdirSync(file).sort()) visit(path.join(file, name));
    } else hash.update(`${file}\0${status.size}\0${status.mtimeMs}\n`);
  };
  for (const name of sources) visit(path.join(root, name));
  return hash.digest("hex");
}

export function buildIfChanged() {
  // Taken before the build, so that an edit made during it leads to another build next time.
  const wanted = fingerprint();
  try {
    if (readFileSync(stamp, "utf8") === wanted) return;
  } catch {
    // Never built.
  }
  const result = spawnSync(node, [path.join(root, "scripts", "build.ts")], { cwd: root, stdio: "inherit" });
  if (result.status !== 0) throw new Error("The sources can't be built.");
  writeFileSync(stamp, wanted);
}
