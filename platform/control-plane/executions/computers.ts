import { commandVariablesFor } from "@corvane/client-sdk/agents/commandVariables.ts";
import {
  needsItsComputer,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { COMPUTER_AWAY, shownExecutionState } from "@corvane/client-sdk/executions/status.ts";
import { isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../module.ts";
import { lastSeenAt } from "../runtimeIdentity/registry.ts";
import { runtimeRegistry, type RuntimeRegistration } from "../runtimeIdentity/services.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { executionQueue, executionResources } from "./services.ts";
import { selectExecutions, taskOf, type Execution } from "./store.ts";
import { beginAnew, isAnotherOn, mayHaveActed } from "./transitions.ts";

/**
 * What agents do in the background belongs to a member, not to a computer: what waits for one that is off is done by
 * another of theirs that is on.
 */

/** An agent that was interrupted goes on where it was, if its computer only starts anew. */
const RESTART_MS = 90_000;

/** "REGISTERING" is about to be on. */
const isOn = ({ readiness }: RuntimeRegistration) => isOneOf(readiness, ["READY", "REGISTERING"]);

/** Whether a member's computer is on, or isn't known. */
export function mayBeOn(plane: ControlPlane, runtimeId: string | undefined): boolean {
  const computer = runtimeId === undefined ? undefined : plane.service(runtimeRegistry).latest(runtimeId);
  return computer === undefined || isOn(computer);
}

/** Whether a member has computers there, and none of them is on. */
export function areAllOff(plane: ControlPlane, workspaceId: string, actorId: string): boolean {
  const computers = plane.service(runtimeRegistry).list(workspaceId, actorId);
  return computers.length > 0 && !computers.some(isOn);
}

/** The other computers of whoever has this one, as far as they are off or can't work. */
function absentBeside(plane: ControlPlane, runtimeId: string): RuntimeRegistration[] {
  const registry = plane.service(runtimeRegistry);
  const own = registry.latest(runtimeId);
  const all = own ? registry.list(own.workspaceId, own.actorId) : [];
  return all.filter((each) => each.logicalRuntimeId !== runtimeId && !isOn(each));
}

/** Whether this computer may do what is queued for the other one. */
export const mayTakeFrom = (plane: ControlPlane, runtimeId: string, otherId: unknown): boolean =>
  otherId === runtimeId ||
  (isString(otherId) && absentBeside(plane, runtimeId).some((each) => each.logicalRuntimeId === otherId));

/** Whether its agent works with what other computers may lack. */
function needsItsPlace(plane: ControlPlane, { record }: Execution): boolean {
  const { worker } = taskOf(plane, record.id);
  if (Object.values(commandVariablesFor(worker.variables, record.requesterId)).some(Boolean)) return true;
  try {
    return plane
      .services(executionResources)
      .flatMap((resolve) => resolve(record, worker).mcpServers ?? [])
      .some((server) => needsItsComputer(server as McpServerRuntimeConfig));
  } catch {
    // Whoever takes it tells what is wrong.
    return false;
  }
}

/** What its agent has done elsewhere than in its folder would be done twice. */
const isMovable = (plane: ControlPlane, execution: Execution): boolean =>
  execution.control.isMovable === true && !mayHaveActed(execution) && !needsItsPlace(plane, execution);

/** Takes over what waits for another computer. `isNext` tells what of it may begin, and in which order. */
export function takeFromAbsent(
  plane: ControlPlane,
  runtimeId: string,
  isNext: Fragment,
): Execution | undefined {
  const absent = new Map(absentBeside(plane, runtimeId).map((each) => [each.logicalRuntimeId, each]));
  if (absent.size === 0) return undefined;
  const ids = JSON.stringify([...absent.keys()]);
  const isWaiting = fragment`runtime_id IN (SELECT value FROM json_each(${ids})) AND control ->> 'isMovable' = 1`;
  const execution = selectExecutions(plane, fragment`${isWaiting} AND ${isNext}`).find((each) => {
    const { resume } = each.control;
    const computer = absent.get(each.record.runtimeId);
    const isInterrupted = resume !== undefined && resume.response === undefined;
    const mayReturn = computer && isInterrupted && plane.now() - lastSeenAt(computer) < RESTART_MS;
    return !mayReturn && isMovable(plane, each);
  });
  if (!execution) return undefined;
  execution.record.runtimeId = runtimeId;
  if (execution.control.resume) beginAnew(plane, execution);
  return execution;
}

/** Those that are on and may begin a queued execution. */
export function computersFor(plane: ControlPlane, execution: Execution): RuntimeRegistration[] {
  const { runtimeId, workspaceId, requesterId } = execution.record;
  const registry = plane.service(runtimeRegistry);
  const own = registry.latest(runtimeId);
  if (own && isOn(own)) return [own];
  const others = registry.list(workspaceId, requesterId).filter(isOn);
  return others.length > 0 && isMovable(plane, execution) ? others : [];
}

/** What a badge says of it, also while it waits for a computer that is off. */
export const shownStateOf = (
  plane: ControlPlane,
  record: Pick<ExecutionRecord, "id"> & Parameters<typeof shownExecutionState>[0],
): string =>
  plane.service(executionQueue).awaitedComputer(record.id) === undefined
    ? shownExecutionState(record)
    : COMPUTER_AWAY;

/** The name of the computer that it waits for, since that is off and no other one will do. */
export function awaitedComputer(plane: ControlPlane, execution: Execution): string | undefined {
  const { state, executionBackend, runtimeId } = execution.record;
  if (state !== "QUEUED" || executionBackend === "CLOUD_SANDBOX" || execution.control.waitsFor)
    return undefined;
  if (computersFor(plane, execution).length > 0) return undefined;
  return plane.service(runtimeRegistry).latest(runtimeId)?.displayName;
}

/** Why a queued execution hasn't begun. */
export function queueReasonOf(plane: ControlPlane, execution: Execution): ExecutionRecord["queueReason"] {
  if (execution.record.state !== "QUEUED") return undefined;
  if (execution.control.waitsFor) return "WORK_ITEM_PREDECESSOR_ACTIVE";
  if (execution.record.executionBackend === "CLOUD_SANDBOX") return undefined;
  const computers = computersFor(plane, execution);
  if (computers.length === 0) return "TARGET_OFFLINE";
  const ready = computers.filter(({ readiness }) => readiness === "READY");
  if (ready.some(({ availableSlots }) => availableSlots !== 0)) return undefined;
  // Without a run of its own it isn't busy: its host program is off, or can't start.
  const ids = JSON.stringify(ready.map(({ logicalRuntimeId }) => logicalRuntimeId));
  const isAtWork = plane.sql.get`SELECT 1 FROM executions INDEXED BY executions_of_lease
    WHERE lease_id IS NOT NULL AND runtime_id IN (SELECT value FROM json_each(${ids}))`;
  return isAtWork ? "RUNNER_CAPACITY_FULL" : "TARGET_NOT_READY";
}

/** What keeps it from beginning although its requester is at a computer, and may be able to do something about that. */
export function hindranceOf(
  plane: ControlPlane,
  execution: Execution,
): { readonly about: "computer" | "unready"; readonly body: string } | undefined {
  const reason = queueReasonOf(plane, execution);
  const own = plane.service(runtimeRegistry).latest(execution.record.runtimeId);
  if (!own || (reason !== "TARGET_OFFLINE" && reason !== "TARGET_NOT_READY")) return undefined;
  const [unready = own] = computersFor(plane, execution);
  if (reason === "TARGET_NOT_READY" || own.readiness === "CAPABILITY_MISSING")
    return { about: "unready", body: unready.displayName };
  return isAnotherOn(plane, execution.record) ? { about: "computer", body: own.displayName } : undefined;
}
