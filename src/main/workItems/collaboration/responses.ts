/*
 * Describes the control plane's collaboration responses and checks them before they reach the
 * page. Small field schemas are combined into comments, timeline entries, runs and subscribers,
 * and these into pages. Zod objects drop fields that they don't list, so a new response field must
 * be added here to become visible. Most schemas are lazy, which puts off building them until they
 * are needed. The schema for comment blocks also checks what the page sends.
 */
import { omissionSchema } from "@corvane/client-sdk/results/omissions.ts";
import { parse, withCode, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import {
  compact,
  count,
  emptyAsAbsent,
  list,
  mapped,
  piped,
  timestamp,
  withFallback,
} from "@corvane/client-sdk/validation/schemas.ts";
import { isOneOf, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  AGENT_TRIGGER_OUTCOMES,
  type WorkComment,
  type WorkCommentItem,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  COMMENT_BLOCK_KINDS,
  MAX_COMMENT_BLOCK_LENGTH,
  MAX_COMMENT_LENGTH,
  MAX_COMMENT_MENTIONS,
  withinCommentBlockLimits,
} from "@corvane/client-sdk/workItems/comments.ts";
import {
  absentOrNull,
  COLLABORATION_RESPONSE_INVALID,
  RESPONSE_INVALID,
  responseString,
  responseText,
  responseUuid,
} from "@corvane/client-sdk/workItems/responses.ts";
import { WORK_ACTOR_TYPES } from "@corvane/client-sdk/workItems/vocabulary.ts";
import * as z from "zod/mini";

/**
 * Exported because commentRequest throws it too, for blocks that are well formed but blank.
 */
export const BLOCKS_INVALID = "DESKTOP_WORK_COLLABORATION_BLOCKS_INVALID";

/**
 * The single way in for the schemas here, so that callers don't choose an error code themselves.
 */
export const readCollaboration = <Value>(schema: Schema<Value>, value: unknown): Value =>
  parse(schema, value, COLLABORATION_RESPONSE_INVALID);

/** The fields that collaboration shares with work items keep the code of work items. */
const itemField = <Value>(schema: Schema<Value>) => withCode(schema, RESPONSE_INVALID);
const text = (max: number) => itemField(responseText(max));
/**
 * For fields in which the control plane may send an empty string for "none".
 */
const optionalText = (max: number) => emptyAsAbsent(text(max));
/**
 * Limited to the length of a hyphenated UUID, but the form isn't checked. Fields that must be real
 * UUIDs use the schema below.
 */
const id = z.lazy(() => text(36));
const uuid = z.lazy(() => itemField(responseUuid));
const date = z.lazy(() => itemField(timestamp));
const integer = z.lazy(() => itemField(count));

/** For what the page sends as well as for what the control plane returns. */
export const blocksSchema = z.lazy(() =>
  withCode(
    piped(
      z.custom<unknown[]>((value) => Array.isArray(value) && withinCommentBlockLimits(value)),
      z
        .array(
          z.object({ kind: z.enum(COMMENT_BLOCK_KINDS), text: responseString(MAX_COMMENT_BLOCK_LENGTH, 0) }),
        )
        .check(
          z.refine(
            (blocks) => blocks.reduce((total, block) => total + block.text.length, 0) <= MAX_COMMENT_LENGTH,
          ),
        ),
    ),
    BLOCKS_INVALID,
  ),
);

/**
 * Shared by comments and previews, so both accept the same actor types and the same number of
 * mentions.
 */
const mentionsSchema = z.lazy(() =>
  list(z.object({ type: z.enum(WORK_ACTOR_TYPES), targetId: id }), MAX_COMMENT_MENTIONS),
);

/**
 * Used for the list of a work item and for the runs under a comment. An inputSummary that isn't an
 * object becomes undefined instead of failing the run, and nodes have an empty list to fall back
 * on. The ids, the status and the two counts are required.
 */
export const orchestrationRunsSchema = z.lazy(() =>
  list(
    compact(
      z.object({
        orchestrationId: uuid,
        inputSummary: z.optional(
          z.transform((value): ValueRecord | undefined => (isRecord(value) ? value : undefined)),
        ),
        runId: absentOrNull(uuid),
        status: responseString(32),
        resultSummary: absentOrNull(responseString(20_000, 0)),
        errorMessage: absentOrNull(responseString(20_000, 0)),
        outputPayload: absentOrNull(responseString(600_000, 0)),
        omissions: z.optional(list(omissionSchema)),
        pendingWorkItemId: absentOrNull(uuid),
        executionState: absentOrNull(responseString(64)),
        nodeCount: integer,
        completedNodeCount: integer,
        nodes: withFallback(
          list(
            z.object({
              id: uuid,
              componentKey: responseString(100),
              name: responseString(200, 0),
              status: responseString(32),
            }),
          ),
          [],
        ),
      }),
    ),
  ),
);

/**
 * A custom schema without a check accepts anything, so answerSource has its type for the compiler
 * alone and its content is unverified. The author's type and status are first read as short text,
 * so that an empty string can count as absent before the enum is applied. Blocks follow the same
 * limits as those that the page sends.
 */
const commentSchema = z.lazy(() =>
  compact(
    z.object({
      answerSource: z.optional(z.custom<WorkComment["answerSource"]>()),
      id,
      workItemId: id,
      authorId: id,
      authorName: optionalText(200),
      authorType: emptyAsAbsent(piped(text(32), z.enum(["MEMBER", "AGENT", "DIGITAL_EMPLOYEE"]))),
      authorStatus: emptyAsAbsent(piped(text(16), z.enum(["ACTIVE", "REMOVED"]))),
      parentId: optionalText(36),
      depth: integer,
      blocks: blocksSchema,
      userText: absentOrNull(responseString(MAX_COMMENT_LENGTH, 0)),
      mentions: mentionsSchema,
      version: integer,
      createdAt: date,
      updatedAt: date,
      deleted: z.boolean(),
      attachments: withFallback(
        list(z.object({ fileId: uuid, fileName: text(255), mediaType: text(255) }), 100),
        [],
      ),
    }),
  ),
);

/**
 * A function, because comments and timeline share the paging fields but not the item. More than
 * 100 items fail the page; nextCursor may be absent, for instance on the last page.
 */
const pageFields = <Item>(item: Schema<Item>) => ({
  items: list(item, 100),
  hasMore: z.boolean(),
  nextCursor: optionalText(2048),
});

export const commentPageSchema = z.lazy(() => {
  // As with answerSource, executionRequests passes unchecked. Resolution may be absent or null for
  // a thread that has none, while reactions must be a list, even if an empty one.
  const item = z.object({
    executionRequests: z.optional(z.custom<WorkCommentItem["executionRequests"]>()),
    comment: commentSchema,
    resolution: absentOrNull(
      z.object({ id, threadRootId: id, resolvedBy: id, resolvedAt: date, active: z.boolean() }),
    ),
    reactions: list(z.object({ code: responseString(16), actorIds: list(id) })),
    orchestrationRuns: withFallback(orchestrationRunsSchema, []),
  });
  return compact(z.object(pageFields(compact(item))));
});

/** A current decision replaces the entry with its id, or is added at the end. */
export const timelinePageSchema = z.lazy(() => {
  // Serves for the ordinary items and for the current decisions, which lets the two be merged
  // below.
  const entry = compact(
    z.object({
      eventId: id,
      type: text(100),
      actorId: id,
      occurredAt: date,
      summary: responseString(2000, 0),
      actorName: absentOrNull(text(200)),
      actorKind: absentOrNull(text(100)),
    }),
  );
  // A Map keeps a key's first position when its value is set again. Items A and B with decisions
  // B2 (the id of B) and C thus give A, B2, C. Entries that repeat an id within the items collapse
  // in the same way. The decisions are taken out of the result, so the page sees a single list,
  // which can be longer than the 100 items allowed above.
  return mapped(
    compact(z.object({ ...pageFields(entry), currentDecisions: withFallback(list(entry), []) })),
    ({ items, currentDecisions, ...page }) => ({
      items: [...new Map([...items, ...currentDecisions].map((each) => [each.eventId, each])).values()],
      ...page,
    }),
  );
});

/**
 * Comes as a plain list without paging fields. An empty reason counts as absent, and
 * channelsEnabled may be missing, which differs from false.
 */
export const subscribersSchema = z.lazy(() =>
  list(
    compact(
      z.object({
        workItemId: id,
        actorId: id,
        automatic: z.boolean(),
        reason: optionalText(500),
        subscribedAt: date,
        channelsEnabled: absentOrNull(z.boolean()),
      }),
    ),
  ),
);

/**
 * Tells the page which mentions would be seen and which agents would be started or refused, before
 * anything is posted. The four fields are required: an absent list fails the preview instead of
 * looking as if nobody were affected.
 */
export const previewSchema = z.lazy(() =>
  z.object({
    blocks: blocksSchema,
    visibleMentions: mentionsSchema,
    authorizedAgentTriggers: list(id),
    deniedAgentTriggers: list(id),
  }),
);

/** Outcomes of a newer control plane are dropped. */
export const agentTriggersSchema = z.lazy(() =>
  piped(
    mapped(withFallback(list(z.unknown()), []), (triggers) =>
      triggers.filter((each) => isRecord(each) && isOneOf(each["outcome"], AGENT_TRIGGER_OUTCOMES)),
    ),
    list(
      compact(
        z.object({
          agentId: id,
          outcome: z.enum(AGENT_TRIGGER_OUTCOMES),
          reasonCode: absentOrNull(text(100)),
        }),
      ),
    ),
  ),
);
