import { createContext } from "react";
import type { RunMonitor } from "./monitor.ts";

export interface SteeringCommand {
  readonly command: "pause" | "resume" | "cancel" | "step" | "skip-node" | "retry-node";
  readonly nodeId?: string;
}

/** Its members keep their identity while a run goes on. */
export interface RunTools {
  readonly monitor: RunMonitor;
  /** Asks first for what the flow wants to know. */
  readonly run: () => void;
  readonly runNode: (nodeId: string) => void;
  readonly steer: (command: SteeringCommand) => void;
}

/** Nothing where a graph is only looked at. */
export const RunsContext = createContext<RunTools | undefined>(undefined);
