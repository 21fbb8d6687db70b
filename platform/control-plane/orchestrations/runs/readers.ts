import { answerPlaces } from "../../audiences/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { canEdit } from "../access.ts";
import { isAdministrator, workspacePolicy } from "../governance/policy.ts";
import { findRun, type StoredRun } from "./store.ts";

/** Who reads what a run's steps took and gave. How they stand, everybody sees who may work with orchestrations. */

/** The run that has called this one or from which it goes on, if there is one: its answer goes where that one's does. */
export function beginningOf(plane: ControlPlane, run: StoredRun): StoredRun | undefined {
  const earlierId = run.parentRunId ?? (run.source === "RETRY" ? run.sourceId : undefined);
  if (!earlierId) return run;
  const earlier = findRun(plane, earlierId);
  return earlier && beginningOf(plane, earlier);
}

/** A digital employee has started it in somebody's own conversation, with what they have asked there. */
const isAskedInPrivate = (beginning: StoredRun | undefined) =>
  beginning?.source === "API" && beginning.isReadByOthers === false;

export function mayReadSteps(plane: ControlPlane, caller: WorkspaceCaller, run: StoredRun): boolean {
  if (run.startedBy === caller.actorId) return true;
  const beginning = beginningOf(plane, run);
  if (isAskedInPrivate(beginning)) return false;
  if (isAdministrator(caller)) return true;
  const isShared =
    workspacePolicy(plane, caller).debugVisibilityScope === "EDITORS" && canEdit(plane, caller);
  if (!run.stepReaders || !isShared) return false;
  if (run.stepReaders === "EDITORS") return true;
  const place = beginning?.sourceId;
  return place !== undefined && plane.services(answerPlaces).some((sees) => sees(caller, place));
}

/** As far as it is known when a run begins: a debug run's starter is told who reads along. */
export const stepReadersOf = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { source, from }: { readonly source: StoredRun["source"]; readonly from: StoredRun | undefined },
): StoredRun["stepReaders"] => {
  if (from) return from.stepReaders;
  if (source !== "DEBUG") return "ANSWER";
  return workspacePolicy(plane, caller).debugVisibilityScope === "EDITORS" ? "EDITORS" : undefined;
};
