import path from "node:path";
import type { InstallerContext } from "./context.ts";
import { getInventory, verifyDirectory } from "./inventories.ts";
import { installedId, readInstallationReceipt } from "./receipts.ts";
import type { ComponentInventory } from "./records.ts";
import { componentNames, componentPath, statusIfPresent } from "./storage.ts";

/** Costs some milliseconds for thousands of files, and finds what was removed or cut off. */
async function hasAllFiles(root: string, inventory: ComponentInventory): Promise<boolean> {
  for (const [name, { bytes }] of Object.entries(inventory)) {
    if ((await statusIfPresent(path.join(root, name)))?.size !== bytes) return false;
  }
  return true;
}

/** Whether files of the active installation are damaged, as far as their sizes show it or by their content. */
export async function isDamaged(
  { home, options: { legacyHome, policy } }: InstallerContext,
  byContent: boolean,
): Promise<boolean> {
  const receipt = await readInstallationReceipt(home);
  if (!receipt) return false;
  const { engine, release } = receipt;
  for (const name of componentNames) {
    const component = release.components[name];
    const inventory =
      name === "engine" && engine
        ? engine.inventory
        : component && (await getInventory(component, { home, legacyHome, policy, offline: true }));
    if (!inventory) continue;
    const root = componentPath(home, name, installedId(receipt, name) ?? "");
    if (!(await (byContent ? verifyDirectory : hasAllFiles)(root, inventory))) return true;
  }
  return false;
}
