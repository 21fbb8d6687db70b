import type { ReportedMessage } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { ControlPlane } from "../../module.ts";
import { applyReport, conclude } from "../leases.ts";
import type { Execution, Lease } from "../store.ts";

/** What a worker reports when its agent begins to wait for the model. */
export const MODEL_WAIT: ReportedMessage = { kind: "PROGRESS", tool: "model_wait", content: "…" };

/** A worker reports that its agent has no model, or goes on. */
export function reportModel(
  plane: ControlPlane,
  execution: Execution,
  sequence: number,
  hasModel: boolean,
): void {
  execution.control.lease ??= { sequence: 0 } as Lease;
  const { lease } = execution.control;
  const messages = [hasModel ? ({ kind: "TEXT", content: "…" } as const) : MODEL_WAIT];
  const report = { leaseId: "", fencingToken: 0, sequence, messages };
  plane.transaction(() => applyReport(plane, { ...execution, lease }, report, conclude));
}
