import {
  modelGatewayOperations,
  modelOperations,
  type AvailableModelProviderRecord,
} from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { controlPlaneModule, Refusal, type Caller, type ControlPlane } from "../module.ts";
import { requireMembership } from "../work/membership.ts";
import { chatRefusal, forwardChat } from "./forwardChat.ts";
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

function requireMember(plane: ControlPlane, caller: Caller, tenantId: string, workspaceId: string): void {
  if (requireMembership(plane, caller, workspaceId).tenantId !== tenantId) {
    throw new Refusal(404, "WORKSPACE_NOT_FOUND");
  }
}

/**
 * The models that workspaces have. Where nobody has set one up, there is a small one made of rules, so
 * that agents do something useful from the first minute.
 */
export const models = controlPlaneModule({
  name: "models",
  operations: { ...modelOperations, ...modelGatewayOperations },
  migrations: [],
  handlers: (plane) => ({
    listAvailableModelsV1: (caller, tenantId, workspaceId) => {
      requireMember(plane, caller, tenantId, workspaceId);
      const { providers } = readModelProviders(plane.dataRoot);
      return providers.length > 0 ? providers.map(recordOf) : [rulesRecord(caller.locale)];
    },

    resolveModelPurposeV1: (caller, tenantId, workspaceId, purpose) => {
      requireMember(plane, caller, tenantId, workspaceId);
      const { providers } = readModelProviders(plane.dataRoot);
      const isVision = purpose === "WORKSPACE_VISION";
      for (const { provider, models: all, visionModels = [] } of providers) {
        const [model] = isVision ? visionModels : all;
        if (model !== undefined) return { provider, model };
      }
      throw new Refusal(404, isVision ? "MODEL_PURPOSE_VISION_NOT_AVAILABLE" : "MODEL_PURPOSE_NOT_AVAILABLE");
    },

    completeChatV1: (caller, tenantId, workspaceId, provider, chat) => {
      requireMember(plane, caller, tenantId, workspaceId);
      if (!isRecord(chat)) throw new Refusal(400, "REQUEST_INVALID");
      const { providers, fault } = readModelProviders(plane.dataRoot);
      const model = String(chat["model"]);
      const chosen = providers.find((each) => each.provider === provider && each.models.includes(model));
      if (chosen) return forwardChat(chosen, chat, caller.left);
      // Conversations that began with it may go on.
      if (provider !== RULES_PROVIDER || model !== RULES_MODEL)
        return chatRefusal(404, "MODEL_NOT_AVAILABLE");
      return completeByRules(chat, { file: modelProvidersFile(plane.dataRoot), fault }, caller.locale);
    },
  }),
});
