/*
 * Answers which models a workspace has and what they cost, and passes chats on to them. A chat is
 * parsed, matched to an offering, checked against the member's rights and priced. Then callMetered
 * waits for a pause, asks the rules, begins the usage record and only after that sends anything.
 * Without a matching offering, the model made of rules answers if it was asked for by name, and
 * goes through the same steps.
 */
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import {
  modelGatewayOperations,
  modelOperations,
  type AvailableModelProviderRecord,
} from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { STEP_RULES_HEADER } from "@corvane/client-sdk/governance/stepChecks.ts";
import { MODEL_PURPOSES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { ModelPricingSettings } from "@corvane/client-sdk/modelProviders/pricing.ts";
import { USAGE_SOURCES } from "@corvane/client-sdk/usage/reportQuery.ts";
import { isOneOf, ownValue, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { hasStepRules } from "../governance/services.ts";
import {
  controlPlaneModule,
  ApiError,
  type ControlPlane,
  StreamedResponse,
  type WorkspaceCaller,
} from "../module.ts";
import { provide } from "../services.ts";
import { beginModelCall, type ModelCall } from "../usage/services.ts";
import { hasRole } from "../workspaces/membership.ts";
import { ChatRequest } from "./chatRequest.ts";
import {
  configurationCache,
  configurationsMigration,
  listConfigurations,
  listSearchServices,
} from "./configurations.ts";
import { summarizeContent } from "./contentSummaries.ts";
import { callSignal, requireModelAllowed, waitForPause } from "./guardedCalls.ts";
import { rulesNames } from "./labels.ts";
import { metered } from "./metering.ts";
import { capabilityMatrix, hasVision } from "./modelTraits.ts";
import { findOffering, listOfferings, mayUse, upstreamOf, type Offering } from "./offerings.ts";
import { purposeReferences, purposesMigration, resolvePurpose } from "./purposes.ts";
import { modelReferences } from "./references.ts";
import { allPrices, pricingOf } from "./prices.ts";
import { completeByRules, RULES_MODEL } from "./rulesChat.ts";
import { generateTitle } from "./titles.ts";
import { chatError, forwardChat } from "./upstream/forwardChat.ts";

/**
 * Connections that people set up can have this provider id too. That is why a chat looks for an
 * offering first, and why the prices below are merged and not replaced.
 */
const RULES_PROVIDER = "CUSTOM";
const RULES_PRICING = { mode: "FREE" };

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

/** The usable models of one connection. */
function availableRecord(offerings: readonly Offering[], position: number): AvailableModelProviderRecord {
  // The cast holds because the records are made from groups, and a group has at least one
  // offering.
  const { configuration, connection, name: firstName } = offerings[0] as Offering;
  const names = offerings.map(({ name }) => name);
  // Pairs the name that clients send with the one people read. The names are kept by the
  // connection's own model id, so the lookup goes by model and not by name.
  const displayNames = offerings.map(({ name, model }) => [
    name,
    ownValue(connection.modelDisplayNames, model) ?? model,
  ]);
  // Only the first connection is the default, and its first usable model is the one chosen. Any
  // other connection proposes its own modelId, or its first model if that one isn't usable by this
  // member. A model whose vision is unknown stays out of visionModels. The connection with the
  // empty id gets no id, name or logo of its own.
  return {
    provider: configuration.provider,
    configurationId: configuration.id,
    models: names,
    visionModels: names.filter((name) => hasVision(configuration, name)),
    defaultModel:
      position === 0
        ? firstName
        : (offerings.find(({ model }) => model === connection.modelId)?.name ?? firstName),
    isDefault: position === 0,
    modelRuntimeSettings: configuration.settings["modelRuntimeSettings"] ?? "{}",
    modelCapabilityMatrix: capabilityMatrix(configuration, names),
    compatibilityProfile: connection.compatibilityProfile,
    ...(connection.id !== "" && {
      connectionId: connection.id,
      displayName: connection.name,
      connectionLogo: connection.logo,
      modelDisplayNames: Object.fromEntries(displayNames),
    }),
  };
}

/** Counts the call, unless it is refused. */
async function callMetered(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  chat: ChatRequest,
  call: ModelCall,
  send: () => StreamedResponse | Promise<StreamedResponse>,
) {
  let meter;
  // Has to come before the check, which refuses every call in a frozen workspace and would make an
  // execution fail that is only being paused. It stands outside the try, so a request that was
  // given up in the meantime ends as an abort and not as a 403.
  await waitForPause(plane, caller);
  try {
    // The messages are handed over as a function, so they are read only if a rule wants to see
    // them.
    requireModelAllowed(plane, caller, call, () => chat.body["messages"]);
    meter = plane.service(beginModelCall)(caller, call);
  } catch (failure) {
    // A refusal becomes a 403 in the protocol's own form, whatever status the error had, with its
    // message as the code. Other failures are no refusals and go up unchanged.
    if (failure instanceof ApiError) return chatError(403, failure.message);
    throw failure;
  }
  // The request leaves only here, after the rules have agreed. The tokens are reported when the
  // chunks have been read or break off, not when this function returns. An answer of 400 or above
  // passes through without being metered.
  const { status, headers, chunks } = metered(await send(), chat, meter);
  // False if there are no step rules, and spreading false adds no header.
  const rules = hasStepRules(plane, caller.workspaceId) && { [STEP_RULES_HEADER]: "1" };
  return new StreamedResponse(status, { ...headers, ...rules }, chunks);
}

/**
 * The models that members use. Where nobody has set one up, there is a small one made of rules, so
 * that agents do something useful from the first minute.
 */
export const models = controlPlaneModule({
  name: "models",
  operations: {
    ...modelOperations,
    ...modelGatewayOperations,
    generateContentSummary: directOperations.generateContentSummary,
  },
  migrations: {
    "create-model-configurations": configurationsMigration,
    "create-model-purposes": purposesMigration,
  },
  provides: [provide(configurationCache, () => new Map()), provide(modelReferences, purposeReferences)],
  handlers: (plane) => ({
    listAvailableModelsV1: (caller) => {
      const offerings = listOfferings(plane, caller, "CHAT");
      // Asks whether the workspace has any model, not whether this member may use one. A member
      // who may use none of them gets an empty list instead of the fallback.
      if (offerings.length === 0) return [rulesRecord(caller.locale)];
      const usable = offerings.filter((offering) => mayUse(offering, caller));
      // Groups keep the order in which their connections first appear, so the connection of the
      // first usable offering comes to position 0 and is the default. If the member may not use
      // that connection's models, the next one takes its place.
      return [...Map.groupBy(usable, ({ connection }) => connection).values()].map(availableRecord);
    },

    listModelPricesV1: async (caller) => {
      const prices: Record<string, ModelPricingSettings> = {};
      for (const configuration of listConfigurations(plane, caller, "CHAT"))
        prices[configuration.provider] = await allPrices(plane, configuration);
      // The inner spread keeps the prices of custom connections beside the free model. If there
      // are none, it spreads undefined, which adds nothing.
      return { ...prices, [RULES_PROVIDER]: { ...prices[RULES_PROVIDER], [RULES_MODEL]: RULES_PRICING } };
    },

    // A service without an id of its own goes by its provider. The endpoint is shown only for a
    // service with its own id and a protocol, and only to callers who pass the check for ADMIN.
    listWebSearchServicesV1: (caller) =>
      listSearchServices(plane, caller).map(
        ({ provider, id, enabled, credentialReference, baseUrl, searchProtocol: protocol, modelId }) => ({
          id: id || provider,
          enabled,
          credentialReference,
          ...(id !== "" &&
            protocol &&
            hasRole(caller.role, "ADMIN") && { endpoint: { baseUrl, protocol, modelId } }),
        }),
      ),

    resolveModelPurposeV1: (caller, _tenantId, _workspaceId, purpose) => {
      // The purpose comes from the request as plain text, and the check also narrows its type for
      // resolvePurpose.
      if (!isOneOf(purpose, MODEL_PURPOSES)) throw new ApiError(400, "MODEL_PURPOSE_INVALID");
      const { configuration, name } = resolvePurpose(plane, caller, purpose);
      return { provider: configuration.provider, model: name };
    },

    generateWorkItemTitleV1: async (caller, _tenantId, _workspaceId, { content }) => ({
      title: await generateTitle(plane, caller, content),
    }),

    generateContentSummary: async (caller, _tenantId, _workspaceId, request) => ({
      summary: await summarizeContent(plane, caller, request),
    }),

    completeChatV1: async (caller, _tenantId, _workspaceId, provider, content, context, source) => {
      const chat = new ChatRequest(content);
      const name = chat.model;
      const offering = findOffering(plane, caller, "CHAT", provider, name);
      // An unknown source is counted as WORKBENCH instead of being refused, so a client's odd
      // label never costs it the answer.
      const call = {
        provider,
        model: name,
        source: isOneOf(source, USAGE_SOURCES) ? source : "WORKBENCH",
        usageContext: parseJson(context),
      };
      if (offering) {
        // Returned and not thrown, so that the client gets the error in the form of chat
        // completions.
        if (!mayUse(offering, caller)) return chatError(403, "MODEL_USAGE_DENIED");
        const pricing = await pricingOf(plane, offering);
        // The function runs only once the call is allowed, so the provider's details and the
        // signal are fetched after any wait for a pause and not before it.
        return callMetered(plane, caller, chat, { ...call, pricing }, () =>
          forwardChat(upstreamOf(plane, offering), chat, callSignal(plane, caller)),
        );
      }
      // Conversations that began with it may go on.
      if (provider !== RULES_PROVIDER || name !== RULES_MODEL) return chatError(404, "MODEL_NOT_AVAILABLE");
      // It is free, but freezes, rules and the usage record apply to it as to any other model.
      return callMetered(plane, caller, chat, { ...call, pricing: RULES_PRICING }, () =>
        completeByRules(chat.parse(), caller.locale),
      );
    },
  }),
});
