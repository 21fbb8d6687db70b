import { oncePerInterval } from "@corvane/client-sdk/async/oncePerInterval.ts";
import { useEffect } from "react";
import { useWorkspaceBridge } from "../data/pageContext.ts";

/** Nobody gets to another computer sooner. */
const INTERVAL_MS = 5000;

/** What starts by itself is done where its user was last, so the control plane has to know. */
export function UseNotes(): undefined {
  const { runtimes } = useWorkspaceBridge();
  useEffect(() => {
    // An older control plane doesn't take it, and goes by the last sign of life.
    const note = oncePerInterval(() => void runtimes.noteUse().catch(() => undefined), INTERVAL_MS);
    const ending = new AbortController();
    for (const type of ["click", "keydown"])
      addEventListener(type, note.request, { capture: true, signal: ending.signal });
    return () => {
      ending.abort();
      note.cancel();
    };
  }, [runtimes]);
}
