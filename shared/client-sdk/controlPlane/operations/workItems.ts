/*
 * Declares the central calls on work items: searching and listing, reading, creating quickly,
 * updating, deciding, duplicating and deleting, along with parents and children, dependencies,
 * labels and files. Most use boundOperation and name just the item; completion notices and the
 * file list use operation and spell out their tenant or workspace. Changes to an existing item
 * generally list the version the caller last saw, which the bulk update carries for each entry in
 * its body. The schemas for actors and common fields are exported so that the full creation
 * request can build on them.
 */
import * as z from "zod/mini";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import { count, list, multiline, parsedBy, uuid } from "../../validation/schemas.ts";
import type { WorkMonitorQuery } from "../../workItems/monitorQuery.ts";
import type {
  TaskCompletionNotice,
  WorkItemAssignee,
  WorkItemActivity,
  WorkItemDependencies,
  WorkItemDetail,
  WorkItemFile,
  WorkItemLabel,
  WorkItemMention,
  WorkItemPage,
} from "../../workItems/records.ts";
import type { WorkMonitorItem } from "../../workItems/monitor.ts";
import { normalizeWorkItemSchedule } from "../../workItems/schedule.ts";
import { parseTaskCollaborationOptions } from "../../workItems/taskCollaboration.ts";
import { workItemUserTextsSchema } from "../../workItems/userTexts.ts";
import {
  HUMAN_DECISIONS,
  MAX_ACCEPTANCE_CRITERIA,
  MAX_ACCEPTANCE_CRITERION,
  MAX_WORK_DESCRIPTION,
  MAX_WORK_TITLE,
  WORK_ACTOR_TYPES,
  WORK_EXECUTION_LOCATIONS,
  WORK_ITEM_STATUSES,
  WORK_PRIORITIES,
} from "../../workItems/vocabulary.ts";
import { body, boundOperation, operation } from "../operation.ts";

/**
 * Actions on one item append a colon and a verb, as in "/v1/work-items/{workItemId}:decide", while
 * things that belong to it follow a slash, as in "/children".
 */
const ITEM = "/v1/work-items/{workItemId}";
/**
 * Scoped to the tenant alone, with no workspace in the route. Marking as read goes by workItemId,
 * not by the id of a notice.
 */
const ATTENTION = "/v1/tenants/{tenantId}/task-completion-attention";

/**
 * Both type and id are required, so an actor cannot be given by id alone. Quick creation does not
 * use this schema: it accepts the type MEMBER only.
 */
export const workActorSchema = z.lazy(() => z.object({ type: z.enum(WORK_ACTOR_TYPES), id: uuid }));

/**
 * The flag is the one difference between the two dates: startDate passes false and dueDate passes
 * true, so swapping them would change how a due date is normalized. The cast has no effect at run
 * time, and normalizeWorkItemSchedule receives whatever value was sent.
 */
const schedule = (endOfDay: boolean) =>
  parsedBy((value) => normalizeWorkItemSchedule(value as string, endOfDay));

/** What creating and updating have in common. Spread it into a schema to add fields. */
export const workItemFields = () => ({
  title: z.optional(multiline(MAX_WORK_TITLE, 1)),
  description: z.optional(multiline(MAX_WORK_DESCRIPTION)),
  status: z.optional(z.enum(WORK_ITEM_STATUSES)),
  priority: z.optional(z.enum(WORK_PRIORITIES)),
  assignee: z.optional(workActorSchema),
  assignees: z.optional(list(workActorSchema)),
  projectId: z.optional(uuid),
  parentId: z.optional(uuid),
  startDate: z.optional(schedule(false)),
  dueDate: z.optional(schedule(true)),
  acceptanceCriteria: z.optional(list(multiline(MAX_ACCEPTANCE_CRITERION, 1), MAX_ACCEPTANCE_CRITERIA)),
  userTexts: z.optional(workItemUserTextsSchema),
  desensitizationEnabled: z.optional(z.boolean()),
  executionLocationPreference: z.optional(z.enum(WORK_EXECUTION_LOCATIONS)),
  taskCollaboration: z.optional(parsedBy(parseTaskCollaborationOptions)),
});

