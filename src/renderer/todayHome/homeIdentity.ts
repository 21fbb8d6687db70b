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

/** Returns a check for after each wait. It fails once the page is another's. */
export function homeIdentityCheck(): () => void {
  const identity = shown;
  return () => {
    if (!identity || shown !== identity) throw new Error("WORKBENCH_IDENTITY_CHANGED");
  };
}
