import { modelSettings, workspaceModelProfile } from "@corvane/client-sdk/agentRuntime/modelSettings.ts";
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { persist, type Runner } from "../worker/runner.ts";

/** The execution's model with the session settings that lead to it, or undefined if the workspace lacks it. */
export async function resolveModel(
  { client, tenantId, workspaceId, serverUrl }: Runner,
  { model: wanted, reasoningEffort, taskToken }: ExecutionAssignment,
  signal: AbortSignal,
) {
  const entries = await persist(
    () => client.listAvailableModelsV1(tenantId, workspaceId, taskToken, { signal }),
    signal,
  );
  const entry = wanted
    ? entries.find(({ provider, models }) => provider === wanted.provider && models.includes(wanted.model))
    : (entries.find(({ isDefault }) => isDefault) ?? entries[0]);
  const model = wanted?.model ?? (entry?.defaultModel || entry?.models[0]);
  if (!entry || model === undefined) return undefined;
  const selection = { provider: entry.provider, model };
  const { reasoningEfforts, ...profile } = workspaceModelProfile(entry, model);
  const gatewayUrl = modelGatewayUrl(serverUrl, { tenantId, workspaceId, provider: entry.provider });
  const settings = modelSettings(selection, {
    ...profile,
    reasoningEffort: reasoningEfforts.find((each) => each === reasoningEffort) ?? profile.reasoningEffort,
    baseUrl: gatewayUrl.replace(/\/chat\/completions$/, ""),
    apiKey: taskToken,
  });
  // Only the desktop's own gateway routes images to a separate vision model.
  return {
    selection,
    settings: {
      ...settings,
      CORVANE_WORKSPACE_MODEL_VISION_PROXY: "",
      CORVANE_DOCUMENT_PAGE_WORKSPACE_ID: workspaceId,
    },
  };
}
