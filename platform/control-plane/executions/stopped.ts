import { isBudgetReason } from "@corvane/client-sdk/executions/records.ts";
import { NO_LONGER_WANTED } from "@corvane/client-sdk/text/earlierTexts.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../module.ts";
import type { Fragment } from "../storage/fragments.ts";
import { PREDECESSOR_UNSUCCESSFUL, REASSIGNED, WORKER_STOPPED } from "./services.ts";
import { selectExecutions } from "./store.ts";

/** It ended for the agent's sake, and what was asked still holds. */
const OTHER_REASONS = [PREDECESSOR_UNSUCCESSFUL, REASSIGNED, WORKER_STOPPED];

/** For the line of a request: whose work on it was stopped, and not begun again since. */
export function stoppedWork(plane: ControlPlane, onRequest: Fragment): { readonly wasStopped?: string } {
  const latest = new Map(selectExecutions(plane, onRequest).map(({ record }) => [record.workerId, record]));
  const names = [...latest.values()].flatMap(({ state, cancelReason, workerName }) =>
    state === "CANCELLED" && !isBudgetReason(cancelReason) && !isOneOf(cancelReason, OTHER_REASONS)
      ? workerName
      : [],
  );
  return names.length > 0 ? { wasStopped: `${names.join(", ")}; ${NO_LONGER_WANTED}` } : {};
}
