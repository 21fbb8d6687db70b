import {
  modelGatewayOperations,
  modelOperations,
  type AvailableModelProviderRecord,
} from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { controlPlaneModule, ApiError } from "../module.ts";
import { chatError, forwardChat } from "./forwardChat.ts";
import { modelProvidersFile, readModelProviders, type ModelProvider } from "./providers.ts";
import { completeByRules, RULES_MODEL } from "./rulesChat.ts";

const RULES_PROVIDER = "CUSTOM";

const rulesNames: Readonly<Record<Locale, string>> = {
  "zh-CN": "离线小助手",
  "en-US": "Offline assistant",
  "ja-JP": "オフラインアシスタント",
  "ko-KR": "오프라인 도우미",
};

/** It sees no pictures, and a conversation never grows too long for it. */
const rulesRecord = (locale: Locale): AvailableModelProviderRecord => ({
  provider: RULES_PROVIDER,
  models: [RULES_MODEL],
  modelDisplayNames: { [RULES_MODEL]: rulesNames[locale] },
  defaultModel: RULES_MODEL,
  isDefault: true,
  modelRuntimeSettings: JSON.stringify({ [RULES_MODEL]: { autoCompact: false } }),
  modelCapabilityMatrix: JSON.stringify({ [RULES_PROVIDER]: { [RULES_MODEL]: { vision: false } } }),
});

const recordOf = (
  { provider, name, models, visionModels }: ModelProvider,
  position: number,
): AvailableModelProviderRecord => ({
  provider,
  models,
  ...(visionModels && { visionModels }),
  ...(name !== undefined && { displayName: name }),
  defaultModel: models[0] ?? "",
  isDefault: position === 0,
});

/**
 * The models that workspaces have. Where nobody has set one up, there is a small one made of rules, so
 * that agents do something useful from the first minute.
 */
export const models = controlPlaneModule({
  name: "models",
  operations: { ...modelOperations, ...modelGatewayOperations },
  handlers: (plane) => ({
    listAvailableModelsV1: (caller) => {
      const { providers } = readModelProviders(plane.dataRoot);
      return providers.length > 0 ? providers.map(recordOf) : [rulesRecord(caller.locale)];
    },

    resolveModelPurposeV1: (_caller, _tenantId, _workspaceId, purpose) => {
      const { providers } = readModelProviders(plane.dataRoot);
      const isVision = purpose === "WORKSPACE_VISION";
      for (const { provider, models: all, visionModels = [] } of providers) {
        const [model] = isVision ? visionModels : all;
        if (model !== undefined) return { provider, model };
      }
      throw new ApiError(
        404,
        isVision ? "MODEL_PURPOSE_VISION_NOT_AVAILABLE" : "MODEL_PURPOSE_NOT_AVAILABLE",
      );
    },

    completeChatV1: (caller, _tenantId, _workspaceId, provider, chat) => {
      const { providers, fault } = readModelProviders(plane.dataRoot);
      const model = String(chat["model"]);
      const chosen = providers.find((each) => each.provider === provider && each.models.includes(model));
      if (chosen) return forwardChat(chosen, chat, caller.signal);
      // Conversations that began with it may go on.
      if (provider !== RULES_PROVIDER || model !== RULES_MODEL) return chatError(404, "MODEL_NOT_AVAILABLE");
      return completeByRules(chat, { file: modelProvidersFile(plane.dataRoot), fault }, caller.locale);
    },
  }),
});
