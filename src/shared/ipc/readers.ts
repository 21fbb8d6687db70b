/*
 * Reads the fields of request payloads into narrow types, adding closed lists of values, defaults,
 * size limits and normalising to the general readers of `payload.ts`. Each reader either returns a
 * value that passed its checks or throws, so callers need no test of their own. Some take the
 * payload and look up a key, while others take the bare value. Nothing is kept between calls.
 */
import { MODEL_COMPATIBILITY_PROFILES } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import {
  hasControlCharacter,
  hasExactKeys,
  isRecord,
  isUuid,
} from "@corvane/client-sdk/validation/values.ts";
import {
  readField,
  readFiniteNumber,
  readNullableString,
  readOneOf,
  readRecord,
  readString,
  readStringArrayAllowEmpty,
  refusePayload,
} from "./payload.ts";
import {
  workbenchApprovalPolicies,
  workbenchDirectoryBindings,
  workbenchExecutionLocations,
  workbenchRunModes,
} from "../workbench/sessions.ts";
import { assertOrchestrationGraphFields } from "../orchestrations/graphFields.ts";

/** Readers that the rows of several groups share. */

const choice =
  <const Value extends string>(usualKey: string, allowed: readonly Value[]) =>
  (payload: unknown, key = usualKey): Value =>
    readOneOf(payload, key, allowed);

/**
 * The key is only a default: `readReleaseChannel({ channel: "beta" })` gives "beta", and a second
 * argument reads the same choice from another key. An absent key is refused.
 */
