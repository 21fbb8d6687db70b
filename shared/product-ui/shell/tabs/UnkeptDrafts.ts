import { useHasUnkeptDrafts } from "../../data/drafts.ts";
import { useLeaveGuard } from "./useLeaveGuard.ts";

/** Drafts usually come back by themselves. Those that found no room in the browser's storage go with the window. */
export function UnkeptDrafts() {
  useLeaveGuard(useHasUnkeptDrafts());
  return undefined;
}
