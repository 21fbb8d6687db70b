import type { AvailableModelProviderRecord } from "../controlPlane/operations/models.ts";
import { ownValue } from "../validation/values.ts";
import {
  modelCapabilityProfile,
  parseModelCapabilityMatrix,
  type ModelCapabilityProfile,
} from "./capabilities.ts";
import { DISPLAY_NAMES } from "./catalog.ts";

/** A model that can be chosen for a conversation. */
export interface WorkbenchModelOption extends ModelCapabilityProfile {
  readonly provider: string;
  readonly model: string;
  /** With its provider where several offer a model of that name. */
  readonly displayName: string;
  /** What is taken where nobody has chosen. */
  readonly isDefault: boolean;
}

/** Made of rules, it answers where nobody has set up a model. */
export const OFFLINE_ASSISTANT_MODEL = "corvane-rules";

const nameOf = ({ modelDisplayNames = {} }: AvailableModelProviderRecord, model: string) =>
  ownValue(modelDisplayNames, model) ?? model;

/** The models of all providers, in the order in which these offer them. */
export function availableWorkbenchModelOptions(
  providers: readonly AvailableModelProviderRecord[],
): WorkbenchModelOption[] {
  const names = providers.flatMap((entry) => [...new Set(entry.models.map((model) => nameOf(entry, model)))]);
  const known = new Set<string>();
  const shared = new Set(names.filter((name) => known.size === known.add(name).size));
  return providers.flatMap((entry) => {
    const { provider, models, visionModels } = entry;
    const matrix = parseModelCapabilityMatrix(entry.modelCapabilityMatrix ?? "{}");
    const providerName =
      entry.displayName ?? (provider === "CUSTOM" ? undefined : ownValue(DISPLAY_NAMES, provider));
    return models.map((model) => {
      const name = nameOf(entry, model);
      return {
        provider,
        model,
        displayName: providerName && shared.has(name) ? `${name} (${providerName})` : name,
        isDefault: entry.isDefault && model === (entry.defaultModel || models[0]),
        ...modelCapabilityProfile(matrix, provider, model),
        ...(visionModels?.includes(model) && { vision: true }),
      };
    });
  });
}

/** One of which nobody knows it may be tried; its provider refuses pictures if it must. */
export const canAttemptModelVision = ({ vision }: Pick<WorkbenchModelOption, "vision">): boolean =>
  vision !== false;