/**
 * The shared fields are optional, which admits undefined but not null, so an assignee or parent
 * cannot be removed by sending null. Removal has its own flags: clearParent set to true takes the
 * item out of its parent, whereas leaving out parentId merely says nothing about it. The bulk
 * update has no such flag and requires a parentId in each patch, so it can move items but not
 * detach them.
 */
const updateSchema = z.lazy(() =>
  z.object({
    ...workItemFields(),
    clearAssignee: z.optional(z.boolean()),
    clearParent: z.optional(z.boolean()),
    clearStartDate: z.optional(z.boolean()),
    clearDueDate: z.optional(z.boolean()),
    originAssertion: z.optional(originAssertionSchema),
  }),
);

/**
 * Inferred from the schema, so a field added to workItemFields appears here and in the create
 * request together.
 */
export type WorkItemUpdateBody = z.infer<typeof updateSchema>;

/**
 * Extends the page that the plain lists return, so code written for a Page also accepts a search
 * result.
 */
export interface WorkItemSearchResponse extends WorkItemPage<WorkMonitorItem> {
  /**
   * The type promises a string for every key, but a lookup can still come back undefined when the
   * key is absent.
   */
  readonly avatarObjectIds: Readonly<Record<string, string>>;
  /**
   * This field and the two below may be missing or explicitly undefined, so a reader has to treat
   * both as not supplied, which differs from an empty list.
   */
  readonly labels?: readonly WorkItemLabel[] | undefined;
  readonly formerAssignees?: readonly WorkItemAssignee[] | undefined;
  /**
   * Keys are typed as plain strings rather than as the known statuses, so the compiler does not
   * catch a misspelt status.
   */
  readonly statusCounts?: Readonly<Record<string, number>> | undefined;
}

/**
 * Shared by the general list, the assigned, created and worker lists, and the children of an item.
 * Mentions and activity return plain arrays instead, with no page around them.
 */
type Page = WorkItemPage<WorkMonitorItem>;
/**
 * Attaching and detaching a label return this same list type as reading the labels, so a caller
 * can use the result without a second request.
 */
type Labels = readonly WorkItemLabel[];
/**
 * Holds no workItemId, since most of these lists are not about one item; the children's list puts
 * it in front.
 */
const paged = ["cursor", "limit"] as const;
/**
 * The version is no part of the path. Unlinking a dependency writes its names out, because
 * blockerId stands between the two. As linking raises the version by one, an item linked at
 * version 7 is at 8 afterwards, and an unlink that follows has to send 8.
 */
const versioned = ["workItemId", "expectedVersion"] as const;

