/*
 * Declares the requests about model providers that cross the bridge: listing, configuring and
 * testing them, switching or deleting them, syncing their models, and turning speech into text.
 * Shared arguments come first, then the group that combines them with the types of the answers.
 * Larger inputs are checked by the tables of `payloadFields.ts`, which also look at the `provider`
 * and `capability` that travel in the same payload. Streamed speech takes several requests:
 * `openSpeechStream` answers the `streamId` that `transcribeSpeechStream` and `closeSpeechStream`
 * then need.
 */
import type {
  SpeechFileJob,
  WorkspaceSpeechAvailability,
  WorkspaceSpeechTranscription,
} from "@corvane/client-sdk/controlPlane/operations/media.ts";
import type { ModelProviderTestResult } from "@corvane/client-sdk/controlPlane/operations/modelProviders.ts";
import type {
  ModelPrices,
  ModelPurposeSelectionRecord,
} from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { SpeechFileOperation } from "@corvane/client-sdk/media/clients.ts";
import { MODEL_CAPABILITIES, PROVIDERS } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  MODEL_USAGE_INTENTS,
  parseModelReferenceAffectedSelection,
  parseModelUsagePermission,
} from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  argument,
  byDefault,
  first,
  flag,
  namedRequest,
  oneOf,
  optional,
  parsed,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";
import {
  readNonNegativeInteger,
  readOneOf,
  readRecord,
  readTextRecord,
  refusePayload,
} from "../ipc/payload.ts";
import { modelProviderConfiguration, modelProviderDraft, readModelList } from "./payloadFields.ts";
import type {
  AvailableModelProvider,
  ModelProviderOutcome,
  ModelProviderRecord,
  ModelReferenceReplacement,
  ModelUsagePermissionOutcome,
  SyncedModelList,
} from "./types.ts";

const workspaceId = text("workspaceId");
const provider = oneOf("provider", PROVIDERS);
/**
 * Leaving it out means "CHAT", so a page that sends moderation settings or a web search protocol
 * must name the capability, or they are refused. `usagePermission` declares its own without a
 * default, so there it has to be named.
 */
const capability = byDefault("CHAT", oneOf("capability", MODEL_CAPABILITIES));
const stringOrEmpty = <const Key extends string>(key: Key) => byDefault("", text(key));
/**
 * For the requests that switch, delete or check a deletion. `configure` doesn't list it, because
 * `modelProviderConfiguration` already has a field of that name.
 */
const impactConfirmation = stringOrEmpty("impactConfirmation");
/**
 * `readModelList` takes the payload and the key in the order that `argument` passes them, so the
 * key given here replaces its default of "models". The list is required unless wrapped, as
 * `checkDeletion` does with an empty default.
 */
const modelList = <const Key extends string>(key: Key) =>
  argument<Key, readonly string[]>(key, readModelList);
/**
 * What has to be known before any sound: sent alone to open a stream, or together with `chunk`
 * when `transcribeSpeech` does everything in one request.
 */
const opening = [
  text("sessionId"),
  argument("sampleRate", readNonNegativeInteger),
  text("language"),
] as const;
/**
 * Carries no language or sample rate, so in a stream those stay as `openSpeechStream` was given
 * them.
 */
const chunk = [text("audioBase64"), flag("final")] as const;

/**
 * An alternative to `affectedSelection`: each is optional and neither need be sent, but both
 * together are refused. Testing it on this side is enough, since a clash needs both keys.
 */
const referenceIds = argument("referenceIds", (payload, key): readonly string[] => {
  // `rest` is the payload without the ids, which leaves the request's other keys to look through.
  const { [key]: ids, ...rest } = readRecord(payload);
  // `every` holds for an empty list, so that passes; a single entry that isn't a UUID refuses the
  // whole list.
  return Array.isArray(ids) && ids.every(isUuid) && !Object.hasOwn(rest, "affectedSelection")
    ? ids
    : refusePayload();
});

/**
 * The action decides which id is read: "start" names a file, since there is no job yet, and the
 * other three name the job. For example, `{ action: "retry", jobId }` is read with `jobId`, while
 * "start" is read with `fileId`.
 */
function readSpeechFileOperation(value: unknown): SpeechFileOperation {
  const action = readOneOf(value, "action", ["start", "read", "cancel", "retry"]);
  // `action` is set again after the spread so that the result has the checked literal as its type
  // and not just any text.
  return action === "start"
    ? { ...readTextRecord(value, "action", "fileId"), action }
    : { ...readTextRecord(value, "action", "jobId"), action };
}

