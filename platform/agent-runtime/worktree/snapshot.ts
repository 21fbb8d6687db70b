import { createHash, hash } from "node:crypto";
import { lstat, readFile, realpath } from "node:fs/promises";
import path from "node:path";
import type { DevelopmentChange } from "@corvane/client-sdk/quickCreate/development.ts";
import {
  isRepositoryPath,
  type DevelopmentPackage,
} from "@corvane/client-sdk/quickCreate/developmentPackage.ts";
import { listTree, listWorkingTree, readBlobs, readHead } from "./git.ts";

/** As Base64, with its lists, this stays below the limit of an attachment. */
const MAX_TOTAL_BYTES = 64 * 1024 * 1024;
const MAX_FILES = 20_000;

type Tree = DevelopmentPackage["workspace"];

const objectIdOf = (bytes: Buffer, commit: string) =>
  createHash(commit.length === 64 ? "sha256" : "sha1")
    .update(`blob ${bytes.length}\0`)
    .update(bytes)
    .digest("hex");

/** Git may have converted the line ends when it checked the file out. */
const differsInLineEnds = (bytes: Buffer, committed: Buffer) =>
  bytes.toString("latin1").replaceAll("\r\n", "\n") === committed.toString("latin1");

/** Disks may ignore case, and macOS how accents and Hangul are put together, which git then changes. */
const comparable = (file: string) => file.normalize().toLowerCase();

/** The commit and the working tree of the repository whose top folder this is. */
export async function takeSnapshot(workspaceRoot: string) {
  const root = await realpath(workspaceRoot);
  const { topLevel, commit } = await readHead(root);
  // Otherwise the files would come from a folder that the user has not picked.
  if ((await realpath(topLevel)) !== root) throw new Error("The folder is not the top of a repository.");
  const [tree, listed] = await Promise.all([listTree(root, commit), listWorkingTree(root)]);
  if (Math.max(tree.length, listed.length) > MAX_FILES) throw new Error("The repository has too many files.");

  const contents = new Map<string, Buffer>();
  const byObjectId = new Map<string, Buffer>();
  const skipped = new Set<string>();
  let totalBytes = 0;
  function reserve(size: number): void {
    totalBytes += size;
    if (totalBytes > MAX_TOTAL_BYTES) throw new Error("The repository is too large.");
  }
  function store(bytes: Buffer): string {
    const sha256 = hash("sha256", bytes);
    contents.set(sha256, bytes);
    return sha256;
  }

  const workspace: Tree = [];
  for (const relative of new Set(listed.toSorted())) {
    const file = path.join(root, relative);
    const status = await lstat(file).catch(() => undefined);
    if (!status) continue;
    // A link, also one on the way to the file, may lead anywhere on this computer.
    if (
      !isRepositoryPath(relative) ||
      !status.isFile() ||
      comparable(await realpath(file)) !== comparable(file)
    ) {
      skipped.add(relative);
      continue;
    }
    reserve(status.size);
    const bytes = await readFile(file);
    byObjectId.set(objectIdOf(bytes, commit), bytes);
    workspace.push({ path: relative, sha256: store(bytes), executable: (status.mode & 0o100) !== 0 });
  }

  const committed = tree.filter((entry) => entry.mode.startsWith("100") && isRepositoryPath(entry.path));
  const missing = new Map(
    committed
      .filter(({ objectId }) => !byObjectId.has(objectId))
      .map(({ objectId, size }) => [objectId, size]),
  );
  for (const size of missing.values()) reserve(size);
  for (const [objectId, bytes] of await readBlobs(root, [...missing.keys()])) byObjectId.set(objectId, bytes);
  const baseline: Tree = committed.map((entry) => ({
    path: entry.path,
    sha256: store(byObjectId.get(entry.objectId) as Buffer),
    executable: entry.mode === "100755",
  }));

  const before = new Map(baseline.map((entry) => [entry.path, entry.sha256]));
  const changes: DevelopmentChange[] = [];
  for (const { path: relative, sha256 } of workspace) {
    const earlier = before.get(relative);
    before.delete(relative);
    if (earlier === undefined) changes.push({ path: relative, kind: "ADDED" });
    else if (
      earlier !== sha256 &&
      !differsInLineEnds(contents.get(sha256) as Buffer, contents.get(earlier) as Buffer)
    ) {
      changes.push({ path: relative, kind: "MODIFIED" });
    }
  }
  for (const relative of before.keys()) changes.push({ path: relative, kind: "DELETED" });

  const revision = hash("sha256", JSON.stringify([commit, workspace]));
  return {
    baseCommit: commit,
    revision,
    baseline,
    workspace,
    contents,
    changes,
    totalBytes,
    skippedCount: skipped.size,
  };
}
