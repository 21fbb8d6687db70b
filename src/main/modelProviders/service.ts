/*
 * Builds the object through which the desktop main process reads and changes a workspace's model
 * providers on the control plane. The operations defined here first resolve the caller's scope,
 * member or administrator, and take from it the tenant id, workspace id and bearer that go into
 * the client call. Provider operations share one helper that checks the name and can load the
 * current records, from which come the version tag and the stored credential reference. Responses
 * are parsed before they are returned, and failures are either thrown as codes or turned into an
 * outcome value. The optional local models object receives a saved configuration only after the
 * control plane has accepted it.
 */
import type { NamedInput } from "../../shared/ipc/contract.ts";
import type { modelProvidersRequests } from "../../shared/modelProviders/requests.ts";
import type { ModelPrices } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  byCatalogOrder,
  MODEL_PURPOSES,
  requireProvider,
  type ModelCapability,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { parseModelReferenceConflict } from "@corvane/client-sdk/modelProviders/references.ts";
import {
  MODEL_USAGE_INTENTS,
  parseModelReferenceAffectedSelection,
  parseModelUsagePermission,
  type ModelReferenceAffectedSelection,
} from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import {
  parseCustomWebSearchConnections,
  type WebSearchService,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isOneOf, isString, isUuid } from "@corvane/client-sdk/validation/values.ts";