/**
 * `testDraft` and `draftModels` take the smaller draft, `configure` the full configuration. In
 * `usagePermission`, `page` and `limit` go through `Number`, so the text "2" arrives as 2.
 * `transcribeSpeech` combines `opening` and `chunk`, while the stream requests send them apart.
 */
export const modelProvidersRequests = requestGroup("modelProviders", {
  list: request(workspaceId, capability).returns<readonly ModelProviderRecord[]>(),
  /** The search services whose keys this computer has. */
  searchKeys: request(workspaceId).returns<readonly string[]>(),
  available: request(workspaceId).returns<readonly AvailableModelProvider[]>(),
  prices: request(workspaceId).returns<ModelPrices>(),
  resolvePurpose: request(
    workspaceId,
    oneOf("purpose", ["WORKSPACE_UTILITY", "WORKSPACE_VISION", "MEMORY_EVALUATION"]),
  ).returns<ModelPurposeSelectionRecord>(),
  configure: request(
    workspaceId,
    provider,
    modelProviderConfiguration,
    capability,
  ).returns<ModelProviderRecord>(),
  setEnabled: request(
    workspaceId,
    provider,
    flag("enabled"),
    capability,
    impactConfirmation,
  ).returns<ModelProviderOutcome>(),
  setModelEnabled: request(
    workspaceId,
    provider,
    text("model"),
    flag("enabled"),
    capability,
    impactConfirmation,
  ).returns<ModelProviderOutcome>(),
  deleteProvider: request(workspaceId, provider, capability, impactConfirmation)
    .as("delete")
    .returns<ModelProviderOutcome<unknown>>(),
  checkDeletion: namedRequest(
    workspaceId,
    provider,
    stringOrEmpty("connectionId"),
    stringOrEmpty("conflictType"),
    stringOrEmpty("modelId"),
    byDefault([] as readonly string[], modelList("modelIds")),
    capability,
    impactConfirmation,
  ).returns<ModelProviderOutcome<unknown>>(),
  replaceReferences: request(
    workspaceId,
    text("sourceConfigurationId"),
    text("sourceModel"),
    oneOf("targetProvider", PROVIDERS),
    text("targetModel"),
    optional(referenceIds),
    optional(parsed("affectedSelection", parseModelReferenceAffectedSelection)),
  ).returns<ModelReferenceReplacement>(),
  usagePermission: namedRequest(
    workspaceId,
    provider,
    oneOf("capability", MODEL_CAPABILITIES),
    text("modelId"),
    first(oneOf("intent", MODEL_USAGE_INTENTS)),
    parsed("permission", parseModelUsagePermission),
    byDefault(1, parsed("page", Number)),
    byDefault(10, parsed("limit", Number)),
    byDefault("zh-CN", text("locale")),
  ).returns<ModelUsagePermissionOutcome>(),
  test: request(workspaceId, provider, capability).returns<ModelProviderTestResult>(),
  testDraft: request(
    workspaceId,
    provider,
    modelProviderDraft,
    capability,
  ).returns<ModelProviderTestResult>(),
  draftModels: request(workspaceId, provider, modelProviderDraft, capability).returns<readonly string[]>(),
  syncModels: request(
    workspaceId,
    provider,
    modelList("models"),
    stringOrEmpty("connectionId"),
    stringOrEmpty("confirmationToken"),
    byDefault(false, flag("retainMissingModels")),
    capability,
  ).returns<SyncedModelList>(),
  speechAvailability: request(workspaceId).returns<WorkspaceSpeechAvailability>(),
  speechFile: request(
    workspaceId,
    first(parsed("operation", readSpeechFileOperation)),
  ).returns<SpeechFileJob>(),
  transcribeSpeech: request(
    workspaceId,
    spread(...opening, ...chunk),
  ).returns<WorkspaceSpeechTranscription>(),
  openSpeechStream: request(workspaceId, spread(...opening)).returns<{ readonly streamId: string }>(),
  transcribeSpeechStream: request(
    workspaceId,
    text("streamId"),
    spread(...chunk),
  ).returns<WorkspaceSpeechTranscription>(),
  closeSpeechStream: request(workspaceId, text("streamId")),
});
