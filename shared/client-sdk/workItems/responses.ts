/*
 * Turns untyped control plane answers into work items, details, labels and files of one tenant.
 * Schemas check the fields first; the normalizing functions then compare the tenant and fill in
 * derived values. A detail is read twice from the same raw value, once as a plain item and once
 * for its additional fields, and the two results are merged. Files skip the schemas and have their
 * tenant, owner and hash tested directly.
 */
import * as z from "zod/mini";
import { parse, withCode, type Schema } from "../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  emptyAsAbsent,
  list,
  mapped,
  timestamp,
  uuid,
  withFallback,
} from "../validation/schemas.ts";
import { TEXT_KINDS } from "../text/textKind.ts";
import { isPlainText, isRecord, isString, present } from "../validation/values.ts";
import type {
  DesktopWorkItem,
  WorkItemDetail,
  WorkItemFile,
  WorkItemHumanDecision,
  WorkItemLabel,
} from "./records.ts";
import type { TaskCollaborationOptions } from "./taskCollaboration.ts";
import { workItemUserTextsSchema } from "./userTexts.ts";
import { HUMAN_DECISIONS, parseWorkExecutionLocation } from "./vocabulary.ts";

/** Validates the control plane's work item records. One bad field rejects the whole response. */

export const RESPONSE_INVALID = "DESKTOP_WORK_ITEMS_RESPONSE_INVALID";
export const COLLABORATION_RESPONSE_INVALID = "DESKTOP_WORK_COLLABORATION_RESPONSE_INVALID";
const LABEL_INVALID = "DESKTOP_WORK_LABEL_RESPONSE_INVALID";

/**
 * Gives the schemas read through it one error code, whichever field failed.
 */
export const readResponse = <Value>(schema: Schema<Value>, value: unknown): Value =>
  parse(schema, value, RESPONSE_INVALID);

export const responseText = (max = Infinity, min = 1) => boundedString(max, min).check(z.refine(isPlainText));
export const responseOptionalText = (max?: number) => emptyAsAbsent(responseText(max));
/**
 * Lower-casing gives one spelling per id, so that ids can be compared as plain strings.
 */
export const responseUuid = /* @__PURE__ */ z.lazy(() => mapped(uuid, (id) => id.toLowerCase()));
export const responseString = (max: number, min = 1) =>
  withCode(responseText(max, min), COLLABORATION_RESPONSE_INVALID);

/** A missing field and `null` become `undefined`. */
export const absentOrNull = <Value>(schema: Schema<Value>) =>
  z.optional(mapped(z.nullish(schema), (value) => value ?? undefined));

/**
 * Forgives a wrong type but not a wrong text: 42 or null becomes undefined, while a string that
 * fails the schema still rejects the response.
 */
const ifString = (schema: Schema<string>) =>
  z.optional(
    z.pipe(
      z.transform((value: unknown): unknown => (isString(value) ? value : undefined)),
      z.optional(schema),
    ),
  );

/** The strings of a list; anything else counts as empty. */
export const stringEntries = /* @__PURE__ */ z.lazy(() =>
  mapped(z.optional(z.unknown()), (value) => (Array.isArray(value) ? value.filter(isString) : [])),
);

export const assigneeSchema = z.lazy(() =>
  compact(
    z.object({
      type: responseText(50),
      id: responseText(36),
      displayType: responseOptionalText(50),
      displayName: responseOptionalText(100),
      memberStatus: responseOptionalText(20),
    }),
  ),
);

/**
 * Status and priority are bounded text rather than enums, so values from a newer control plane
 * pass. In `assignees`, null entries are dropped and a value that is no array counts as absent,
 * but a malformed entry still rejects the item. `desensitizationEnabled` stays undefined when
 * missing; otherwise anything except true reads as false.
 */
const itemSchema = z.lazy(() =>
  z.object({
    taskCollaboration: absentOrNull(z.custom<TaskCollaborationOptions>()),
    id: responseText(36),
    identifier: responseText(100),
    title: responseText(500),
    status: responseText(50),
    priority: responseText(50),
    executionLocationPreference: mapped(
      withFallback(z.unknown(), "LOCAL_RUNTIME"),
      parseWorkExecutionLocation,
    ),
    desensitizationEnabled: z.optional(
      z.transform((value) => (value === undefined ? undefined : value === true)),
    ),
    conversationExecutorId: ifString(z.string()),
    assignee: absentOrNull(assigneeSchema),
    assignees: z.optional(
      z.pipe(
        z.transform((value: unknown): unknown[] | undefined =>
          Array.isArray(value) ? value.filter((entry) => entry !== null) : undefined,
        ),
        z.optional(z.array(assigneeSchema)),
      ),
    ),
    parentId: responseOptionalText(36),
    createdAt: ifString(timestamp),
    updatedAt: timestamp,
    description: responseOptionalText(),
    descriptionKind: z.optional(z.enum(TEXT_KINDS)),
    dueDate: responseOptionalText(100),
    projectId: ifString(responseText(36)),
    projectName: responseOptionalText(200),
    originType: responseOptionalText(100),
    originId: ifString(responseText(36)),
    createdBy: ifString(responseText(36)),
    creatorLabel: responseOptionalText(100),
    creatorStatus: responseOptionalText(20),
    allowedActions: stringEntries,
  }),
);

const humanDecisionSchema = z.lazy(() =>
  compact(
    z.object({
      status: z.enum(["PENDING", ...HUMAN_DECISIONS]),
      prompt: responseOptionalText(),
      comment: responseOptionalText(4000),
      decidedBy: responseOptionalText(36),
      decidedAt: absentOrNull(timestamp),
    }),
  ),
);

