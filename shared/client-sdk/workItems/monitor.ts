import * as z from "zod/mini";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { count, list } from "../validation/schemas.ts";
import { present } from "../validation/values.ts";
import type { WorkMonitorQuery } from "./monitorQuery.ts";
import type { WorkItemAssignee, WorkItemDetail, WorkItemLabel, WorkItemPage } from "./records.ts";
import {
  assigneeSchema,
  normalizeLabel,
  normalizeWorkItemDetail,
  readResponse,
  responseOptionalText,
  responseUuid,
} from "./responses.ts";

/** A row of a list. Its description is only the beginning. */
export interface WorkMonitorItem extends WorkItemDetail {
  readonly labels: readonly WorkItemLabel[];
  /** Of an unfinished execution; one that waits for a person goes first. */
  readonly executionState?: string | undefined;
  readonly commentCount: number;
  readonly childCount: number;
}

export interface WorkMonitorPage extends WorkItemPage<WorkMonitorItem> {
  /** By assignee id, for those who have a picture. */
  readonly avatarUrls: Readonly<Record<string, string>>;
  /** On a first page: all labels of the workspace, for the filter. */
  readonly labels?: readonly WorkItemLabel[] | undefined;
  /** With `withCounts`: the matches by status, whatever `statuses` says. */
  readonly statusCounts?: Readonly<Record<string, number>> | undefined;
  /** With `withCounts`: who has left, and still stands on tasks. */
  readonly formerAssignees?: readonly WorkItemAssignee[] | undefined;
}

const rowSchema = z.lazy(() =>
  z.object({
    labels: list(z.unknown()),
    executionState: responseOptionalText(64),
    commentCount: count,
    childCount: count,
  }),
);

const pageSchema = z.lazy(() =>
  z.object({
    items: list(z.unknown(), 100),
    nextCursor: responseOptionalText(2048),
    avatarObjectIds: z.record(z.string(), responseUuid),
    labels: z.optional(list(z.unknown())),
    statusCounts: z.optional(z.record(z.string(), count)),
    formerAssignees: z.optional(list(assigneeSchema)),
  }),
);

export function parseWorkMonitorItem(value: unknown, tenantId: string): WorkMonitorItem {
  const detail = normalizeWorkItemDetail(value, tenantId);
  const row = present(readResponse(rowSchema, value));
  return { ...detail, ...row, labels: row.labels.map((label) => normalizeLabel(label, tenantId)) };
}

/** `client` must be bound to the workspace. */
export async function loadWorkMonitorPage(
  client: Pick<ControlPlaneClient, "searchWorkItemsV1">,
  bearer: string,
  tenantId: string,
  query: WorkMonitorQuery,
  contentUrl: (objectId: string) => string,
): Promise<WorkMonitorPage> {
  const { avatarObjectIds, ...page } = readResponse(
    pageSchema,
    await client.searchWorkItemsV1(query, bearer),
  );
  return present({
    ...page,
    items: page.items.map((item) => parseWorkMonitorItem(item, tenantId)),
    labels: page.labels?.map((label) => normalizeLabel(label, tenantId)),
    avatarUrls: Object.fromEntries(
      Object.entries(avatarObjectIds).map(([id, objectId]) => [id, contentUrl(objectId)]),
    ),
  });
}
