/*
 * Declares the orchestration calls as one request group: editing and publishing graphs, lists and
 * templates, component policies, prompts and tools. Each entry names the payload fields it takes
 * and the type it returns, and the fields used more than once are defined above the group. Those
 * fields check their value while the payload is read, with the readers for graph commands, pages
 * and transfers coming from the neighbouring modules. Assistant, governance, run and launch calls
 * are declared elsewhere and spread into the same group, so they share one set of names.
 */
import type {
  InstructionPreview,
  InstructionPreviewRequest,
} from "@corvane/client-sdk/controlPlane/operations/orchestrations.ts";
import type { McpTool, McpToolDiscovery } from "@corvane/client-sdk/connectors/records.ts";
import { MAX_BATCH_COMMANDS } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { DESKTOP_ORCHESTRATION_COMPONENTS } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationEntryForm } from "@corvane/client-sdk/orchestrations/entryForm.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type {
  GraphBatchResult,
  LifecycleItem,
  OrchestrationCallContract,
  OrchestrationComponentCatalog,
  OrchestrationDefinitionPage,
  OrchestrationDetailData,
  OrchestrationListData,
  OrchestrationSummary,
  OrchestrationTemplatePage,
  OrchestrationWorkspaceAccess,
  PublishedOrchestrationVersion,
  PublishedOrchestrationVersionPage,
  PublishResult,
  TransferAnswer,
  TransferRequest,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type {
  OrchestrationRun,
  OrchestrationValidation,
} from "@corvane/client-sdk/orchestrations/records.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  argument,
  type Field,
  flag,
  integer,
  namedRequest,
  oneOf,
  optional,
  orNone,
  parsed,
  record,
  request,
  requestGroup,
  sentAs,
  uncheckedRecord,
  text,
} from "../ipc/contract.ts";
import { readField, readString, refusePayload } from "../ipc/payload.ts";
import { omitUndefinedGraphFields } from "./absentFields.ts";
import { assistantRequests } from "./assistantRequests.ts";
import { governanceRequests } from "./governanceRequests.ts";
import { launchRequests } from "./launchRequests.ts";
import { readDefinitionPageRequest, readTemplatePageRequest, readTransferRequest } from "./listFields.ts";
import { readOrchestrationGraphCommand } from "./payloadFields.ts";
import { runRequests } from "./runRequests.ts";

/**
 * What the load request answers for a whole workspace, in contrast to OrchestrationDetail, which
 * covers a single definition.
 */
export interface OrchestrationListSnapshot {
  readonly actorId: string;
  readonly canManage: boolean;
  readonly definitions: readonly OrchestrationDefinition[];
  /**
   * Takes its type from the registry's constant through a type-only import, so the registry itself
   * isn't loaded for it.
   */
  readonly components: typeof DESKTOP_ORCHESTRATION_COMPONENTS;
}

/** For lists and runs: secrets in it are masked. `loadProductDetail` has what a graph is edited and copied from. */
export interface OrchestrationDetail {
  readonly definition: OrchestrationDefinition;
  /** The latest first. */
  readonly runs: readonly OrchestrationRun[];
  readonly validation: OrchestrationValidation;
}

/** One page of a server's tools that are switched on. */
export type OrchestrationMcpToolPage = Pick<McpToolDiscovery, "tools" | "nextCursor">;

/**
 * The fields from here on are shared by many requests. Changing a key here changes the payload of
 * each request that uses it, so callers have to follow.
 */
const workspace = text("workspaceId");
const orchestration = text("orchestrationId");
/**
 * Requests that can do without a language wrap this in orNone, and the others require it.
 */
const locale = oneOf("locale", supportedLocales);
const version = integer("version");
/**
 * A tuple, so that it can be spread among other fields. Update spreads it twice, once for the new
 * texts and once inside seen, which gives both the same keys to compare.
 */
const basics = [text("name"), text("description")] as const;

/**
 * The const type parameter keeps the key as a literal, so that uuid("runId") yields a field named
 * runId and not one named by just any string.
 */
const uuid = <const Key extends string>(key: Key) =>
  argument(key, (payload, name) => {
    const value = readString(payload, name);
    // The string is returned as it was sent, without a change of case or form.
    return isUuid(value) ? value : refusePayload();
  });

/**
 * Reads a whole batch or nothing: a command that is refused stops the map, and no shorter list
 * comes back.
 */
