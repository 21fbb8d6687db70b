import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import type { AvailableModelProviderRecord } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { ModelSelection } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import {
  modelCapabilityProfile,
  modelReasoningEffort,
  modelRuntimeParameters,
  parseModelCapabilityMatrix,
  parseModelRuntimeSettings,
} from "@corvane/client-sdk/modelProviders/capabilities.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";

type Entry = AvailableModelProviderRecord;
type ModelChoice = Pick<Agent, "model" | "modelConfigurationId" | "modelResolutionState" | "thinkingLevel">;

export interface ResolvedAgentInvocationModel extends ModelSelection {
  /** The worker's own, if the model offers that. */
  readonly reasoningEffort: string | undefined;
  readonly executionRuntime: {
    readonly contextWindowTokens: number;
    readonly autoCompact: boolean;
    readonly autoCompactThresholdPercent: number;
  };
}

function resolvedAgentInvocationModel(
  entry: Entry | undefined,
  model: string | undefined,
  thinkingLevel: string | undefined,
): ResolvedAgentInvocationModel {
  if (!entry || model === undefined) throw new Error("WORKBENCH_MODEL_CONFIGURATION_REQUIRED");
  const matrix = parseModelCapabilityMatrix(entry.modelCapabilityMatrix ?? "");
  const { contextWindowTokens, autoCompact, autoCompactThresholdPercent } = modelRuntimeParameters(
    parseModelRuntimeSettings(entry.modelRuntimeSettings ?? ""),
    model,
    entry.provider,
    matrix,
  );
  return {
    provider: entry.provider,
    model,
    reasoningEffort: modelReasoningEffort(
      { reasoningEffort: thinkingLevel?.toLowerCase() },
      modelCapabilityProfile(matrix, entry.provider, model),
    ),
    executionRuntime: { contextWindowTokens, autoCompact, autoCompactThresholdPercent },
  };
}

const only = (entries: readonly Entry[]) => (entries.length === 1 ? entries[0] : undefined);

/**
 * A worker without a model follows the workspace's default. One whose model is gone fails, unless the
 * workbench supplies a fallback.
 */
export function chooseInvocationModel(
  catalogue: readonly Entry[],
  { model, modelConfigurationId, modelResolutionState, thinkingLevel }: ModelChoice,
  fallback?: ModelSelection,
): ResolvedAgentInvocationModel {
  const entries = catalogue.filter(({ provider, models }) => provider.trim() !== "" && models.length > 0);
  const offering = (name: string) => entries.filter(({ models }) => models.includes(name));
  const requested = model?.trim() ?? "";
  const candidates = modelResolutionState === "MODEL_RESELECTION_REQUIRED" ? [] : offering(requested);
  const own =
    modelConfigurationId === undefined
      ? only(candidates)
      : candidates.find(({ configurationId }) => isSameId(configurationId, modelConfigurationId));
  if (own) return resolvedAgentInvocationModel(own, requested, thinkingLevel);
  if (fallback) {
    return resolvedAgentInvocationModel(
      only(offering(fallback.model).filter(({ provider }) => provider === fallback.provider)),
      fallback.model,
      thinkingLevel,
    );
  }
  const entry = requested === "" ? (entries.find(({ isDefault }) => isDefault) ?? entries[0]) : undefined;
  return resolvedAgentInvocationModel(
    entry,
    entry?.models.find((name) => name === entry.defaultModel) ?? entry?.models[0],
    thinkingLevel,
  );
}
