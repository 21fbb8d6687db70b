import {
  ACCESS_SCOPES,
  COST_LIMIT_ACTIONS,
  DEBUG_SCOPES,
  EXECUTION_DISPLAYS,
  MAX_ACCESS_MEMBERS,
  NOTIFICATION_SCOPES,
  OUTPUT_LENGTHS,
  POLICY_AUDIT_CATEGORIES,
  POLICY_CHANGE_TYPES,
  readOrchestrationAssistantModels,
  REASONING_EFFORTS,
  USAGE_SCOPES,
  VIOLATION_ACTIONS,
  WEBHOOK_SCOPES,
  type CleanupResult,
  type OrchestrationPolicySettings,
  type OrchestrationPolicyWrite,
  type OrchestrationUsageAccess,
  type OrchestrationWorkspacePolicy,
  type PolicyAuditPage,
  type PolicyAuditRequest,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import {
  TRIGGER_MISFIRE_POLICIES,
  TRIGGER_TYPES,
  type CreatedOrchestrationTrigger,
  type IssuedWebhookSecret,
  type OrchestrationTrigger,
  type OrchestrationTriggerPage,
  type OrchestrationTriggerPageRequest,
  type TriggerDeliveryPage,
  type TriggerDeliveryPageRequest,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import {
  VARIABLE_CATEGORIES,
  VARIABLE_KINDS,
  type DatabaseSchema,
  type OrchestrationVariablePage,
  type OrchestrationVariablePageRequest,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { isDateString, isTextList, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  argument,
  first,
  flag,
  integer,
  oneOf,
  optional,
  orNone,
  orNull,
  parsed,
  record,
  recordReader,
  request,
  spread,
  text,
} from "../ipc/contract.ts";
import {
  readBoolean,
  readField,
  readNumber,
  readOneOf,
  readRecord,
  readString,
  readStringArrayWithoutCountLimit,
  refusePayload,
  assertExactKeys,
} from "../ipc/payload.ts";
import { readOrchestrationListFilter } from "./listFields.ts";

const workspace = text("workspaceId");
const orchestration = text("orchestrationId");
const locale = oneOf("locale", supportedLocales);
const version = integer("version");
const trigger = text("triggerId");

const from =
  (lowest: number, highest = Infinity) =>
  (payload: unknown, key: string) => {
    const value = readNumber(payload, key);
    return value >= lowest && value <= highest ? value : refusePayload();
  };
const count = <const Key extends string>(key: Key) => argument(key, from(0));

export const uuids = (most: number) => (payload: unknown, key: string) => {
  const value = readField(payload, key);
  return isTextList(value) && value.length <= most && value.every(isUuid) ? value : refusePayload();
};

const PAGE_SIZES = [10, 20, 50, 100];
export const page = argument("page", from(1));
export const pageSize = argument("pageSize", (payload, key) => {
  const size = readNumber(payload, key);
  return PAGE_SIZES.includes(size) ? size : refusePayload();
});
export const bounded = <const Key extends string>(key: Key, most: number) =>
  argument(key, (payload, name) => {
    const value = readString(payload, name);
    return value.length <= most ? value : refusePayload();
  });

const webhookScope = (policy: unknown) =>
  readField(policy, "webhookConfigurationScope") === undefined
    ? undefined
    : readOneOf(policy, "webhookConfigurationScope", WEBHOOK_SCOPES);

const POLICY_FLAGS = [
  "allowCreativeMode",
  "allowDeepResponse",
  "allowExternalNetwork",
  "requireDangerousNodeApproval",
  "notifyOnSuccess",
  "notifyOnFailure",
  "notifyOnTimeout",
  "denyDangerousNodes",
  "webhooksEnabled",
  "publishManagersOnly",
  "autoActivatePublishedVersion",
  "assistantEnabled",
  "debugEnabled",
] as const;
const POLICY_NUMBERS = [
  "maxOutputTokens",
  "defaultTimeoutSeconds",
  "maxConcurrentRuns",
  "defaultRetryCount",
  "runRetentionDays",
  "debugRetentionDays",
  "snapshotRetentionDays",
  "maxRunDurationSeconds",
  "maxNodeCount",
  "maxLoopIterations",
  "webhookRateLimitPerMinute",
  "perRunCostLimitMicros",
  "monthlyCostLimitMicros",
  "publishedVersionRetention",
  "version",
] as const;
const POLICY_KEYS: readonly (keyof OrchestrationPolicySettings | "version")[] = [
  ...POLICY_FLAGS,
  ...POLICY_NUMBERS,
  "assistantAllowedModels",
  "webhookConfigurationScope",
  "webhookMemberIds",
  "accessScope",
  "accessMemberIds",
  "maxOutputLength",
  "maxReasoningEffort",
  "generationPolicyViolationAction",
  "notificationRecipientScope",
  "externalHostAllowlist",
  "webhookSourceCidrs",
  "costLimitAction",
  "debugVisibilityScope",
  "executionDetailDisplay",
];

const readEach = <const Key extends string, Value>(
  keys: readonly Key[],
  read: (payload: unknown, key: string) => Value,
  payload: unknown,
) => Object.fromEntries(keys.map((key) => [key, read(payload, key)])) as Record<Key, Value>;

/** Who may do what, before the locale is looked at. */
function readPolicyAccess(policy: unknown) {
  assertExactKeys(readRecord(policy), POLICY_KEYS);
  const scope = webhookScope(policy);
  const hasMembers = (readField(policy, "webhookMemberIds") ?? undefined) !== undefined;
  const webhookMemberIds = hasMembers ? uuids(Infinity)(policy, "webhookMemberIds") : [];
  return {
    ...(scope && { webhookConfigurationScope: scope, webhookMemberIds }),
    accessScope: readOneOf(policy, "accessScope", ACCESS_SCOPES),
    accessMemberIds: uuids(MAX_ACCESS_MEMBERS)(policy, "accessMemberIds"),
  };
}

/** The control plane checks how large the numbers may be. */
export function readWorkspacePolicy(policy: unknown): OrchestrationPolicyWrite {
  const access = readPolicyAccess(policy);
  const displays = readField(policy, "executionDetailDisplay") !== undefined;
  const choices = {
    notificationRecipientScope: readOneOf(policy, "notificationRecipientScope", NOTIFICATION_SCOPES),
    costLimitAction: readOneOf(policy, "costLimitAction", COST_LIMIT_ACTIONS),
    maxOutputLength: readOneOf(policy, "maxOutputLength", OUTPUT_LENGTHS),
    maxReasoningEffort: readOneOf(policy, "maxReasoningEffort", REASONING_EFFORTS),
    generationPolicyViolationAction: readOneOf(policy, "generationPolicyViolationAction", VIOLATION_ACTIONS),
    executionDetailDisplay: displays
      ? readOneOf(policy, "executionDetailDisplay", EXECUTION_DISPLAYS)
      : ("STEPS" as const),
    debugVisibilityScope: readOneOf(policy, "debugVisibilityScope", DEBUG_SCOPES),
  };
  const models = readField(policy, "assistantAllowedModels");
  return {
    ...access,
    ...choices,
    externalHostAllowlist: readStringArrayWithoutCountLimit(policy, "externalHostAllowlist"),
    webhookSourceCidrs: readStringArrayWithoutCountLimit(policy, "webhookSourceCidrs"),
    ...readEach(POLICY_FLAGS, readBoolean, policy),
    ...readEach(POLICY_NUMBERS, readNumber, policy),
    ...(models !== undefined && { assistantAllowedModels: [...readOrchestrationAssistantModels(models)] }),
  };
}

const optionalText = (payload: unknown, key: string, isValid: (value: string) => boolean) => {
  const value = readRecord(payload)[key];
  if (value === undefined) return undefined;
  return typeof value === "string" && isValid(value) ? value : refusePayload();
};

export function readPolicyAuditRequest(value: unknown): PolicyAuditRequest {
  const given = readRecord(value);
  const query = optionalText(given, "query", (text) => text.trim().length <= 100)?.trim();
  return present({
    page: from(1)(given, "page"),
    pageSize: from(1, 100)(given, "pageSize"),
    actorId: optionalText(given, "actorId", isUuid),
    from: optionalText(given, "from", isDateString),
    to: optionalText(given, "to", isDateString),
    query: query || undefined,
    category:
      given["category"] === undefined
        ? "ALL"
        : readOneOf(given, "category", ["ALL", ...POLICY_AUDIT_CATEGORIES]),
    changeType:
      given["changeType"] === undefined ? "CHANGED" : readOneOf(given, "changeType", POLICY_CHANGE_TYPES),
  });
}

export function readTriggerPageRequest(value: unknown): OrchestrationTriggerPageRequest {
  const query = optionalText(value, "query", (text) => text.length <= 200);
  return {
    status: readOneOf(value, "status", ["ALL", "ENABLED", "DISABLED"]),
    type: readOneOf(value, "type", ["ALL", ...TRIGGER_TYPES]),
    sortBy: readOneOf(value, "sortBy", ["updatedAt", "createdAt", "name"]),
    direction: readOneOf(value, "direction", ["ascending", "descending"]),
    page: from(1)(value, "page"),
    pageSize: from(1, 100)(value, "pageSize"),
    ...(query && { query }),
    ...readOrchestrationListFilter(value),
  };
}

const triggerFields = [
  flag("enabled"),
  parsed("configuration", readRecord),
  text("timezone"),
  oneOf("misfirePolicy", TRIGGER_MISFIRE_POLICIES),
  integer("maxCatchUp"),
] as const;

const definition = argument("definitionId", (payload, key) => {
  const id = readString(payload, key);
  return isUuid(id) ? id : refusePayload();
});

const readDeliveryRequest = recordReader(page, pageSize, orNone(bounded("query", 200)));
const readVariableRequest = recordReader(
  page,
  pageSize,
  optional(bounded("query", 200)),
  optional(oneOf("kind", ["ALL", ...VARIABLE_KINDS])),
  optional(oneOf("category", VARIABLE_CATEGORIES)),
);

const replayReason = argument("reason", (payload, key) => {
  const length = readString(payload, key).trim().length;
  return length >= 1 && length <= 500 ? readString(payload, key) : refusePayload();
});

/** Who may do what with orchestrations, what starts them by itself, and the values that they share. */
export const governanceRequests = {
  loadTriggerPage: request(
    workspace,
    parsed("request", readTriggerPageRequest),
    first(locale),
  ).returns<OrchestrationTriggerPage>(),
  createTrigger: request(
    workspace,
    record("draft", text("definitionId"), oneOf("type", TRIGGER_TYPES), ...triggerFields),
    first(locale),
  ).returns<CreatedOrchestrationTrigger>(),
  updateTrigger: request(
    workspace,
    trigger,
    version,
    record("draft", optional(definition), ...triggerFields),
    first(locale),
  ).returns<OrchestrationTrigger>(),
  deleteTrigger: request(workspace, trigger, count("version"), first(locale)),
  bindTriggerRunAs: request(
    workspace,
    trigger,
    count("version"),
    record("request", text("snapshotId"), text("grantId"), argument("grantVersion", from(1))),
    first(locale),
  ).returns<OrchestrationTrigger>(),
  rotateTriggerSecret: request(
    workspace,
    trigger,
    count("version"),
    first(locale),
  ).returns<IssuedWebhookSecret>(),
  loadTriggerDeliveries: request(
    workspace,
    trigger,
    parsed("request", (value): TriggerDeliveryPageRequest => ({
      query: undefined,
      ...readDeliveryRequest(value),
    })),
    first(locale),
  ).returns<TriggerDeliveryPage>(),
  replayTriggerDelivery: request(
    workspace,
    trigger,
    text("deliveryId"),
    count("version"),
    spread(text("requestId"), replayReason),
    first(locale),
  ),

  updateWorkspacePolicy: request(
    workspace,
    parsed("policy", readWorkspacePolicy),
    locale,
  ).returns<OrchestrationWorkspacePolicy>(),
  /** How run views show what happened. */
  loadExecutionDetailDisplay: request(workspace, locale).returns<
    OrchestrationPolicySettings["executionDetailDisplay"]
  >(),
  loadWorkspacePolicyAuditPage: request(
    workspace,
    parsed("request", readPolicyAuditRequest),
    locale,
  ).returns<PolicyAuditPage>(),
  cleanupExpiredData: request(workspace, locale).returns<CleanupResult>(),
  loadUsageAccess: request(workspace, orchestration, locale).returns<OrchestrationUsageAccess>(),
  updateUsageAccess: request(
    workspace,
    orchestration,
    record(
      "request",
      oneOf("scope", USAGE_SCOPES),
      argument("memberIds", (payload, key) => {
        const ids = readStringArrayWithoutCountLimit(payload, key);
        return ids.length <= 500 ? ids : refusePayload();
      }),
      count("expectedVersion"),
    ),
    locale,
  ).returns<OrchestrationUsageAccess>(),

  loadVariablePage: request(
    workspace,
    parsed("request", readVariableRequest as (value: unknown) => OrchestrationVariablePageRequest),
    locale,
  ).returns<OrchestrationVariablePage>(),
  saveVariable: request(
    workspace,
    orchestration,
    spread(
      orNull(text("id")),
      orNull(version),
      text("name"),
      oneOf("kind", VARIABLE_KINDS),
      text("storedValue"),
      text("description"),
      orNull(text("bindingName")),
    ),
    locale,
  ),
  deleteVariable: request(
    workspace,
    orchestration,
    spread(orNull(text("id")), orNull(version), orNull(text("bindingName"))),
    locale,
  ),
  testDatabaseConnection: request(workspace, text("connectionUri"), orNull(text("variableId")), locale),
  loadDatabaseSchema: request(workspace, text("variableId"), locale).returns<DatabaseSchema>(),
};
