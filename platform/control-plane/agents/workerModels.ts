/*
 * Resolves the model of a worker to an offering of its workspace: for display, for a run by a
 * certain member, and when a configuration is saved. It also reports which active workers refer to
 * which model and can move a worker to another one. A worker's model is the pair of
 * `modelProvider` and `configuration.model`, and the two are looked up and replaced together.
 */
import {
  modelCapabilityProfile,
  parseModelCapabilityMatrix,
} from "@corvane/client-sdk/modelProviders/capabilities.ts";
import { capabilityMatrix } from "../models/modelTraits.ts";
import { findOffering, listOfferings, mayUse, requireUsable, type Offering } from "../models/offerings.ts";
import type { ModelReferenceSource } from "../models/references.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import type { Member } from "./services.ts";
import { selectWorkers, workers, type StoredConfiguration, type Worker } from "./store.ts";

/** The model that a worker is set to, while the workspace still offers it. */
export const chosenOffering = (plane: ControlPlane, worker: Worker): Offering | undefined =>
  worker.modelProvider === null || worker.configuration.model === undefined
    ? undefined
    : findOffering(plane, worker, "CHAT", worker.modelProvider, worker.configuration.model);

/** The model that it would run on for this member. */
export function requireOffering(plane: ControlPlane, member: Member, worker: Worker): Offering {
  if (worker.configuration.model === undefined)
    return requireUsable(listOfferings(plane, member, "CHAT"), member);
  // A worker with a model set never falls back to another: if that one is gone, the member gets a
  // 409 and somebody has to choose again.
  const chosen = chosenOffering(plane, worker);
  if (!chosen) throw new ApiError(409, "WORKER_MODEL_RESELECTION_REQUIRED");
  return requireUsable([chosen], member);
}

/**
 * Levels are compared in lower case, so “HIGH” looks for “high”. NONE passes for any model.
 */
function supportsLevel({ configuration, name }: Offering, level: string): boolean {
  const matrix = parseModelCapabilityMatrix(capabilityMatrix(configuration, [name]));
  const { reasoningEfforts } = modelCapabilityProfile(matrix, configuration.provider, name);
  return level === "NONE" || reasoningEfforts.includes(level.toLowerCase());
}

/**
 * The provider of a configuration's model. An unchanged choice is kept, even if the editor could not make it.
 */
export function chooseModelProvider(
  plane: ControlPlane,
  member: Member,
  { model, thinkingLevel }: StoredConfiguration,
  current: Worker | undefined,
): string | null {
  // Returns before the thinking level is looked at.
  if (model === undefined) return null;
  // False for a new worker: `model` is defined here, and `current` is undefined.
  const isKept = current?.configuration.model === model;
  // A kept model is looked up under its stored provider, without `mayUse`. Otherwise, or if that
  // finds nothing, the first listed offering of that name that the member may use wins, whichever
  // provider it is from.
  const offering =
    (isKept && chosenOffering(plane, current)) ||
    listOfferings(plane, member, "CHAT").find((each) => each.name === model && mayUse(each, member));
  // An edit of something else must not fail because the model has gone, so the stored provider
  // stays and the level goes unchecked.
  if (!offering) {
    if (isKept) return current.modelProvider;
    throw new ApiError(422, "WORKER_MODEL_NOT_AVAILABLE");
  }
  // Moving from one model to another with the same “HIGH” counts as a change, since the new model
  // may not support it.
  const isLevelKept = isKept && current.configuration.thinkingLevel === thinkingLevel;
  if (thinkingLevel !== undefined && !isLevelKept && !supportsLevel(offering, thinkingLevel)) {
    throw new ApiError(422, "WORKER_REASONING_EFFORT_NOT_SUPPORTED");
  }
  return offering.configuration.provider;
}

export function workerModelReferences(plane: ControlPlane): ModelReferenceSource {
  // The owner and whoever holds a grant above rank 1.
  const usersOf = ({ id, ownerId }: Worker) => [
    ownerId,
    ...plane.sql.all`SELECT subject_id FROM resource_grants WHERE resource_id = ${id} AND rank > 1`.map(
      (row) => row["subject_id"] as string,
    ),
  ];
  /** Nothing for a worker that a whole workspace or organization may use. */
  function audienceOf(worker: Worker) {
    // With owner `u1` and a grant for `u2` this gives both ids. A subject with a colon, or a
    // workspace rank above 1, gives `false`, which adds no `actorIds` when spread.
    const actorIds = usersOf(worker);
    return worker.shared <= 1 && !actorIds.some((id) => id.includes(":")) && { actorIds };
  }
  return {
    // The empty strings satisfy the types; the query has already dropped workers without a
    // provider.
    list: ({ workspaceId }) =>
      selectWorkers(
        plane,
        fragment`workspace_id = ${workspaceId} AND lifecycle = 'ACTIVE' AND data ->> 'modelProvider' IS NOT NULL`,
      ).map((worker) => ({
        id: worker.id,
        type: worker.workerKind,
        name: worker.name,
        provider: worker.modelProvider ?? "",
        model: worker.configuration.model ?? "",
        ...audienceOf(worker),
      })),
    // Writes model and provider in one update, or `chosenOffering` would look for the new model
    // under the old provider.
    replace: (caller, id, { provider, model }) =>
      void workers.update(
        plane,
        caller,
        { id, tag: null, eventType: "AgentUpdated" },
        ({ configuration }) => ({
          configuration: { ...configuration, model },
          modelProvider: provider,
        }),
      ),
  };
}
