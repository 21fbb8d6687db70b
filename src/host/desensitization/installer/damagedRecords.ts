import { randomUUID } from "node:crypto";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { acceptedCatalogPath, readAcceptedCatalog } from "./catalog.ts";
import type { InstallerContext } from "./context.ts";
import { ownErrorCode } from "./errorCodes.ts";
import { releaseInstallLock } from "./installLock.ts";
import { readInstallationReceipt } from "./receipts.ts";
import { readSelection, selectionPath } from "./selection.ts";

/** That it can't be read at the moment is no damage. */
const isDamage = (failure: unknown) => failure instanceof SyntaxError || ownErrorCode(failure) !== undefined;

/**
 * A record with damaged content would keep this computer from ever installing again. Without it, the components
 * that are on disk are found and verified by the next installation.
 */
export async function setDamagedRecordsAside(context: InstallerContext): Promise<boolean> {
  const { home, options } = context;
  const records = [
    [path.join(home, "current.json"), () => readInstallationReceipt(home)],
    [selectionPath(home), () => readSelection(home, options.policy)],
    [acceptedCatalogPath(home), () => readAcceptedCatalog(home)],
  ] as const;
  const lock = await context.lockHome().catch(() => undefined);
  // Somebody else is installing.
  if (!lock) return false;
  let hasDamage = false;
  try {
    for (const [file, read] of records) {
      try {
        await read();
      } catch (failure) {
        if (!isDamage(failure)) continue;
        await moveWhenFree(file, `${file}.corrupt-${randomUUID()}`);
        hasDamage = true;
      }
    }
  } finally {
    await releaseInstallLock(lock);
  }
  return hasDamage;
}
