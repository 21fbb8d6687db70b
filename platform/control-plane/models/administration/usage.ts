/*
 * Guards who may use a model and moves the references that depend on it. checkPermission accepts a
 * narrower permission only if no reference would lose somebody it runs for; otherwise it throws a
 * conflict that lists the affected ones. replaceReferences can then point those at another model,
 * with selectReferences working out which are meant. Both judge references with deniedBy, against
 * the workspace's current members.
 */
import type {
  ModelReplacementRequest,
  ModelUsagePermissionRequest,
} from "@corvane/client-sdk/controlPlane/operations/modelProviders.ts";
import {
  parseModelReferenceAffectedSelection,
  parseModelUsagePermission,
  type ModelUsagePermission,
} from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { findConfigurationById, type Configuration } from "../configurations.ts";
import { findOffering, modelNames, permissionOf, permits, type ModelUser } from "../offerings.ts";
import type { ModelReference } from "../references.ts";
import { checked } from "./applySettings.ts";
import { referenceConflict, referencesTo } from "./changes.ts";

/**
 * Selects just the two columns that the permission checks need, under the names ModelUser uses,
 * which is what the cast relies on.
 */
const listMembers = ({ sql }: ControlPlane, { workspaceId }: WorkspaceCaller) =>
  sql.all`SELECT actor_id AS actorId, role FROM memberships WHERE workspace_id = ${workspaceId}` as unknown as ModelUser[];

/** Whether the permission leaves out somebody for whom a reference runs. */
const deniedBy =
  (permission: ModelUsagePermission, members: readonly ModelUser[]) =>
  ({ actorIds }: ModelReference) =>
    members.some((member) => (actorIds?.includes(member.actorId) ?? true) && !permits(permission, member));

/**
 * Throws 404 unless the configuration offers the model, so callers can go on without checking a
 * result.
 */
export function requireModel(configuration: Configuration, name: string): void {
  if (!modelNames(configuration).includes(name)) throw new ApiError(404, "MODEL_NOT_AVAILABLE");
}

/** Returns the proposed permission, still at the stored version, if it may replace the stored one. */
export function checkPermission(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  configuration: Configuration,
  tag: string,
  { modelId, scope, memberIds, page, limit }: ModelUsagePermissionRequest,
): ModelUsagePermission {
  requireModel(configuration, modelId);
  const { version } = permissionOf(configuration, modelId);
  // The tag must match the model's own permission version, not the version of the configuration.
  requireVersion(tag, version, "MODEL_USAGE_PERMISSION_VERSION_CONFLICT");
  const proposed = checked(() =>
    parseModelUsagePermission({ scope, memberIds: memberIds.map((id) => id.toLowerCase()), version }),
  );
  const members = listMembers(plane, caller);
  const actorIds = new Set(members.map(({ actorId }) => actorId));
  // Every named member must belong to the workspace now; one unknown id refuses the whole
  // permission.
  if (!proposed.memberIds.every((id) => actorIds.has(id)))
    throw new ApiError(400, "MODEL_USAGE_PERMISSION_INVALID");
  // A reference without actorIds counts as running for every member, so a single member left out
  // is enough to make it affected.
  const affected = referencesTo(plane, caller, configuration, [modelId]).filter(deniedBy(proposed, members));
  if (affected.length === 0) return proposed;
  // Only one page of the affected references is sent, along with their full number. Pages count
  // from 1: page 2 with a limit of 20 takes positions 20 to 39.
  throw referenceConflict(
    "USAGE_PERMISSION",
    configuration,
    [modelId],
    affected.slice((page - 1) * limit, page * limit),
    affected.length,
  );
}

/**
 * Picks the references to move in one of three ways: those a proposed permission would deny, less
 * the excluded ones; those named by id; or, with neither given, all of them. An affected selection
 * takes precedence over ids.
 */
function selectReferences(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  source: Configuration,
  request: ModelReplacementRequest,
) {
  const { sourceModel, referenceIds, affectedSelection } = request;
  const references = referencesTo(plane, caller, source, [sourceModel]);
  if (affectedSelection !== undefined) {
    const { permission, excludedReferenceIds } = checked(() =>
      parseModelReferenceAffectedSelection(affectedSelection),
    );
    // The selection was made against a certain stored permission. If that has changed since, the
    // affected references may differ, so the caller has to choose again.
    if (permission.version !== permissionOf(source, sourceModel).version)
      throw new ApiError(409, "MODEL_REFERENCE_SELECTION_CHANGED");
    const excluded = new Set(excludedReferenceIds.map((id) => id.toLowerCase()));
    return references
      .filter(deniedBy(permission, listMembers(plane, caller)))
      .filter(({ id }) => !excluded.has(id));
  }
  if (referenceIds === undefined) return references;
  // The set removes repeated ids, so naming one reference twice still counts as one below.
  const wanted = new Set(referenceIds.map((id) => id.toLowerCase()));
  const selected = references.filter(({ id }) => wanted.has(id));
  // Two wanted ids with one found means that a reference is gone or no longer uses the model, and
  // then none is moved.
  if (selected.length !== wanted.size) throw new ApiError(409, "MODEL_REFERENCE_SELECTION_CHANGED");
  return selected;
}

/** Moves all selected references, or none. */
export function replaceReferences(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: ModelReplacementRequest,
): number {
  const { targetProvider: provider, targetModel: model } = request;
  const source = findConfigurationById(plane, caller, request.sourceConfigurationId.toLowerCase());
  if (!source) throw new ApiError(404, "MODEL_PROVIDER_NOT_CONFIGURED");
  // The target is looked up under the source's capability, so a reference can't move to a model of
  // another kind.
  const target = findOffering(plane, caller, source.capability, provider, model);
  // The same model name at another provider is a valid target, as is another model of the same
  // provider; only the identical pair is refused.
  if (!target || (provider === source.provider && model === request.sourceModel))
    throw new ApiError(400, "MODEL_REFERENCE_TARGET_INVALID");
  const references = selectReferences(plane, caller, source, request);
  // Whoever a reference runs for must be permitted to use the target too, or the move would leave
  // it unable to run for them.
  if (references.some(deniedBy(permissionOf(target.configuration, model), listMembers(plane, caller)))) {
    throw new ApiError(409, "MODEL_REFERENCE_TARGET_USAGE_DENIED");
  }
  // All checks come before the first write. Each reference's own source makes the change and is
  // given the reference as it was read.
  plane.transaction(() => {
    for (const reference of references)
      reference.source.replace(caller, reference.id, { provider, model }, reference);
  });
  // Zero if the model has no references to move, which is not an error.
  return references.length;
}
