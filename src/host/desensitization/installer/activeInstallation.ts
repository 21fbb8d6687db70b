/*
 * Turns a home's receipt into the paths of its installation, or gives undefined where there is no
 * receipt. Each component must be a real directory whose path matches its id, and the Python
 * program, the resources and cli.py must be regular files. A receipt whose parts don't hold up
 * fails requireValid instead of counting as nothing installed.
 */
import path from "node:path";
import type { ComponentInstallation } from "../../../main/desensitization/installer.ts";
import { componentInstallation, installedId, readInstallationReceipt, storageIdentity } from "./receipts.ts";
import { isSameRecord, requireValid } from "./records.ts";
import {
  assertWindowsPathBudget,
  componentNames,
  componentPath,
  componentPathMatches,
  isRealDirectory,
  statusIfPresent,
} from "./storage.ts";

/**
 * What is active, if its parts are there. Runs on every status read, so it looks at no content: installing
 * does.
 */
export async function findActiveInstallation(home: string): Promise<ComponentInstallation | undefined> {
  const receipt = await readInstallationReceipt(home);
  if (!receipt) return undefined;
  const isHere = isSameRecord(receipt.storage, storageIdentity(home));
  // On Windows the storage in the receipt must be that of this home. Elsewhere a difference is let
  // through.
  requireValid(process.platform !== "win32" || isHere);
  const installation = componentInstallation(home, receipt.release, receipt.engine);
  const { directory, python, resources } = installation;
  for (const name of componentNames) {
    const id = installedId(receipt, name) ?? "";
    requireValid(await isRealDirectory(componentPath(home, name, id)));
    requireValid(await componentPathMatches(home, name, id));
  }
  const files = [python, resources, path.join(directory, "cli.py")];
  assertWindowsPathBudget(home, files);
  for (const file of files) requireValid((await statusIfPresent(file))?.isFile() === true);
  return installation;
}