/**
 * Also runs as a transform inside detailSchema, where a missing or null decision must not reach
 * the schema, which requires a status.
 */
export const parseWorkItemHumanDecision = (value: unknown): WorkItemHumanDecision | undefined =>
  value === undefined || value === null ? undefined : readResponse(humanDecisionSchema, value);

const fullTextSchema = z.lazy(() =>
  z.object({ id: responseUuid, fileName: responseText(255), length: count, missing: count }),
);

/**
 * Reads `originId` and `createdAt` again, more strictly: a numeric `originId` is ignored by
 * itemSchema but rejected here. `number`, `manualRank` and `createdAt` may be missing, because
 * normalizeWorkItemDetail supplies them.
 */
const detailSchema = z.lazy(() =>
  z.object({
    startDate: responseOptionalText(100),
    acceptanceCriteria: withFallback(list(responseText(1000)), []),
    userTexts: absentOrNull(workItemUserTextsSchema),
    collaborators: absentOrNull(z.array(assigneeSchema)),
    originId: absentOrNull(responseText(36)),
    number: z.optional(count),
    manualRank: z.optional(z.number()),
    createdAt: absentOrNull(timestamp),
    humanDecision: z.optional(z.transform(parseWorkItemHumanDecision)),
    fullText: absentOrNull(fullTextSchema),
    version: count,
  }),
);

const tenantSchema = z.lazy(() => z.object({ tenantId: absentOrNull(responseText(36)) }));

/** Older control planes leave the tenant out; a response that raced with a workspace switch names another. */
export function normalizeWorkItem(value: unknown, tenantId: string): DesktopWorkItem {
  // Runs before the item is read, so a record of another workspace gets the mismatch error even if
  // its other fields are malformed. An absent or null tenant passes as the expected one.
  if ((readResponse(tenantSchema, value).tenantId ?? tenantId) !== tenantId) {
    throw new Error("DESKTOP_WORK_ITEM_WORKSPACE_MISMATCH");
  }
  const item = readResponse(itemSchema, value);
  // A list takes precedence over the single assignee, even when empty; without a list, the single
  // assignee becomes a list of one. An empty result is stored as undefined.
  const assignees = item.assignees ?? (item.assignee ? [item.assignee] : []);
  return present({ ...item, assignees: assignees.length > 0 ? assignees : undefined });
}

export function normalizeWorkItemDetail(value: unknown, tenantId: string): WorkItemDetail {
  const item = normalizeWorkItem(value, tenantId);
  const detail = readResponse(detailSchema, value);
  // "TEAM-42" gives 42. An identifier without a trailing dash and digits gives NaN, which, like a
  // number too large to be exact, becomes 0 on the next line.
  const suffix = Number(/-(\d+)$/.exec(item.identifier)?.[1]);
  const number = detail.number ?? (Number.isSafeInteger(suffix) ? suffix : 0);
  // Defaults replace only undefined, so a rank of 0 is kept.
  const { manualRank = number, createdAt = item.updatedAt } = detail;
  // The spread order matters: the stricter detail fields override the item's, and the computed
  // values override both.
  return present({ ...item, ...detail, tenantId, number, manualRank, createdAt });
}

const labelSchema = z.lazy(() =>
  z.object({
    id: responseText(36),
    tenantId: responseText(36),
    name: responseText(120),
    color: responseText(7),
    version: count,
    createdAt: timestamp,
    updatedAt: timestamp,
  }),
);

/**
 * Unlike a work item, a label must name its tenant. The schema only caps the colour at 7
 * characters, so "#fff" gets through it and fails the pattern here, with the label's own error
 * code.
 */
export function normalizeLabel(value: unknown, tenantId: string): WorkItemLabel {
  const label = readResponse(labelSchema, value);
  if (label.tenantId !== tenantId || !/^#[0-9a-f]{6}$/i.test(label.color)) throw new Error(LABEL_INVALID);
  return label;
}

/** Without `ownerId` any owner of those types passes. */
export function normalizeFile(
  value: unknown,
  tenantId: string,
  ownerTypes: readonly string[],
  ownerId?: string,
): WorkItemFile {
  // Anything that is no record becomes an empty object, which then fails the tenant test and gets
  // the same error as a foreign file.
  const file = (isRecord(value) ? value : {}) as unknown as WorkItemFile;
  const isOwned = ownerTypes.includes(file.ownerType) && (ownerId === undefined || file.ownerId === ownerId);
  if (
    file.tenantId !== tenantId ||
    !isOwned ||
    !isString(file.sha256) ||
    !/^[0-9a-f]{64}$/i.test(file.sha256)
  ) {
    throw new Error("DESKTOP_WORK_FILE_RESPONSE_INVALID");
  }
  // A shallow copy, so changing its top-level fields leaves the received value alone.
  return { ...file };
}

/** A listed file belongs to the item, or one of its comments refers to it, such as an agent's result. */
export function parseWorkItemListedFile(value: unknown, tenantId: string, workItemId: string): WorkItemFile {
  const { commentIds, ownerType } = (isRecord(value) ? value : {}) as Partial<WorkItemFile>;
  // With comment references, the file's own owner type is passed as the allowed one and no owner
  // id is given, so tenant and hash decide. An empty or missing list requires this item as the
  // owner.
  return commentIds?.length && ownerType
    ? normalizeFile(value, tenantId, [ownerType])
    : normalizeFile(value, tenantId, ["WORK_ITEM", "WORK_ITEM_COMMENT"], workItemId);
}