/** Lists put what changed last first. */
export const workItemOperations = {
  searchWorkItemsV1: boundOperation("POST /v1/work-items:search", body<WorkMonitorQuery>())
    .role("VIEWER")
    .returns<WorkItemSearchResponse>(),
  listWorkItems: boundOperation("GET /v1/work-items", ...paged).returns<Page>(),
  listWorkAssignedToMeV1: boundOperation("GET /v1/my-work/assigned", ...paged).returns<Page>(),
  listWorkCreatedByMeV1: boundOperation("GET /v1/my-work/created", ...paged).returns<Page>(),
  /** The items on which agents have worked for the caller. */
  listWorkAssignedToMyWorkersV1: boundOperation("GET /v1/my-work/workers", ...paged).returns<Page>(),
  listWorkMentionedToMeV1: boundOperation("GET /v1/my-work/mentions", "limit").returns<
    readonly WorkItemMention[]
  >(),
  listLatestWorkItemActivityV1: boundOperation("GET /v1/work-item-activity", "workItemIds").returns<
    readonly WorkItemActivity[]
  >(),
  listTaskCompletionAttentionV1: operation(`GET ${ATTENTION}`, "tenantId").returns<
    readonly TaskCompletionNotice[]
  >(),
  markTaskCompletionAttentionReadV1: operation(
    `POST ${ATTENTION}/{workItemId}:read`,
    "tenantId",
    "workItemId",
  ),

  getWorkItem: boundOperation(`GET ${ITEM}`, "workItemId").returns<WorkItemDetail>(),
  /** Starts no agent. */
  quickCreateWorkItem: boundOperation(
    "POST /v1/work-items:quick-create",
    body(
      z.lazy(() =>
        z.object({
          title: multiline(MAX_WORK_TITLE, 1),
          parentId: z.optional(uuid),
          projectId: z.optional(uuid),
          userTexts: z.optional(workItemUserTextsSchema),
          assignee: z.optional(z.object({ type: z.literal("MEMBER"), id: uuid })),
        }),
      ),
    ),
  )
    .creates()
    .returns<WorkItemDetail>(),
  updateWorkItem: boundOperation(`PATCH ${ITEM}`, ...versioned, body(updateSchema)).returns<WorkItemDetail>(),
  /** All or none. */
  bulkUpdateWorkItems: boundOperation(
    "POST /v1/work-items:bulk-update",
    body(
      z.lazy(() =>
        z.object({
          items: list(
            z.object({ id: uuid, expectedVersion: count, patch: z.object({ parentId: uuid }) }),
            1000,
            1,
          ),
        }),
      ),
    ),
  ).returns<readonly WorkItemDetail[]>(),
  decideWorkItemHumanDecision: boundOperation(
    `POST ${ITEM}:decide`,
    ...versioned,
    body(z.lazy(() => z.object({ decision: z.enum(HUMAN_DECISIONS), comment: z.optional(multiline(4000)) }))),
  ).returns<WorkItemDetail>(),
  duplicateWorkItem: boundOperation(
    `POST ${ITEM}:duplicate`,
    "workItemId",
    body(z.lazy(() => z.object({ includeChildren: z.literal(false), titleSuffix: multiline(80, 1) }))),
  )
    .creates()
    .returns<WorkItemDetail>(),
  deleteWorkItem: boundOperation(`DELETE ${ITEM}`, ...versioned),

  /** Oldest first. */
  listChildWorkItems: boundOperation(`GET ${ITEM}/children`, "workItemId", ...paged).returns<Page>(),
  getParentWorkItem: boundOperation(`GET ${ITEM}/parent`, "workItemId").returns<WorkItemDetail>(),
  listWorkItemDependencies: boundOperation(
    `GET ${ITEM}/dependencies`,
    "workItemId",
  ).returns<WorkItemDependencies>(),
  /** Linking and unlinking raise the blocked item's version by one. */
  linkWorkItemDependency: boundOperation(
    `POST ${ITEM}/dependencies`,
    ...versioned,
    body(z.lazy(() => z.object({ blockerId: uuid }))),
  ),
  unlinkWorkItemDependency: boundOperation(
    `DELETE ${ITEM}/dependencies/{blockerId}`,
    "workItemId",
    "blockerId",
    "expectedVersion",
  ),

  listLabelsV1: boundOperation("GET /v1/work-labels").returns<Labels>(),
  listWorkItemLabelsV1: boundOperation(`GET ${ITEM}/labels`, "workItemId").returns<Labels>(),
  attachWorkItemLabelV1: boundOperation(
    `PUT ${ITEM}/labels/{labelId}`,
    "workItemId",
    "labelId",
  ).returns<Labels>(),
  detachWorkItemLabelV1: boundOperation(
    `DELETE ${ITEM}/labels/{labelId}`,
    "workItemId",
    "labelId",
  ).returns<Labels>(),

  /** The item's own files and those that its comments refer to. */
  listWorkItemFilesV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/work-items/{workItemId}/files",
    "tenantId",
    "workspaceId",
    "workItemId",
  ).returns<readonly WorkItemFile[]>(),
};