const commands = argument("commands", (payload, key) => {
  const list = readField(payload, key);
  // An empty batch is refused, and the length is tested before any command is read. The reader is
  // passed to map directly on purpose, since map's second argument is the position that an error
  // can name: the third command gets index 2. The single command of apply has no position, so its
  // reader is wrapped to take the value alone.
  return Array.isArray(list) && list.length >= 1 && list.length <= MAX_BATCH_COMMANDS
    ? list.map(readOrchestrationGraphCommand)
    : refusePayload();
});

/** A key without a value would count as a field. */
const withoutAbsentFields = <Key extends string, Value>(field: Field<Key, Value>) =>
  sentAs((value: Value) => omitUndefinedGraphFields(value) as Value, field);

/**
 * Spelled exactly as in the comparison below, so "enable" in small letters is refused.
 */
const lifecycleAction = argument("action", (payload, key) => {
  const action = readString(payload, key);
  // Comparing with each literal narrows the type from string to the three actions without a cast.
  // A new action has to be added here to be accepted.
  if (action === "ENABLE" || action === "DISABLE" || action === "DELETE") return action;
  // Fails with a code of its own instead of refusePayload, as the items below do, so a caller can
  // tell a wrong action from wrong items.
  throw new Error("DESKTOP_ORCHESTRATION_BATCH_ACTION_INVALID");
});

/**
 * Each item carries its own expectedVersion, since the orchestrations of a batch have separate
 * versions.
 */
const lifecycleItem = record("item", text("id"), integer("expectedVersion"));
const lifecycleItems = argument("items", (payload, key): readonly LifecycleItem[] => {
  const items = readField(payload, key);
  // From 1 to 100 items. Anything but an array fails with the same code as a wrong count, while a
  // fault inside an item is reported by the item's own reader.
  if (!Array.isArray(items) || items.length < 1 || items.length > 100)
    throw new Error("DESKTOP_ORCHESTRATION_BATCH_ITEMS_INVALID");
  // The record reads itself from the key "item" of a payload, so each entry is wrapped in an
  // object with that key first.
  return items.map((item: unknown) => lifecycleItem.take({ item }));
});

const template = text("templateId");
/**
 * A key apart from the version field above, which the lifecycle requests of an orchestration use.
 */
const templateVersion = integer("templateVersion");
/**
 * Creating and updating a template take the same input, so a field added here becomes part of
 * both.
 */
const templateInput = record("input", ...basics, text("category"), flag("visibleToWorkspace"));

/** Requests with such a field ignore further keys of their payload. */
const lenient = <Kind extends { readonly required?: readonly string[] }>(field: Kind): Kind => {
  // Takes the list of required keys off a copy of the field and leaves its reader in place, so the
  // value is still checked in full. The field passed in stays unchanged. Only the definition and
  // template pages are wrapped this way.
  const { required: _required, ...rest } = field;
  // The cast is sound because required is optional in the type's bound, so a field without it
  // still fits.
  return rest as Kind;
};

/**
 * Keys must be unique across this literal and the four spread objects. A later key silently
 * replaces an earlier one of the same name, so a run request called load would take the place of
 * the one here, and loadMcpToolPage would replace one from the spreads.
 */
