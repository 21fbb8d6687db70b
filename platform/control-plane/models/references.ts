import type { ModelPurposeSelectionRecord } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { ModelCapability } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { ModelReferenceSummary } from "@corvane/client-sdk/modelProviders/references.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

/** A record that is set to a model. Its id is a UUID. */
export interface ModelReference extends ModelReferenceSummary {
  readonly provider: string;
  /** "CHAT" unless given. */
  readonly capability?: ModelCapability;
  /** The members under whose permission it runs; everybody unless given. */
  readonly actorIds?: readonly string[];
}

export interface ModelReferenceSource {
  list(scope: WorkspaceScope): readonly ModelReference[];
  /** Runs in the replacement's transaction. The target exists, and the reference's members may use it. */
  replace(
    caller: WorkspaceCaller,
    referenceId: string,
    target: ModelPurposeSelectionRecord,
    former: ModelReference,
  ): void;
}

/**
 * A module whose records name a model provides this. Such a model can then be neither deleted, switched off
 * nor denied to its users until an administrator has chosen a replacement.
 */
export const modelReferences = serviceKey<ModelReferenceSource>("model references");
