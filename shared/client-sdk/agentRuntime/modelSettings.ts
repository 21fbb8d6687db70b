/*
 * Works out how an agent should use one model of a provider, and writes such choices as the string
 * settings of a session. The first function reads a provider's record, where stored JSON and
 * defaults meet. The second takes a ModelAccess, which has fields of the same names plus an
 * address and a key, and flattens it. Neither calls the other or keeps state.
 */
import type { AvailableModelProviderRecord } from "../controlPlane/operations/models.ts";
import {
  modelCapabilityProfile,
  modelReasoningEffort,
  modelRuntimeParameters,
  parseModelCapabilityMatrix,
  parseModelRuntimeSettings,
} from "../modelProviders/capabilities.ts";
import {
  desktopModelCompatibilityProfile,
  isWorkspaceModelProvider,
} from "../modelProviders/chatProviders.ts";
import { availableWorkbenchModelOptions, canAttemptModelVision } from "../modelProviders/options.ts";
import type { ModelRuntimeBudget } from "../modelProviders/runtimeDefaults.ts";

/** How an agent is to use one of a provider's models. */
export function workspaceModelProfile(entry: AvailableModelProviderRecord, model: string) {
  const { provider } = entry;
  // A record without a matrix is read as an empty JSON object, as are missing runtime settings
  // below.
  const matrix = parseModelCapabilityMatrix(entry.modelCapabilityMatrix ?? "{}");
  const profile = modelCapabilityProfile(matrix, provider, model);
  const settings = parseModelRuntimeSettings(entry.modelRuntimeSettings ?? "{}");
  const parameters = modelRuntimeParameters(settings, model, provider, matrix);
  // Only this entry is passed in, so a model of the same name at another provider can't match.
  // Without a match, both vision flags below are false.
  const option = availableWorkbenchModelOptions([entry]).find((each) => each.model === model);
  // Order matters here: `reasoningEffort` comes after the spread, so the checked effort replaces
  // one that the parameters carry. A stored idle timeout of null becomes undefined, the one value
  // that `modelSettings` leaves out.
  return {
    vision: option !== undefined && canAttemptModelVision(option),
    knownVision: option?.vision === true,
    compatibilityProfile: desktopModelCompatibilityProfile(
      isWorkspaceModelProvider(provider) ? provider : "CUSTOM",
      entry.compatibilityProfile,
    ),
    ...parameters,
    // The effort that is stored may be one that the platform no longer offers.
    reasoningEffort: modelReasoningEffort(parameters, profile),
    reasoningEfforts: profile.reasoningEfforts,
    streamIdleTimeoutMs: entry.streamIdleTimeoutMs ?? undefined,
  };
}

/** What an agent gets of a model: an address, a key that is good nowhere else, and how to use it. */
export interface ModelAccess extends ModelRuntimeBudget {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly vision: boolean;
  /**
   * Undefined leaves the variable out altogether, while 0 would still be sent, as "0".
   */
  readonly streamIdleTimeoutMs: number | undefined;
  readonly reasoningEffort: string | undefined;
  readonly compatibilityProfile: string;
}

/** How a session reaches its model. */
export function modelSettings(
  { provider, model }: { readonly provider: string; readonly model: string },
  access: ModelAccess,
): Record<string, string> {
  const { streamIdleTimeoutMs, reasoningEffort } = access;
  // Each value has to be a string, so false arrives as "false", which is truthy if it is tested
  // without comparing. Spreading the false of an unmet condition adds no key.
  return {
    CORVANE_AGENT_PROVIDER: "corvane-workspace",
    CORVANE_AGENT_MODEL: model,
    CORVANE_WORKSPACE_MODEL_BASE_URL: access.baseUrl,
    CORVANE_WORKSPACE_MODEL_API_KEY: access.apiKey,
    CORVANE_WORKSPACE_MODEL_VISION_PROXY: "1",
    CORVANE_WORKSPACE_MODEL_ID: model,
    CORVANE_WORKSPACE_MODEL_PROVIDER: provider,
    CORVANE_WORKSPACE_MODEL_PROFILE: access.compatibilityProfile,
    CORVANE_WORKSPACE_MODEL_VISION: String(access.vision),
    CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: String(access.contextWindowTokens),
    CORVANE_WORKSPACE_MODEL_AUTO_COMPACT: String(access.autoCompact),
    CORVANE_WORKSPACE_MODEL_AUTO_COMPACT_THRESHOLD_PERCENT: String(access.autoCompactThresholdPercent),
    ...(streamIdleTimeoutMs !== undefined && {
      CORVANE_WORKSPACE_MODEL_STREAM_IDLE_TIMEOUT_MS: String(streamIdleTimeoutMs),
    }),
    ...(reasoningEffort !== undefined && { CORVANE_WORKSPACE_MODEL_REASONING_EFFORT: reasoningEffort }),
  };
}