import type {
  ModelProviderConfigurationInput,
  ModelProviderDraftInput,
  ModelProviderRecord,
  ModelUsagePermissionOutcome,
} from "../../shared/modelProviders/types.ts";
import { requireWorkspaceAdmin, workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { outcomeOf, rethrowTranslated } from "./failures.ts";
import {
  boundedCredential,
  boundedText,
  CONNECTION_INVALID,
  fail,
  MODEL_INVALID,
  normalizeModels,
  optionalInput,
  REQUEST_INVALID,
  RESPONSE_INVALID,
} from "./fields.ts";
import { mirrorLocally, type LocalAgentModels } from "./localMirror.ts";
import {
  array,
  AVAILABLE_MODELS_INVALID,
  credentialReferenceOf,
  parseAvailableProvider,
  parseModelList,
  parseProvider,
  parsePurposeSelection,
  parseReferenceReplacement,
  parseTest,
  providerValueOf,
  record,
} from "./records.ts";
import { draftSettings, providerSettings } from "./settings.ts";
import { createSpeechOperations } from "./speech.ts";

const MAX_AVAILABLE_PROVIDERS = 100;

/**
 * An undefined version counts as 0, so a provider that has no record yet is sent with the tag for
 * version 0.
 */
const versionTag = (version = 0) => strongVersion(version, RESPONSE_INVALID);

/** The reference to send when no key was typed. */
function storedCredential(
  raw: unknown,
  provider: ModelProviderId,
  capability: ModelCapability,
  connectionId?: string,
): string {
  // Only custom web search keeps a credential reference per connection, inside its settings. For
  // everything else the reference is read from the provider record itself.
  if (capability !== "WEB_SEARCH" || provider !== "CUSTOM") return credentialReferenceOf(raw);
  // With no stored record the setting stays undefined instead of being looked up in a missing
  // object. When no connection has the given id, the result is an empty string rather than an
  // error.
  const setting = raw === undefined ? undefined : record(record(raw)["settings"])["customSearchConnections"];
  return (
    parseCustomWebSearchConnections(setting).find(({ id }) => id === connectionId)?.credentialReference ?? ""
  );
}

/**
 * Derived from the factory, so adding or changing a method on the returned object changes this
 * type with it.
 */
export type DesktopModelProviderService = ReturnType<typeof createDesktopModelProviderService>;

/** The workspace's model providers, which the control plane holds. Nothing is cached. */
export function createDesktopModelProviderService(
  client: ControlPlaneClient,
  identity: ScopeIdentity,
  localModels?: LocalAgentModels,
  apiBaseUrl = "",
) {
  const memberScope = workspaceScope(identity, {
    invalid: "DESKTOP_MODEL_PROVIDER_WORKSPACE_INVALID",
    denied: "DESKTOP_MODEL_PROVIDER_WORKSPACE_SCOPE_DENIED",
  });

  // Builds on the member scope and adds the administrator check, so a caller outside the workspace
  // fails there before the role is looked at.
  async function adminScope(workspaceId: string) {
    const scope = await memberScope(workspaceId);
    requireWorkspaceAdmin(scope, "DESKTOP_MODEL_PROVIDER_MANAGE_DENIED");
    // The client calls spread these ids as their leading arguments, so tenant must stay before
    // workspace. The const assertion keeps a two-element tuple, which the spread needs to
    // type-check.
    return { ids: [scope.tenantId, workspaceId] as const, bearer: scope.bearer };
  }

  /** An administrator's access to one provider of one capability. */
  async function providerScope(workspaceId: string, name: string, capability: ModelCapability) {
    // An unknown provider name fails here, before the scope is resolved or a request is sent.
    const provider = requireProvider(name);
    const { ids, bearer } = await adminScope(workspaceId);
    // Fetches the list anew on each call and returns the same provider in two forms. The raw entry
    // is needed for its credential reference, the parsed one for version, hint and models. Both
    // are undefined when the provider has no entry for this capability.
    const load = async () => {
      const entries = array(await client.listModelProvidersByCapabilityV1(...ids, capability, bearer));
      const raw = entries.find((entry) => providerValueOf(entry) === provider);
      const current = entries
        .map((entry) => parseProvider(entry, capability))
        .find((each) => each.provider === provider);
      return { raw, current };
    };
    // Nothing is loaded by building this object. Callers that need neither record nor tag, such as
    // test, therefore cost no list request.
    return {
      provider,
      ids,
      bearer,
      load,
      path: [...ids, capability, provider] as const,
      // Loads the record to get its current version and fails when the provider is not configured,
      // unlike configure, which may create it with version 0.
      requireTag: async () =>
        versionTag(((await load()).current ?? fail("DESKTOP_MODEL_PROVIDER_NOT_CONFIGURED")).version),
    };
  }

  // Shared by testDraft and draftModels, so that both send the same credential and settings for
  // the same form.
  async function draftRequest(
    workspaceId: string,
    name: string,
    input: ModelProviderDraftInput,
    capability: ModelCapability,
  ) {
    const { provider, path, bearer, load } = await providerScope(workspaceId, name, capability);
    const { raw } = await load();
    const typed = boundedCredential(input.credential);
    // A typed key wins over the stored reference. Moderation sends the typed value even when it is
    // empty, so a draft there never falls back to the stored credential.
    const credentialReference =
      typed !== "" || capability === "MODERATION"
        ? typed
        : storedCredential(raw, provider, capability, input.customConnectionId);
    const request = { credentialReference, settings: draftSettings(provider, input, capability) };
    return { path, bearer, request };
  }

  // An empty confirmation gives false, and spreading false adds no property, so the field is left
  // out of the request instead of being sent empty.
  const confirmation = (impactConfirmation: string) => impactConfirmation !== "" && { impactConfirmation };
  // Parsing happens inside the promise given to outcomeOf, so a response that cannot be parsed
  // reaches it the same way as a failed request.
  const providerOutcome = (response: Promise<unknown>, capability: ModelCapability) =>
    outcomeOf(response.then((saved) => ({ provider: parseProvider(saved, capability) })));

  async function searchServices(workspaceId: string): Promise<readonly WebSearchService[]> {
    const { tenantId, bearer } = await memberScope(workspaceId);
    return client.listWebSearchServicesV1(tenantId, workspaceId, bearer);
  }

  return {
    ...createSpeechOperations(client, memberScope, apiBaseUrl),
    searchServices,

    async searchKeys(workspaceId: string): Promise<readonly string[]> {
      // Awaited for its check alone: a member who is not an administrator is refused before local
      // keys are listed.
      await adminScope(workspaceId);
      // The service list is passed as a callback, leaving it to the local side whether and when to
      // request it. Without local models the answer is an empty list.
      return localModels?.listSearchKeys(workspaceId, () => searchServices(workspaceId)) ?? [];
    },

    async list(workspaceId: string, capability: ModelCapability = "CHAT"): Promise<ModelProviderRecord[]> {
      const { ids, bearer } = await adminScope(workspaceId);
      const entries = array(await client.listModelProvidersByCapabilityV1(...ids, capability, bearer));
      // Local state is consulted for chat only, and a failure to read it is swallowed. The list
      // still loads then, with locallyConfigured false on each record.
      const local =
        capability === "CHAT" ? await localModels?.listConfigured().catch(() => undefined) : undefined;
      return entries
        .map((entry) => parseProvider(entry, capability))
        .map((each) => ({ ...each, locallyConfigured: local?.has(each.provider) ?? false }))
        .toSorted(byCatalogOrder);
    },

    async available(workspaceId: string) {
      const { tenantId, bearer } = await memberScope(workspaceId);
      const entries: unknown = await client.listAvailableModelsV1(tenantId, workspaceId, bearer);
      // A list of 100 providers passes, while 101 or a value that is not an array is refused
      // before any entry is parsed.
      if (!Array.isArray(entries) || entries.length > MAX_AVAILABLE_PROVIDERS) fail(AVAILABLE_MODELS_INVALID);
      return entries.map(parseAvailableProvider);
    },

    async prices(workspaceId: string): Promise<ModelPrices> {
      const { tenantId, bearer } = await memberScope(workspaceId);
      return client.listModelPricesV1(tenantId, workspaceId, bearer);
    },

    async resolvePurpose(workspaceId: string, purpose: string) {
      if (!isOneOf(purpose, MODEL_PURPOSES)) fail("DESKTOP_MODEL_PROVIDER_PURPOSE_INVALID");
      const { tenantId, bearer } = await memberScope(workspaceId);
      // The second argument of then handles only a rejected request. An error thrown by the parser
      // is not passed to it and keeps its own code.
      return client
        .resolveModelPurposeV1(tenantId, workspaceId, purpose, bearer)
        .then(parsePurposeSelection, rethrowTranslated);
    },

    async configure(
      workspaceId: string,
      name: string,
      input: ModelProviderConfigurationInput,
      capability: ModelCapability = "CHAT",
    ): Promise<ModelProviderRecord> {
      const { provider, path, bearer, load } = await providerScope(workspaceId, name, capability);
      const { raw, current } = await load();
      const typed = boundedCredential(input.credential);
      // The stored reference is used when no key was typed, so saving other settings does not
      // require entering the key again. The current hint and models feed the new settings, with an
      // empty string and an empty list for a provider not yet configured. The confirmation, at
      // most 64 long, travels inside settings here, whereas setEnabled puts it at the top level of
      // its request.
      const request = {
        credentialReference: typed || storedCredential(raw, provider, capability, input.customConnectionId),
        settings: {
          ...providerSettings(
            provider,
            input,
            current?.credentialHint ?? "",
            capability,
            current?.models ?? [],
          ),
          ...confirmation(optionalInput(input.impactConfirmation, 64, REQUEST_INVALID)),
        },
        isDefault: input.isDefault,
        enabled: input.enabled,
      };
      // The caller's expected version takes precedence over the loaded one. If the form was opened
      // at version 4 and the record is now at 5, the tag carries 4, the state the caller actually
      // saw. With neither present it carries 0.
      const response = await client
        .configureModelProviderCapabilityV1(
          ...path,
          versionTag(input.expectedVersion ?? current?.version),
          request,
          bearer,
        )
        .catch(rethrowTranslated);
      const saved = parseProvider(response, capability);
      // Runs after the save has been accepted and parsed, so a rejected configuration is never
      // mirrored. It receives the typed key as well as the returned reference. Without local
      // models the flag is simply false.
      const locallyConfigured =
        localModels !== undefined &&
        (await mirrorLocally(localModels, workspaceId, saved, {
          typedCredential: typed,
          credentialReference: response.credentialReference,
          connectionId: input.customConnectionId,
        }));
      return { ...saved, locallyConfigured };
    },

    async setEnabled(
      workspaceId: string,
      name: string,
      enabled: boolean,
      capability: ModelCapability = "CHAT",
      impact = "",
    ) {
      const { path, bearer, requireTag } = await providerScope(workspaceId, name, capability);
      // Read outside the outcome wrapper, so an unconfigured provider makes the method throw,
      // while a failure of the update itself goes through outcomeOf.
      const tag = await requireTag();
      const request = { enabled, ...confirmation(impact) };
      return providerOutcome(
        client.setModelProviderCapabilityEnabledV1(...path, tag, request, bearer),
        capability,
      );
    },

    async setModelEnabled(
      workspaceId: string,
      name: string,
      model: string,
      enabled: boolean,
      capability: ModelCapability = "CHAT",
      impact = "",
    ) {
      const { path, bearer, requireTag } = await providerScope(workspaceId, name, capability);
      const tag = await requireTag();
      // The model name is checked against a limit of 300 only after the tag was loaded, and before
      // the update is sent.
      const request = { model: boundedText(model, 300, MODEL_INVALID), enabled, ...confirmation(impact) };
      return providerOutcome(client.setModelEnabledV1(...path, tag, request, bearer), capability);
    },

    async checkDeletion({
      workspaceId,
      provider: name,
      connectionId,
      conflictType,
      modelId,
      modelIds,
      capability,
      impactConfirmation,
    }: NamedInput<typeof modelProvidersRequests, "checkDeletion">) {
      const { provider, ids, path, bearer } = await providerScope(workspaceId, name, capability);
      // Other capabilities use the route that names the capability and send only the confirmation.
      // The connection, conflict and model fields apply to chat alone.
      if (capability !== "CHAT")
        return outcomeOf(client.checkModelCapabilityDeletionV1(...path, { impactConfirmation }, bearer));
      // Empty conflictType, modelId and modelIds are left out, but connectionId stays in the
      // request even when empty. Only a non-empty one is length-checked.
      const request = {
        connectionId: connectionId && boundedText(connectionId, 200, CONNECTION_INVALID),
        ...(conflictType !== "" && { conflictType: boundedText(conflictType, 40, REQUEST_INVALID) }),
        ...(modelId !== "" && { modelId: boundedText(modelId, 1000, REQUEST_INVALID) }),
        ...(modelIds.length > 0 && { modelIds }),
      };
      return outcomeOf(client.checkModelProviderDeletionV1(...ids, provider, request, bearer));
    },

    async deleteProvider(
      workspaceId: string,
      name: string,
      capability: ModelCapability = "CHAT",
      impactConfirmation = "",
    ) {
      const { provider, ids, path, bearer } = await providerScope(workspaceId, name, capability);
      // The chat route takes neither capability nor confirmation, so impactConfirmation has an
      // effect only for the other capabilities.
      return outcomeOf(
        capability === "CHAT"
          ? client.deleteModelProviderV1(...ids, provider, bearer)
          : client.deleteModelCapabilityProviderV1(...path, { impactConfirmation }, bearer),
      );
    },

    async replaceReferences(
      workspaceId: string,
      sourceConfigurationId: string,
      sourceModel: string,
      targetProvider: string,
      targetModel: string,
      referenceIds?: readonly string[],
      affectedSelection?: ModelReferenceAffectedSelection,
    ) {
      const { ids, bearer } = await adminScope(workspaceId);
      if (!isUuid(sourceConfigurationId)) fail(REQUEST_INVALID);
      // An affected selection overrides explicit ids: given both, the request carries the
      // selection and an empty referenceIds. Given only ids they are sent as they are, even an
      // empty list, and given neither, both fields are absent.
      const request = {
        sourceConfigurationId,
        targetProvider: requireProvider(targetProvider),
        sourceModel: boundedText(sourceModel, 300, MODEL_INVALID),
        targetModel: boundedText(targetModel, 300, MODEL_INVALID),
        ...(affectedSelection
          ? { referenceIds: [], affectedSelection: parseModelReferenceAffectedSelection(affectedSelection) }
          : referenceIds && { referenceIds }),
      };
      return client
        .replaceModelReferencesV1(...ids, request, bearer)
        .then(parseReferenceReplacement, rethrowTranslated);
    },

    async usagePermission({
      workspaceId,
      provider,
      capability,
      modelId,
      intent,
      permission,
      page,
      limit,
      locale,
    }: NamedInput<typeof modelProvidersRequests, "usagePermission">): Promise<ModelUsagePermissionOutcome> {
      const { ids, bearer } = await adminScope(workspaceId);
      const path = [...ids, capability, requireProvider(provider)] as const;
      if (!isOneOf(intent, MODEL_USAGE_INTENTS)) fail("MODEL_USAGE_PERMISSION_INVALID");
      // Kept as a function and called inside the try, so that a permission that fails to parse is
      // handled by the same catch as a failed request.
      const send = () => {
        if (intent === "get") return client.getModelUsagePermissionV1(...path, modelId, bearer);
        // The version leaves the body and becomes the tag, while the remaining fields are sent as
        // the proposal.
        const { version, ...proposed } = parseModelUsagePermission(permission);
        // The chosen method is called as a plain function, so both client methods must work
        // without their receiver.
        const operation =
          intent === "check" ? client.checkModelUsagePermissionV1 : client.saveModelUsagePermissionV1;
        return operation(...path, versionTag(version), { modelId, ...proposed, page, limit, locale }, bearer);
      };
      try {
        return { kind: "success", message: "", permission: parseModelUsagePermission(await send()) };
      } catch (failure) {
        // A reference conflict is the one failure returned as a value, so the caller can show what
        // is affected. Everything else is thrown, under the failure's own code if that is a string
        // and under the general code otherwise.
        const conflict = parseModelReferenceConflict(failure);
        if (conflict) return { kind: "error", message: "", conflict };
        const code = failureField(failure, "code");
        return fail(isString(code) ? code : "MODEL_USAGE_PERMISSION_FAILED");
      }
    },

    async test(workspaceId: string, name: string, capability: ModelCapability = "CHAT") {
      const { path, bearer } = await providerScope(workspaceId, name, capability);
      // Tests the configuration held by the control plane: no credential or settings are sent, in
      // contrast to testDraft.
      return parseTest(await client.testModelProviderCapabilityV1(...path, bearer));
    },

    async testDraft(
      workspaceId: string,
      name: string,
      input: ModelProviderDraftInput,
      capability: ModelCapability = "CHAT",
    ) {
      const { path, bearer, request } = await draftRequest(workspaceId, name, input, capability);
      return parseTest(await client.testModelProviderCapabilityDraftV1(...path, request, bearer));
    },

    /** What the provider offers to the key of a form, the best to begin with first. */
    async draftModels(
      workspaceId: string,
      name: string,
      input: ModelProviderDraftInput,
      capability: ModelCapability = "CHAT",
    ): Promise<string[]> {
      const { path, bearer, request } = await draftRequest(workspaceId, name, input, capability);
      const { models } = await client.listDraftProviderModelsV1(...path, request, bearer);
      // The normalized list serves only as a membership test. Filtering the original array keeps
      // the order in which the models arrived, which returning the normalized list would not
      // guarantee. A name that normalizing alters no longer matches and drops out.
      const valid = new Set(normalizeModels(array(models)));
      return models.filter((model) => valid.has(model));
    },

    /** The control plane queries the provider itself, so the caller's list is not sent. */
    async syncModels(
      workspaceId: string,
      name: string,
      _models: readonly string[],
      connectionId = "",
      confirmationToken = "",
      retainMissingModels = false,
      capability: ModelCapability = "CHAT",
    ) {
      // Refused before scope or network are touched.
      if (capability === "VISUAL") fail("MODEL_PROVIDER_SYNC_UNSUPPORTED");
      const { provider, ids, bearer, requireTag } = await providerScope(workspaceId, name, capability);
      // The tag itself is not used. The call is there because it fails for a provider that is not
      // configured, which stops the sync before its request.
      await requireTag();
      // The route holds only tenant, workspace and provider, so the capability has to travel in
      // the body. An empty connection id is omitted.
      const request = {
        capability,
        models: [],
        confirmationToken,
        retainMissingModels,
        ...(connectionId !== "" && { connectionId }),
      };
      // Only a failed request is translated. An error from parsing the model list passes through
      // unchanged.
      return parseModelList(
        await client.syncModelProviderModelsV1(...ids, provider, request, bearer).catch(rethrowTranslated),
        capability,
      );
    },
  };
}
