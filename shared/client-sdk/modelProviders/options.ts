import type { AvailableModelProviderRecord } from "../controlPlane/operations/models.ts";
import { ownValue } from "../validation/values.ts";
import {
  modelCapabilityProfile,
  parseModelCapabilityMatrix,
  type ModelCapabilityProfile,
} from "./capabilities.ts";

/** A model that can be chosen for a conversation. */
export interface WorkbenchModelOption extends ModelCapabilityProfile {
  readonly provider: string;
  readonly model: string;
  readonly displayName: string;
  /** What is taken where nobody has chosen. */
  readonly isDefault: boolean;
}

/** Made of rules, it answers where nobody has set up a model. */
export const OFFLINE_ASSISTANT_MODEL = "corvane-rules";

/** The models of all providers, in the order in which these offer them. */
export const availableWorkbenchModelOptions = (
  providers: readonly AvailableModelProviderRecord[],
): WorkbenchModelOption[] =>
  providers.flatMap(({ provider, models, visionModels, modelDisplayNames, ...entry }) => {
    const matrix = parseModelCapabilityMatrix(entry.modelCapabilityMatrix ?? "{}");
    return models.map((model) => ({
      provider,
      model,
      displayName: ownValue(modelDisplayNames ?? {}, model) ?? model,
      isDefault: entry.isDefault && model === (entry.defaultModel || models[0]),
      ...modelCapabilityProfile(matrix, provider, model),
      ...(visionModels?.includes(model) && { vision: true }),
    }));
  });

/** One of which nobody knows it may be tried; its provider refuses pictures if it must. */
export const canAttemptModelVision = ({ vision }: Pick<WorkbenchModelOption, "vision">): boolean =>
  vision !== false;