export const orchestrationsRequests = requestGroup("orchestrations", {
  load: request(workspace).returns<OrchestrationListSnapshot>(),
  detail: request(workspace, orchestration).returns<OrchestrationDetail>(),
  create: request(workspace, ...basics).returns<OrchestrationDefinition>(),
  /** `seen` is what the user was shown, so that only what they have changed is written. */
  update: request(
    workspace,
    orchestration,
    ...basics,
    optional(record("seen", ...basics)),
  ).returns<OrchestrationDefinition>(),
  apply: request(
    workspace,
    orchestration,
    withoutAbsentFields(parsed("command", (value) => readOrchestrationGraphCommand(value))),
  ).returns<OrchestrationDefinition>(),
  applyBatch: namedRequest(
    workspace,
    orchestration,
    integer("expectedVersion"),
    text("commandId"),
    withoutAbsentFields(commands),
    locale,
    orNone(flag("atomicHistory")),
    orNone(text("assistantProposalId")),
    orNone(integer("assistantProposalRevision")),
  ).returns<GraphBatchResult>(),
  validate: request(workspace, orchestration).returns<OrchestrationValidation>(),
  publish: request(workspace, orchestration).returns<PublishResult>(),
  activatePublishedVersion: request(workspace, orchestration, text("snapshotId"), orNone(locale)),
  /** Undefined until something has been published. */
  loadActivePublishedVersion: request(workspace, orchestration, locale).returns<
    PublishedOrchestrationVersion | undefined
  >(),
  /** Lets the version start by itself in the caller's name. */
  confirmVersion: request(workspace, orchestration, text("snapshotId")),
  loadCallContract: request(workspace, orchestration, locale).returns<OrchestrationCallContract>(),
  loadPublishedVersionPage: namedRequest(
    workspace,
    orchestration,
    text("query"),
    integer("page"),
    integer("pageSize"),
    locale,
    orNone(text("publishedFrom")),
    orNone(text("publishedBefore")),
  ).returns<PublishedOrchestrationVersionPage>(),
  delete: request(workspace, orchestration, version),
  restore: request(workspace, orchestration, version),
  purge: request(workspace, orchestration, version),
  disable: request(workspace, orchestration, version),
  applyLifecycleBatch: request(workspace, lifecycleAction, lifecycleItems),
  transfer: request(workspace, parsed("request", readTransferRequest), locale).returns<
    TransferAnswer<TransferRequest>
  >(),
  loadProductList: request(
    workspace,
    locale,
    optional(flag("overviewOnly")),
  ).returns<OrchestrationListData>(),
  loadDefinitionPage: request(
    workspace,
    lenient(parsed("request", readDefinitionPageRequest)),
    locale,
  ).returns<OrchestrationDefinitionPage>(),
  loadProductDetail: request(
    workspace,
    orchestration,
    locale,
    optional(uuid("runId")),
    optional(flag("coreOnly")),
  ).returns<OrchestrationDetailData>(),
  /** What the published version asks of whoever starts it. */
  loadWorkbenchOrchestrationEntryInput: request(workspace, text("id"))
    .as("workbench-entry-input")
    .returns<OrchestrationEntryForm>(),
  loadComponentCatalog: request(workspace, locale).returns<OrchestrationComponentCatalog>(),
  setComponentPolicy: request(
    workspace,
    text("componentKey"),
    oneOf("availability", ["AVAILABLE", "DISABLED", "HIDDEN"]),
    text("reason"),
  ),
  clearComponentPolicy: request(workspace, text("componentKey")),
  loadTemplatePage: request(
    workspace,
    lenient(parsed("request", readTemplatePageRequest)),
    locale,
  ).returns<OrchestrationTemplatePage>(),
  createFromTemplate: request(
    workspace,
    text("templateVersionId"),
    text("sourceDefinitionId"),
    ...basics,
  ).returns<OrchestrationSummary>(),
  createTemplate: request(
    workspace,
    orchestration,
    integer("definitionVersion"),
    templateInput,
    orNone(locale),
  ),
  updateTemplate: request(workspace, template, templateVersion, templateInput),
  refreshTemplate: request(
    workspace,
    template,
    templateVersion,
    integer("sourceDefinitionVersion"),
    orNone(locale),
  ),
  deleteTemplate: request(workspace, template, templateVersion),
  editSystemTemplate: request(workspace, template, ...basics).returns<OrchestrationSummary>(),
  restoreSystemTemplate: request(workspace, template),
  /** Answers the rewritten prompt. */
  optimizePrompt: request(
    workspace,
    text("prompt"),
    text("provider"),
    text("modelId"),
    locale,
  ).returns<string>(),
  /** The text as a run's model, agent or squad receives it. */
  previewInstruction: request(
    workspace,
    text("prompt"),
    text("provider"),
    text("modelId"),
    locale,
    uncheckedRecord<InstructionPreviewRequest["instructionContext"]>("instructionContext"),
  )
    .returns<InstructionPreview>()
    .as("instruction-preview"),
  loadWorkspaceAccess: request(workspace).returns<OrchestrationWorkspaceAccess>(),
  ...assistantRequests,
  ...governanceRequests,
  ...runRequests,
  ...launchRequests,
  loadMcpToolPage: request(
    workspace,
    text("serverId"),
    optional(text("cursor")),
  ).returns<OrchestrationMcpToolPage>(),
  discoverMcpTools: request(workspace, text("serverId")).returns<readonly McpTool[]>(),
});
