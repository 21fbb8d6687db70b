/*
 * Puts component directories in their final place and tells whether one is already there. A new
 * directory is made complete and verified in a temporary place first, and replaceDirectory then
 * moves it to its target. importBundledEngine goes this way from an engine package, while
 * isInstalled joins the test of the path with that of the content.
 */
import { randomUUID } from "node:crypto";
import { rm, statfs } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import {
  copyVerifiedComponent,
  fileDigest,
  inventoryFiles,
  verifyDirectory,
  type ReadOptions,
} from "./inventories.ts";
import { requireValid, type ComponentInventory, type EnginePackage } from "./records.ts";
import {
  claimComponentPath,
  componentPath,
  componentPathMatches,
  defaultComponentLayout,
  statusIfPresent,
  type ComponentLayout,
  type ComponentName,
} from "./storage.ts";

/**
 * A reserve of 256 MiB that must stay free beyond what is going to be written.
 */
const FREE_BYTES = 256 * 2 ** 20;

/** Counts what this user may still write. */
export async function requireDiskSpace(home: string, bytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(home);
  // Exactly enough passes. With blocks of 4096 bytes and 100 MiB to write, 356 MiB are needed,
  // which is 91136 blocks.
  if (bavail * bsize < FREE_BYTES + bytes) throw new Error("DESENSITIZATION_DISK_SPACE_REQUIRED");
}

/** Whole or not at all: removing the old directory in place could leave half of it behind a kill. */
export async function replaceDirectory(staged: string, target: string, temporary: string): Promise<void> {
  if (await statusIfPresent(target)) {
    const old = path.join(temporary, `old-${randomUUID()}`);
    // A directory can't be renamed onto one that has content, so the old one leaves first. A kill
    // between the two moves leaves the target absent, which isInstalled reports as not installed.
    await moveWhenFree(target, old);
    await moveWhenFree(staged, target);
    await rm(old, { recursive: true, force: true, maxRetries: 5 });
  } else {
    await moveWhenFree(staged, target);
  }
}

/** Whether the component is there and whole. */
export const isInstalled = async (
  home: string,
  name: ComponentName,
  id: string,
  inventory: ComponentInventory,
  layout: ComponentLayout,
  options?: ReadOptions,
): Promise<boolean> =>
  (await componentPathMatches(home, name, id, layout)) &&
  verifyDirectory(componentPath(home, name, id, layout), inventory, options);

/** Installs an engine package as the engine component. */
export async function importBundledEngine(
  home: string,
  { directory, manifest: { id, inventory } }: EnginePackage,
  temporary: string,
  signal?: AbortSignal,
  layout = defaultComponentLayout,
): Promise<void> {
  const target = await claimComponentPath(home, "engine", id, layout);
  const files = new Set(await inventoryFiles(directory, "", signal));
  // delete gives true only if engine.json was there, so this demands the manifest and also takes
  // it out of the count: 41 files leave 40, which must match 40 inventory entries.
  requireValid(files.delete("engine.json") && files.size === Object.keys(inventory).length);
  for (const [name, { sha256, bytes }] of Object.entries(inventory)) {
    requireValid(files.has(name));
    if ((await fileDigest(path.join(directory, name), signal, bytes)) !== sha256) {
      throw new Error("DESENSITIZATION_CHECKSUM_INVALID");
    }
  }
  const staged = path.join(temporary, "engine");
  await copyVerifiedComponent(directory, staged, inventory, signal);
  // A target that is already whole stays untouched, and the staged copy is left in the temporary
  // directory.
  if (!(await verifyDirectory(target, inventory, { signal }))) {
    await replaceDirectory(staged, target, temporary);
  }
}