export const readReleaseChannel = choice("channel", ["stable", "beta"]);
export const readWorkflowRecorderControlPhase = choice("phase", [
  "recording",
  "paused",
  "stopping",
  "completed",
  "failed",
]);
export const readRuduzororKind = choice("kind", ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD"]);
export const readKnowledgeDecision = choice("decision", ["ACTIVE", "REJECTED"]);
export const readKnowledgeVisibility = choice("visibility", ["WORKSPACE", "OWNER", "CUSTOM"]);
export const readRuntimeVisibility = choice("visibility", ["PRIVATE", "WORKSPACE"]);
export const readRuntimeDeletionMode = choice("mode", [
  "REFUSE_REFERENCES",
  "ARCHIVE_REFERENCES",
  "DELETE_REFERENCES",
]);
export const readPersonalWikiEntryKind = choice("kind", ["DIRECTORY", "MARKDOWN", "FILE"]);
export const readSkillLayer = choice("layer", ["PERSONAL", "WORKSPACE"]);
export const readPinTarget = choice("targetType", ["WORK_ITEM", "PROJECT"]);
/**
 * The list comes from the sessions module, so a run mode added there is accepted here as well.
 */
export const readWorkbenchRunMode = choice("mode", workbenchRunModes);
export const readWorkbenchDirectoryBinding = choice("directoryBinding", workbenchDirectoryBindings);
export const readWorkbenchExecutionLocation = choice("executionLocation", workbenchExecutionLocations);
export const readWorkbenchMessageDelivery = choice("delivery", ["steer", "queue", "followup"]);
export const readWorkbenchApprovalPolicy = choice("approvalPolicy", workbenchApprovalPolicies);
export const readSpeechMode = choice("speechMode", ["STREAMING", "BATCH"]);
export const readModelCompatibilityProfile = choice("compatibilityProfile", MODEL_COMPATIBILITY_PROFILES);
export const readEditableRole = choice("role", ["OWNER", "ADMIN", "MEMBER", "VIEWER"]);

/**
 * Narrower than `readRuduzororKind`, as "SQUAD" is refused. `readAgentResourceKind` gets here only
 * when the field is not null; null gives "AGENT", but an absent key is refused.
 */
const readAgentOrEmployee = choice("resourceKind", ["AGENT", "DIGITAL_EMPLOYEE"]);

/** An agent, unless the page says otherwise. */
export const readAgentResourceKind = (payload: unknown) =>
  readNullableString(payload, "resourceKind") === undefined ? "AGENT" : readAgentOrEmployee(payload);

/**
 * Reached for null too, since the default below covers undefined alone; null is not in the list
 * and is refused.
 */
const readChannelProvider = choice("provider", ["WECOM", "WEIXIN", "FEISHU"]);

/** The key may miss or hold nothing. */
export const readAssistantChannelProvider = (payload: unknown) =>
  readRecord(payload)["provider"] === undefined ? "WECOM" : readChannelProvider(payload);

/**
 * Takes the bare value, wrapped in a record so that `readOneOf` can serve.
 */
export const readOrchestrationLayoutDirection = (value: unknown) =>
  readOneOf({ value }, "value", ["DOWN", "RIGHT"]);

export const auditQueryEnum = <const Value extends string>(
  value: unknown,
  allowed: readonly Value[],
): Value | undefined => (value === undefined ? undefined : readOneOf({ value }, "value", allowed));

/**
 * Lower case gives one spelling per id, so that later comparisons as text do not depend on the
 * sender's.
 */
export const readAuditEventId = (value: unknown): string =>
  isUuid(value) ? value.toLowerCase() : refusePayload();

export const auditQueryUuid = (value: unknown): string | undefined =>
  value === undefined ? undefined : readAuditEventId(value);

export function readNotificationIds(payload: unknown): string[] {
  // Takes 0 to 200 texts, and the next line rules out 0. `readStringArray` would also refuse an
  // empty list, but stops at 16.
  const ids = readStringArrayAllowEmpty(payload, "ids", 200);
  return ids.length > 0 ? ids : refusePayload();
}

export const readModelList = (payload: unknown, key = "models") =>
  readStringArrayAllowEmpty(payload, key, 1000);

export function readOrchestrationStringArray(payload: unknown, key: string): string[] {
  const texts = readStringArrayAllowEmpty(payload, key, 500);
  // A blank text such as " " passes, as only the length counts; an empty list passes too.
  return texts.every(({ length }) => length >= 1 && length <= 200) ? texts : refusePayload();
}

export function readOrchestrationPoint(value: unknown): { readonly x: number; readonly y: number } {
  const record = readRecord(value);
  // Comes before the numbers are read, so that a missing coordinate is reported by name and not by
  // the bare code of `readFiniteNumber`.
  assertOrchestrationGraphFields(record, ["x", "y"]);
  return { x: readFiniteNumber(record, "x"), y: readFiniteNumber(record, "y") };
}

export function readValueFlowArray<Item>(
  payload: unknown,
  key: string,
  reader: (item: unknown) => Item,
): Item[] {
  const items = readField(payload, key);
  // The count is tested before any item is read. The arrow passes the item alone: given straight
  // to `map`, a reader with an optional key as its second parameter would take the index for that
  // key.
  return Array.isArray(items) && items.length <= 500 ? items.map((item) => reader(item)) : refusePayload();
}

/** A new record of exactly these texts. */
function readTextRecord<const Key extends string>(value: unknown, ...keys: readonly Key[]) {
  // An extra key is refused, not dropped.
  if (!isRecord(value) || !hasExactKeys(value, keys)) return refusePayload();
  return Object.fromEntries(keys.map((key) => [key, readString(value, key)])) as Record<Key, string>;
}

export const readValueFlowBinding = (value: unknown) => readTextRecord(value, "stageId", "key", "value");

export const readWorkspaceCreate = (payload: unknown) =>
  readTextRecord(payload, "name", "slug", "workItemPrefix");

export function readWorkItemMemberAssignee(payload: unknown): {
  readonly type: "MEMBER";
  readonly id: string;
} {
  // The id may be any string, even an empty one.
  const { type, id } = readTextRecord(payload, "type", "id");
  return type === "MEMBER" ? { type, id } : refusePayload();
}

/** The caller has tested the keys. */
export function readOrganizationInput(payload: unknown): {
  readonly name: string;
  readonly description: string;
  readonly parentId?: string;
} {
  const input = { name: readString(payload, "name"), description: readString(payload, "description") };
  const { parentId } = readRecord(payload);
  // Without a parent the key is left out of the result altogether. Null is not undefined, so it
  // reaches `readString` and is refused.
  return parentId === undefined ? input : { ...input, parentId: readString(payload, "parentId") };
}

export function readOrganizationImportText(value: string, maximum: number): string {
  // Trimmed before it is measured: "  ab " with a maximum of 2 passes and comes back as "ab".
  const text = value.trim();
  return text.length <= maximum && !hasControlCharacter(text) ? text : refusePayload();
}

/**
 * Ends with one character other than ")", so a link without an id does not count.
 */
const DELEGATE_LINK = /\]\(mention:\/\/(?:agent|digital_employee|squad)\/[^)]/i;

/** Whether a prompt names who is to do it; such a prompt gets no work partner added. */
export function hasExplicitWorkbenchDelegate(prompt: string): boolean {
  const link = DELEGATE_LINK.exec(prompt);
  return link !== null && prompt.includes(")", link.index + link[0].length);
}
