import { use } from "react";
import { createStore, useStore } from "../../../data/store.ts";
import { RunsContext } from "../context.ts";

const idle = createStore<{ readonly edgeIds: ReadonlySet<string> }>({ edgeIds: new Set() });

/** Whether the run that is being followed has gone along the edge. */
export const useIsEdgeTaken = (edgeId: string): boolean =>
  useStore(use(RunsContext)?.monitor.store ?? idle, ({ edgeIds }) => edgeIds.has(edgeId));
