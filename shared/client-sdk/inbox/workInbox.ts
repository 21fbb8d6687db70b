import * as z from "zod/mini";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { parse } from "../validation/parse.ts";
import { count, emptyAsAbsent, timestamp, uuid, withFallback } from "../validation/schemas.ts";
import type { WorkInboxQuery } from "./workInboxQuery.ts";

const itemSchema = z.lazy(() =>
  z.looseObject({
    id: uuid,
    title: z.string(),
    projectLabel: emptyAsAbsent(z.string()),
    latestActivity: z.looseObject({ occurredAt: timestamp, kind: z.string() }),
    attachments: withFallback(z.array(z.looseObject({ objectId: uuid })), []),
  }),
);

const pageSchema = z.lazy(() =>
  z.object({
    items: z.array(itemSchema),
    counts: z.looseObject({ pending: count }),
    page: count,
    pageSize: count,
    total: count,
    unreadCount: count,
    selectedWorkItemId: emptyAsAbsent(uuid),
    selectedCommentId: emptyAsAbsent(uuid),
  }),
);

/** The work items that need the user. `client` must be bound to the workspace. */
export async function loadWorkInboxPage(
  client: Pick<ControlPlaneClient, "listWorkInboxV1">,
  bearer: string,
  query: WorkInboxQuery,
  fileUrl: (objectId: string) => string,
) {
  const page = parse(pageSchema, await client.listWorkInboxV1(query, bearer), "WORK_INBOX_RESPONSE_INVALID");
  const items = page.items.map((item) => ({
    ...item,
    attachments: item.attachments.map((file) => ({ ...file, url: fileUrl(file.objectId) })),
  }));
  return { ...page, items };
}

export type WorkInboxPage = Awaited<ReturnType<typeof loadWorkInboxPage>>;
