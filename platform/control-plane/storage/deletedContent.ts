import type { ControlPlane } from "../module.ts";
import { serviceKey } from "../services.ts";

/**
 * Removes what a module keeps outside the database for rows that are gone. Rows also go with their workspace or
 * account, so a trigger notes each of them.
 */
export const deletedContent = serviceKey<() => Promise<void>>("deleted content");

/** Once the deletion has been committed. What a crash leaves is for the module's next start. */
export function removeDeletedContents(plane: ControlPlane): void {
  plane.afterCommit(() => {
    for (const remove of plane.services(deletedContent))
      remove().catch((failure: unknown) => {
        if (plane.database.isOpen) console.error("[control-plane] Deleted content was not removed.", failure);
      });
  });
}
