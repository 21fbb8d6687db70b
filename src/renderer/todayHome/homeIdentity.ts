import { useEffect } from "react";
import { useAccount, useWorkspace } from "../data/pageContext.ts";

/** Stands for the member and workspace whose home page is on screen. */
let shown: object | undefined;

export function useHomeIdentity(): void {
  const { actorId } = useAccount();
  const { id } = useWorkspace();
  useEffect(() => {
    const identity = { actorId, id };
    shown = identity;
    return () => {
      if (shown === identity) shown = undefined;
    };
  }, [actorId, id]);
}

/** Returns a check for after each wait: whether the page is still the same member's in the same workspace. */
export function homeIdentityCheck(): () => boolean {
  const identity = shown;
  return () => identity !== undefined && shown === identity;
}
