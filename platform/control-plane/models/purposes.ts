/*
 * Keeps which chat model a workspace uses for each purpose and picks the model when one is needed.
 * Settings and model replacements both write through assign, which accepts only a switched-on
 * model that suits the purpose. Nothing ties a stored row to the model's later state, so
 * resolvePurpose checks again on reading and falls back to another usable model.
 */
import {
  MODEL_PURPOSES,
  purposeSettingKeys,
  type ModelPurpose,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { hasVision } from "./modelTraits.ts";
import { findOffering, listOfferings, mayUse, type ModelUser, type Offering } from "./offerings.ts";
import type { ModelReferenceSource } from "./references.ts";

/**
 * The upsert in assign relies on the uniqueness of workspace and purpose.
 */
export const purposesMigration = `
  CREATE TABLE model_purposes (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    purpose TEXT NOT NULL,
    provider TEXT NOT NULL,
    model TEXT NOT NULL,
    UNIQUE (workspace_id, purpose)
  ) STRICT`;

interface Assignment {
  readonly id: string;
  readonly purpose: ModelPurpose;
  readonly provider: string;
  /**
   * The name in the workspace, as in Offering.name, not the provider's own.
   */
  readonly model: string;
}

const listAssignments = ({ sql }: ControlPlane, { workspaceId }: WorkspaceScope) =>
  sql.all`SELECT id, purpose, provider, model FROM model_purposes WHERE workspace_id = ${workspaceId}` as unknown as Assignment[];

/**
 * Only a definite true counts as vision; any other answer rules the model out.
 */
const suits = ({ configuration, name }: Offering, purpose: ModelPurpose) =>
  purpose !== "WORKSPACE_VISION" || hasVision(configuration, name) === true;

/** An empty provider leaves the purpose to the default model. */
function assign(
  plane: ControlPlane,
  scope: WorkspaceScope,
  purpose: ModelPurpose,
  provider: string,
  model: string,
): void {
  if (provider === "") {
    plane.sql
      .run`DELETE FROM model_purposes WHERE workspace_id = ${scope.workspaceId} AND purpose = ${purpose}`;
    return;
  }
  // Whether particular users may use the model isn't checked here; resolvePurpose does that for
  // each user.
  const offering = findOffering(plane, scope, "CHAT", provider, model);
  if (!offering) throw new ApiError(409, "MODEL_PURPOSE_NOT_AVAILABLE");
  if (!suits(offering, purpose)) throw new ApiError(409, "MODEL_PURPOSE_VISION_REQUIRED");
  // On a conflict the row keeps its id and the new one is dropped, so a reference id stays valid
  // when the model changes.
  plane.sql.run`INSERT INTO model_purposes (id, workspace_id, purpose, provider, model)
    VALUES (${newId()}, ${scope.workspaceId}, ${purpose}, ${provider}, ${model})
    ON CONFLICT (workspace_id, purpose) DO UPDATE SET provider = excluded.provider, model = excluded.model`;
}

/** Purposes belong to the workspace, but travel in the settings of any chat provider. */
export function applyPurposeSettings(
  plane: ControlPlane,
  scope: WorkspaceScope,
  settings: Readonly<Record<string, string>>,
): void {
  for (const purpose of MODEL_PURPOSES) {
    // A missing provider key leaves the assignment as it is, whereas an empty one removes it.
    const [provider, model = ""] = purposeSettingKeys(purpose).map((key) => settings[key]);
    if (provider !== undefined) assign(plane, scope, purpose, provider, model);
  }
}

export const purposeSettings = (plane: ControlPlane, scope: WorkspaceScope): Record<string, string> =>
  Object.fromEntries(
    listAssignments(plane, scope).flatMap(({ purpose, provider, model }) => {
      const [providerKey, modelKey] = purposeSettingKeys(purpose);
      return [
        [providerKey, provider],
        [modelKey, model],
      ];
    }),
  );

/**
 * The assigned model, or else the first that suits, among those that the user may use. Memory and reviews are small
 * tasks, too, where nothing is chosen for them.
 */
export function resolvePurpose(
  plane: ControlPlane,
  user: WorkspaceScope & ModelUser,
  purpose: ModelPurpose,
): Offering {
  const assignments = listAssignments(plane, user);
  const assignedTo = (wanted: ModelPurpose) => assignments.find((each) => each.purpose === wanted);
  // Vision doesn't borrow the utility model, which was accepted without a check for pictures.
  const assigned =
    assignedTo(purpose) ?? (purpose === "WORKSPACE_VISION" ? undefined : assignedTo("WORKSPACE_UTILITY"));
  const usable = listOfferings(plane, user, "CHAT").filter(
    (each) => mayUse(each, user) && suits(each, purpose),
  );
  // If A is assigned but denied to this user, and B and C are usable in that order, B is chosen.
  // An unusable assignment of the purpose's own doesn't lead to the utility model either.
  const chosen =
    usable.find(
      ({ configuration, name }) => configuration.provider === assigned?.provider && name === assigned.model,
    ) ?? usable[0];
  if (chosen) return chosen;
  // Also thrown when models exist but the user may use none of them, where requireUsable would
  // answer 403.
  throw new ApiError(
    404,
    purpose === "WORKSPACE_VISION" ? "MODEL_PURPOSE_VISION_NOT_AVAILABLE" : "MODEL_PURPOSE_NOT_AVAILABLE",
  );
}

export const purposeReferences = (plane: ControlPlane): ModelReferenceSource => ({
  list: (scope) =>
    listAssignments(plane, scope).map(({ purpose, ...rest }) => ({
      ...rest,
      type: "PURPOSE",
      name: purpose,
    })),
  replace(caller, referenceId, { provider, model }) {
    // The search covers the caller's workspace only, so an id from another one changes nothing. A
    // replacement that doesn't suit the purpose makes assign throw.
    const assignment = listAssignments(plane, caller).find(({ id }) => id === referenceId);
    if (assignment) assign(plane, caller, assignment.purpose, provider, model);
  },
});
