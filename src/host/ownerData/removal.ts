import { rm } from "node:fs/promises";
import { workbenchOwnerDirectory } from "../../main/identity/ownerAccess.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import type { DeletedOwner } from "./ledger.ts";

/**
 * Ends what a domain still does for the owner, removes what is theirs in files shared with others, and returns
 * the files and folders that are theirs alone. A crash or a late writer may leave something, so it is called
 * again with the next start.
 */
export type OwnerData = (owner: DeletedOwner) => readonly string[] | Promise<readonly string[]>;

/** The same for what lies in one folder. */
export type MemberDataRemoval = (owner: DeletedOwner, folder: string) => ReturnType<OwnerData>;

/** For folders that have one of its own for each owner. */
export const ownerDirectory: MemberDataRemoval = (owner, folder) => [workbenchOwnerDirectory(folder, owner)];

/** Returns whether nothing has failed: one domain's failure keeps no other one's data. */
export async function removeOwnerData(
  host: Pick<DesktopHost, "ownerData">,
  owner: DeletedOwner,
  report: (failure: unknown) => void,
): Promise<boolean> {
  let isRemoved = true;
  for (const ownerData of host.ownerData) {
    try {
      for (const place of await ownerData(owner))
        await rm(place, { recursive: true, force: true, maxRetries: 4, retryDelay: 50 });
    } catch (failure) {
      isRemoved = false;
      report(failure);
    }
  }
  return isRemoved;
}
