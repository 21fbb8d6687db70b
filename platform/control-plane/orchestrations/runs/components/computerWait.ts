import { waitsForComputerMs } from "../../../executions/services.ts";
import type { NodeContext } from "../component.ts";

/** Before them come at most steps that are done at once. */
const FIRST_STEPS_MS = 5 * 60_000;
const MIN_WAIT_MS = 60_000;

/** How long a step waits until a computer of the run's starter is on. */
export function computerWaitMs({ plane, run }: Pick<NodeContext, "plane" | "run">): number {
  const { isOrder, startedAt, computerOffUntil } = run;
  const isFirst = plane.now() - Date.parse(startedAt) < FIRST_STEPS_MS;
  return computerOffUntil !== undefined && isFirst
    ? Math.max(MIN_WAIT_MS, Date.parse(computerOffUntil) - plane.now())
    : waitsForComputerMs(isOrder);
}
