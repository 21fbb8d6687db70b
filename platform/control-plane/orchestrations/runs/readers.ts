import { answerPlaces } from "../../audiences/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { canEdit } from "../access.ts";
import { isAdministrator, workspacePolicy } from "../governance/policy.ts";
import { findRun, type StoredRun } from "./store.ts";

/** Who reads what a run's steps took and gave. How they stand, everybody sees who may work with orchestrations. */

/** Where the answer of a run goes, also of one that it calls or that goes on from it. */
function placeOf(plane: ControlPlane, { parentRunId, source, sourceId }: StoredRun): string | undefined {
  const earlierId = parentRunId ?? (source === "RETRY" ? sourceId : undefined);
  if (!earlierId) return sourceId;
  const earlier = findRun(plane, earlierId);
  return earlier && placeOf(plane, earlier);
}

export function mayReadSteps(plane: ControlPlane, caller: WorkspaceCaller, run: StoredRun): boolean {
  if (run.startedBy === caller.actorId || isAdministrator(caller)) return true;
  const isShared =
    workspacePolicy(plane, caller).debugVisibilityScope === "EDITORS" && canEdit(plane, caller);
  if (!run.stepReaders || !isShared) return false;
  if (run.stepReaders === "EDITORS") return true;
  const place = placeOf(plane, run);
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
