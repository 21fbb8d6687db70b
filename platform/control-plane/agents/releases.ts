/*
 * Publishes numbered releases of a worker's configuration and can put an earlier one back.
 * Restoring doesn't reopen the old release: its configuration is written to the worker, as far as
 * model, runtime and tool servers still allow, and the outcome is published under a new number.
 * `publishRelease` does this in one transaction, in the order check, update, reload, record, so a
 * release holds what the worker has after the update.
 */
import type { AgentRelease } from "@corvane/client-sdk/agents/workers.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { recordTable } from "../storage/records.ts";
import { requireWorker } from "./access.ts";
import { mayHaveServer } from "../mcpServers/services.ts";
import { notePlacements, reload, toStored } from "./edits.ts";
import type { Member } from "./services.ts";
import { searchFields, workers, type StoredConfiguration, type Worker, type WorkerFields } from "./store.ts";
import { configurationOf } from "./views.ts";
import { maySetRuntime } from "./workerHost.ts";
import { chooseModelProvider } from "./workerModels.ts";

const MAX_LISTED_RELEASES = 100;

interface ReleaseRequest {
  readonly changeSummary: string;
  /**
   * The version that the publisher has seen, which becomes the tag of the worker's update.
   */
  readonly expectedWorkerVersion: number;
}

export const releases = recordTable<Omit<AgentRelease, "id" | "createdAt"> & { readonly workerId: string }>({
  name: "agent_releases",
  aggregateType: "agent_release",
  notFoundCode: "AGENT_RELEASE_NOT_FOUND",
  event: ({ workerId }) => ({ payload: { workerId } }),
});

export const listReleases = (plane: ControlPlane, worker: Worker): AgentRelease[] =>
  releases.list(plane, worker, { where: { workerId: worker.id }, descending: true }, MAX_LISTED_RELEASES);

/** Without a model that is no longer offered, it keeps the one that it has now. */
function restoredModel(
  plane: ControlPlane,
  member: Member,
  worker: Worker,
  released: StoredConfiguration,
): Pick<WorkerFields, "configuration" | "modelProvider"> {
  try {
    return {
      configuration: released,
      modelProvider: chooseModelProvider(plane, member, released, worker),
    };
  } catch (failure) {
    // An `ApiError` is taken as a refusal of the released model; any other failure ends the
    // restore.
    if (!(failure instanceof ApiError)) throw failure;
    const { model, thinkingLevel } = worker.configuration;
    // Model, thinking level and provider come from the worker together, so that they still fit
    // each other. The rest stays as released.
    return { configuration: { ...released, model, thinkingLevel }, modelProvider: worker.modelProvider };
  }
}

function restoredFields(
  plane: ControlPlane,
  member: Member,
  worker: Worker,
  release: AgentRelease,
): Partial<WorkerFields> {
  // Who may use a worker is no part of a release.
  const { configuration: released, modelProvider } = restoredModel(
    plane,
    member,
    worker,
    toStored(member, release.configuration, worker.configuration),
  );
  // A member who may not set the released runtime leaves the worker on its present one, and the
  // restore goes on.
  const { runtimeId } = maySetRuntime(plane, member, released.runtimeId) ? released : worker.configuration;
  // What was deleted or taken out stays so.
  const toolServerReferences = released.toolServerReferences.filter((id) =>
    mayHaveServer(plane, member, worker.id, id),
  );
  const configuration = { ...released, runtimeId, toolServerReferences };
  // The name and role title are not restored, so the search fields join the present ones with the
  // restored description.
  return {
    configuration,
    modelProvider,
    ...searchFields(worker.name, worker.roleTitle, configuration.description),
  };
}

/** Publishes the current configuration, or first puts back that of an earlier release. */
export const publishRelease = (
  plane: ControlPlane,
  member: Member,
  workerId: string,
  { changeSummary, expectedWorkerVersion }: ReleaseRequest,
  restoredId?: string,
): AgentRelease =>
  plane.transaction(() => {
    const worker = requireWorker(plane, member, workerId, "UPDATE");
    const restored =
      restoredId === undefined ? undefined : releases.get(plane, member, restoredId.toLowerCase());
    // The lookup goes by release id and not by worker, so another worker's release is refused
    // here, with the code of a missing one.
    if (restored && restored.workerId !== worker.id) throw new ApiError(404, "AGENT_RELEASE_NOT_FOUND");
    // Counts on even for a restore: at release 4, putting back release 2 publishes release 5 with
    // `restoredFromNumber` 2.
    const number = worker.releaseNumber + 1;
    const fields = restored && restoredFields(plane, member, worker, restored);
    const { version } = workers.update(
      plane,
      member,
      { id: worker.id, tag: `"${expectedWorkerVersion}"`, eventType: "AgentReleased" },
      { releaseNumber: number, ...fields },
    );
    // A plain publish leaves the tool servers as they were. `worker` was read before the update,
    // so it still has the old references to compare with.
    if (fields?.configuration)
      notePlacements(
        plane,
        member,
        worker.id,
        fields.configuration.toolServerReferences,
        worker.configuration.toolServerReferences,
      );
    // `reload` has to follow the update, or the release would hold the configuration from before a
    // restore. If this step throws, the transaction takes the update back too.
    return releases.create(plane, member, "AgentReleasePublished", {
      workerId: worker.id,
      number,
      changeSummary,
      configuration: configurationOf(reload(plane, worker)),
      workerVersion: version,
      restoredFromNumber: restored?.number,
      publishedBy: member.actorId,
    });
  });
