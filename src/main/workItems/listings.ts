/*
 * Reads lists of work items for the desktop: searches, pages with a cursor, the member's own work,
 * and the smaller lists of mentions, activity, completion notices and ids for badges. Each method
 * resolves the context of the workspace first and makes its requests with the tenant and bearer
 * from it. Rows are normalised or read through a schema before they are returned. The lists for
 * badges turn a failed read into an empty result and a warning.
 */
import { retryBackgroundRead } from "@corvane/client-sdk/async/retry.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { requestEnum, responseList } from "@corvane/client-sdk/validation/checks.ts";
import { list, mapped, timestamp } from "@corvane/client-sdk/validation/schemas.ts";
import { isWorkItemUnavailable } from "@corvane/client-sdk/workItems/errorCodes.ts";
import { loadWorkMonitorPage } from "@corvane/client-sdk/workItems/monitor.ts";
import type { WorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import type { DesktopWorkItem, WorkItemPage } from "@corvane/client-sdk/workItems/records.ts";
import {
  normalizeWorkItem,
  readResponse,
  RESPONSE_INVALID,
  responseString,
  responseText,
  responseUuid,
} from "@corvane/client-sdk/workItems/responses.ts";
import {
  isRunningWorkItemExecutionState,
  MAX_WORK_CURSOR,
  MY_WORK_SCOPES,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import * as z from "zod/mini";
import { readDetail, type WorkItemContext, type WorkItemsCore } from "./context.ts";

const PAGE_SIZE = 100;
/**
 * Both the number asked for and the bound on the response, so the two can't disagree.
 */
const MAX_MENTIONS = 200;
/**
 * The largest number of ids that one activity request carries.
 */
const ACTIVITY_CHUNK_SIZE = 200;
const MAX_COMPLETION_NOTICES = 500;
const ACTIVITY_INVALID = "DESKTOP_WORK_ITEM_ACTIVITY_RESPONSE_INVALID";

/**
 * Has an operation for each scope but "all". `listMine` also walks these values, so a scope that
 * is added here becomes part of "all".
 */
const MY_WORK_OPERATIONS = {
  assigned: "listWorkAssignedToMeV1",
  created: "listWorkCreatedByMeV1",
  workers: "listWorkAssignedToMyWorkersV1",
} as const;

/**
 * Only a literal `true` counts as needing a response. A missing or different value becomes false
 * and doesn't fail the row.
 */
const mentionSchema = z.lazy(() =>
  z.object({
    workItemId: responseUuid,
    commentId: responseUuid,
    authorId: responseUuid,
    mentionedAt: timestamp,
    needsResponse: mapped(z.optional(z.unknown()), (value) => value === true),
  }),
);

const activitySchema = z.lazy(() =>
  z.object({
    workItemId: responseUuid,
    eventId: responseUuid,
    actorId: responseUuid,
    type: responseText(100),
    occurredAt: timestamp,
    summary: responseString(2000, 0),
  }),
);

const noticesSchema = z.lazy(() =>
  list(
    z.object({ eventId: responseUuid, workItemId: responseUuid, occurredAt: timestamp }),
    MAX_COMPLETION_NOTICES,
  ),
);

/**
 * Serves the plain list and the single scopes alike. `nextCursor` is left out when the server
 * sends null or nothing, so its absence marks the last page.
 */
async function readPage(
  { client, bearer, tenantId }: WorkItemContext,
  operation: "listWorkItems" | (typeof MY_WORK_OPERATIONS)[keyof typeof MY_WORK_OPERATIONS],
  cursor: string,
): Promise<WorkItemPage> {
  const { items, nextCursor } = await client[operation](cursor, PAGE_SIZE, bearer);
  return {
    items: responseList(items, RESPONSE_INVALID).map((item) => normalizeWorkItem(item, tenantId)),
    ...(nextCursor !== undefined && nextCursor !== null && { nextCursor }),
  };
}

/**
 * Checks the length alone, and a cursor of exactly the maximum passes. What it contains is left to
 * the server.
 */
function requireCursor(cursor: string): void {
  if (cursor.length > MAX_WORK_CURSOR) throw new Error("DESKTOP_WORK_ITEMS_CURSOR_INVALID");
}

/** The latest copy of each item, newest first. */
function mergeItems(items: readonly DesktopWorkItem[]): DesktopWorkItem[] {
  // Compared as instants, since strings with different offsets or precision wouldn't sort by time.
  const time = ({ updatedAt }: DesktopWorkItem) => Date.parse(updatedAt);
  const byId = new Map<string, DesktopWorkItem>();
  for (const item of items) {
    const kept = byId.get(item.id);
    // An item can be in several scopes, and the copies may differ if it changes between the
    // requests. Of copies from 10:00 and 10:05 the later one stays; with equal times the first one
    // does.
    if (!kept || time(item) > time(kept)) byId.set(item.id, item);
  }
  return [...byId.values()].toSorted((one, other) => time(other) - time(one));
}

export function workItemListings({ client, context }: WorkItemsCore) {
  /** These only feed badges, which are hidden when the executions can't be read. */
  const idsInState =
    (matches: (state: string) => boolean) =>
    async (workspaceId: string): Promise<string[]> => {
      // Stands outside the `try`: a workspace that can't be resolved still throws, and only a
      // failed list of executions gives an empty result.
      const { tenantId, bearer } = await context(workspaceId);
      try {
        const executions = await client.listExecutionsV1(tenantId, bearer);
        // The list is asked for by tenant, so other workspaces are filtered out here. An execution
        // without a work item turns into an empty array, which `flatMap` drops.
        const ids = executions
          .filter(
            (each) => each.workspaceId === workspaceId && !each.orchestrationChild && matches(each.state),
          )
          .flatMap(({ workItemId }) => workItemId ?? []);
        // An item with several matching executions counts once.
        return [...new Set(ids)];
      } catch (failure) {
        console.warn("[desktop] DESKTOP_WORK_EXECUTION_LIST_FAILED", { code: failureCode(failure) });
        return [];
      }
    };

  return {
    async search(workspaceId: string, query: WorkMonitorQuery) {
      const { client: bound, bearer, tenantId } = await context(workspaceId);
      return loadWorkMonitorPage(bound, bearer, tenantId, query, (objectId) =>
        inlineContentUrl(workspaceId, objectId),
      );
    },

    async list(workspaceId: string, cursor = "") {
      const call = await context(workspaceId);
      requireCursor(cursor);
      return readPage(call, "listWorkItems", cursor);
    },

    /** "all" joins the first pages of the other scopes and can't be continued. */
    async listMine(workspaceId: string, scope: string, cursor = ""): Promise<WorkItemPage> {
      const call = await context(workspaceId);
      requireCursor(cursor);
      const known = requestEnum(scope, MY_WORK_SCOPES, "DESKTOP_WORK_ITEMS_SCOPE_INVALID");
      if (known !== "all") return readPage(call, MY_WORK_OPERATIONS[known], cursor);
      // The scopes are read at the same time, and one that fails fails them all. Three pages of up
      // to 100 items are merged, and no cursor is returned, as there isn't one that would fit all
      // three.
      const pages = await Promise.all(
        Object.values(MY_WORK_OPERATIONS).map((operation) => readPage(call, operation, "")),
      );
      return { items: mergeItems(pages.flatMap(({ items }) => items)) };
    },

    listRunningWorkItemIds: idsInState(isRunningWorkItemExecutionState),
    listAwaitingApprovalWorkItemIds: idsInState((state) => state.toUpperCase() === "AWAITING_APPROVAL"),

    async listMentionedToMe(workspaceId: string) {
      const call = await context(workspaceId);
      const rows = await call.client.listWorkMentionedToMeV1(MAX_MENTIONS, call.bearer);
      return responseList(rows, "DESKTOP_WORK_ITEM_MENTIONS_RESPONSE_INVALID", MAX_MENTIONS).map((row) =>
        readResponse(mentionSchema, row),
      );
    },

    async listLatestActivities(workspaceId: string, workItemIds: readonly string[]) {
      const call = await context(workspaceId, ...workItemIds);
      // Duplicates go first, so they neither fill the chunks nor raise the limit on the rows
      // below.
      const ids = [...new Set(workItemIds)];
      // 450 different ids give indexes 0–199, 200–399 and 400–449, so three requests. No ids give
      // no chunks and no request.
      const chunks = Map.groupBy(ids, (_id, index) => Math.floor(index / ACTIVITY_CHUNK_SIZE));
      const responses = await Promise.all(
        [...chunks.values()].map((chunk) =>
          call.client.listLatestWorkItemActivityV1(chunk.join(","), call.bearer),
        ),
      );
      const rows = responses.flatMap((response) => responseList(response, ACTIVITY_INVALID));
      // The joined rows are checked once more, now with the number of different ids as the limit,
      // since each id has at most one latest activity.
      return responseList(rows, ACTIVITY_INVALID, ids.length).map((row) => readResponse(activitySchema, row));
    },

    async listTaskCompletionAttention(workspaceId: string) {
      const { tenantId, bearer } = await context(workspaceId);
      return readResponse(noticesSchema, await client.listTaskCompletionAttentionV1(tenantId, bearer));
    },

    async markTaskCompletionAttentionViewed(workspaceId: string, workItemId: string) {
      const { tenantId, bearer } = await context(workspaceId, workItemId);
      await client.markTaskCompletionAttentionReadV1(tenantId, workItemId, bearer);
    },

    async get(workspaceId: string, workItemId: string) {
      const call = await context(workspaceId, workItemId);
      // The failure is translated only after the retries, so they still see the original one. It
      // is also kept as the cause.
      const response = await retryBackgroundRead(() =>
        call.client.getWorkItem(workItemId, call.bearer),
      ).catch((cause: unknown) => {
        throw isWorkItemUnavailable(cause) ? new Error("WORK_ITEM_UNAVAILABLE", { cause }) : cause;
      });
      return readDetail(response, call);
    },
  };
}
