/*
 * Deletes component directories that neither current.json nor previous.json refers to. The
 * receipts give the ids to keep, and readIds lists those on disk in the way the layout records
 * them. Without a current receipt nothing is removed.
 */
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { isMissing, readTextIfPresent } from "../../files/readText.ts";
import { installedId, isConsistentReceipt, readInstallationReceipt } from "./receipts.ts";
import {
  componentNames,
  componentPath,
  componentPathMatches,
  componentsDirectory,
  defaultComponentLayout,
  isDigest,
  type ComponentLayout,
} from "./storage.ts";

const MARKER = /^[0-9a-f]{16}\.id$/;

async function readIds(directory: string, layout: ComponentLayout): Promise<string[]> {
  const names = await readdir(directory).catch((failure) => {
    if (isMissing(failure)) return [];
    throw failure;
  });
  // In this layout the directory names are the ids; otherwise a marker file holds the full id.
  if (layout === "legacy") return names.filter(isDigest);
  const markers = names.filter((name) => MARKER.test(name));
  const ids = await Promise.all(markers.map((name) => readFile(path.join(directory, name), "utf8")));
  // Accepts a marker only if its name is the first 16 characters of the id inside.
  return ids.filter((id, index) => isDigest(id) && markers[index] === `${id.slice(0, 16)}.id`);
}

/** Removes the components that neither the active installation nor the one before it needs. */
export async function collectUnusedComponents(home: string, layout = defaultComponentLayout): Promise<void> {
  const current = await readInstallationReceipt(home);
  if (!current) return;
  const previous = parseJson((await readTextIfPresent(path.join(home, "previous.json"))) ?? "");
  // An absent or inconsistent previous receipt protects nothing.
  const retained = isConsistentReceipt(previous) ? [current, previous] : [current];
  for (const name of componentNames) {
    const kept = retained.map((receipt) => installedId(receipt, name));
    for (const id of await readIds(componentsDirectory(home, name, layout), layout)) {
      if (kept.includes(id) || !(await componentPathMatches(home, name, id, layout))) continue;
      const directory = componentPath(home, name, id, layout);
      await rm(directory, { recursive: true, force: true, maxRetries: 5 });
      // The marker goes after its directory, so a cleanup stopped in between still lists the id
      // next time.
      if (layout !== "legacy") await rm(`${directory}.id`, { force: true });
    }
  }
}
