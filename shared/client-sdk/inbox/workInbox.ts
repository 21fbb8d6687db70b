import * as z from "zod/mini";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { failureCode } from "../errors/failures.ts";
import { TEXT_KINDS } from "../text/textKind.ts";
import { parse } from "../validation/parse.ts";
import { count, emptyAsAbsent, timestamp, uuid, withFallback } from "../validation/schemas.ts";
import { parseWorkItemHumanDecision } from "../workItems/responses.ts";
import { notificationSchema } from "./notifications.ts";
import type { WorkInboxQuery } from "./workInboxQuery.ts";

const itemSchema = z.lazy(() =>
  z.looseObject({
    id: uuid,
    identifier: z.string(),
    title: z.string(),
    /** Only its beginning. */
    description: emptyAsAbsent(z.string()),
    descriptionKind: z.optional(z.enum(TEXT_KINDS)),
    status: z.string(),
    humanDecision: z.optional(z.transform(parseWorkItemHumanDecision)),
    priority: z.string(),
    dueDate: emptyAsAbsent(z.string()),
    assignees: z.array(
      z.object({
        type: z.string(),
        id: z.string(),
        displayName: z.optional(z.string()),
        memberStatus: z.optional(z.string()),
      }),
    ),
    /** The scopes that list it, without "all". */
    reasons: z.array(z.string()),
    /**
     * An approval, a question, a decision, a result to review or an unanswered mention waits for the user. False for what
     * is only due.
     */
    needsResponse: z.boolean(),
    /** Of what the user has asked agents for there, if that waits for them. */
    outcome: z.optional(z.enum(["RESULT", "UNFINISHED"])),
    executionState: emptyAsAbsent(z.string()),
    /** The latest comment that mentions the user. */
    commentId: emptyAsAbsent(uuid),
    unread: z.boolean(),
    /** The user's notifications about it that are not archived. */
    notificationIds: z.array(uuid),
    projectLabel: emptyAsAbsent(z.string()),
    /** `kind` is "COMMENT" or a `WorkTimelineType`. */
    latestActivity: z.looseObject({
      occurredAt: timestamp,
      kind: z.string(),
      summary: z.string(),
      actorName: emptyAsAbsent(z.string()),
    }),
    attachments: withFallback(
      z.array(z.looseObject({ objectId: uuid, fileName: z.string(), mediaType: z.string() })),
      [],
    ),
  }),
);

const pageSchema = z.lazy(() =>
  z.object({
    items: z.array(itemSchema),
    counts: z.object({
      pending: count,
      all: count,
      mentioned: count,
      created: count,
      approval: count,
      clarification: count,
      shared: count,
    }),
    page: count,
    pageSize: count,
    total: count,
    unreadCount: count,
    selectedWorkItemId: emptyAsAbsent(uuid),
    selectedCommentId: emptyAsAbsent(uuid),
    /** What agents outside tasks wait for. Earlier control planes don't tell. */
    waiting: withFallback(z.array(notificationSchema), []),
  }),
);

/** The work items that need the user. `client` must be bound to the workspace. */
export async function loadWorkInboxPage(
  client: Pick<ControlPlaneClient, "listWorkInboxV1">,
  bearer: string,
  query: WorkInboxQuery,
  fileUrl: (objectId: string) => string,
) {
  const list = (asked: WorkInboxQuery) => client.listWorkInboxV1(asked, bearer);
  const answer = await list(query).catch((failure: unknown) => {
    // An older control plane knows no due times.
    if (!query.dueBy || failureCode(failure) !== "WORK_INBOX_QUERY_INVALID") throw failure;
    return list({ ...query, dueBy: undefined, keepsOrder: undefined });
  });
  const page = parse(pageSchema, answer, "WORK_INBOX_RESPONSE_INVALID");
  const items = page.items.map((item) => ({
    ...item,
    attachments: item.attachments.map((file) => ({ ...file, url: fileUrl(file.objectId) })),
  }));
  return { ...page, items };
}

export type WorkInboxPage = Awaited<ReturnType<typeof loadWorkInboxPage>>;
export type WorkInboxItem = WorkInboxPage["items"][number];
