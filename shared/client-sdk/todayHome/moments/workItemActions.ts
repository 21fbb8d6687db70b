import * as z from "zod/mini";
import type { FileRecord } from "../../controlPlane/operations/files.ts";
import type { ExecutionRecord } from "../../executions/records.ts";
import { parse } from "../../validation/parse.ts";
import {
  compact,
  line,
  list,
  multiline,
  sha256Hex,
  typedWords,
  uniqueBy,
  uuid,
} from "../../validation/schemas.ts";
import { workItemUserTextsSchema } from "../../workItems/userTexts.ts";
import { MAX_WORK_DESCRIPTION, MAX_WORK_TITLE } from "../../workItems/vocabulary.ts";
import { INVALID_REQUEST, momentId, pageFields, type MomentsPage } from "./fields.ts";

/** Work items that come of a moment. The member sees a preview first, and confirms exactly that. */

export const MOMENT_EXECUTOR_TYPES = ["MEMBER", "AGENT", "DIGITAL_EMPLOYEE", "SQUAD"] as const;
export type MomentExecutorType = (typeof MOMENT_EXECUTOR_TYPES)[number];

const executor = () => z.optional(z.strictObject({ type: z.enum(MOMENT_EXECUTOR_TYPES), id: uuid }));

/** "CREATE" makes a new work item; "CONTINUE" adds to one, whose files can go along with the task. */
export const workItemDraftSchema = z.lazy(() =>
  compact(
    z.discriminatedUnion("type", [
      z.strictObject({
        type: z.literal("CREATE"),
        title: line(MAX_WORK_TITLE),
        description: multiline(MAX_WORK_DESCRIPTION),
        userTexts: z.optional(workItemUserTextsSchema),
        executor: executor(),
      }),
      z.strictObject({
        type: z.literal("CONTINUE"),
        targetId: uuid,
        comment: multiline(MAX_WORK_DESCRIPTION, 1),
        userText: typedWords(MAX_WORK_DESCRIPTION),
        executor: executor(),
        attachmentIds: list(uuid, 20).check(uniqueBy()),
      }),
    ]),
  ),
);

export type TodayMomentWorkItemActionDraft = z.infer<typeof workItemDraftSchema>;

export const parseTodayMomentWorkItemActionDraft = (value: unknown): TodayMomentWorkItemActionDraft =>
  parse(workItemDraftSchema, value, INVALID_REQUEST);

export const workItemSubmissionSchema = z.lazy(() =>
  z.strictObject({
    draft: workItemDraftSchema,
    /** A repeated request makes no second work item. */
    clientRequestId: momentId,
    /** Of the preview that the member confirms. */
    previewDigest: sha256Hex,
  }),
);

export type TodayMomentWorkItemActionSubmission = z.infer<typeof workItemSubmissionSchema>;

export const parseTodayMomentWorkItemActionSubmission = (
  value: unknown,
): TodayMomentWorkItemActionSubmission => parse(workItemSubmissionSchema, value, INVALID_REQUEST);

const choiceQuery = z.lazy(() => z.strictObject({ ...pageFields(), search: z._default(line(200, 0), "") }));

export type TodayMomentChoiceQuery = Partial<z.infer<typeof choiceQuery>>;

export const parseTodayMomentWorkItemChoiceQuery = (value: unknown) =>
  parse(choiceQuery, value, INVALID_REQUEST);
export const parseTodayMomentWorkExecutorChoiceQuery = parseTodayMomentWorkItemChoiceQuery;

export interface TodayMomentWorkItemChoice {
  readonly id: string;
  /** Such as "TEAM-42". */
  readonly identifier: string;
  readonly title: string;
  readonly status: string;
}

export interface TodayMomentExecutorChoice {
  readonly type: MomentExecutorType;
  readonly id: string;
  readonly name: string;
}

export interface TodayMomentAttachmentChoice {
  readonly id: string;
  readonly fileName: string;
  readonly mediaType: string;
  readonly length: number;
}

export interface TodayMomentWorkItemActionPreview {
  readonly previewDigest: string;
  readonly type: TodayMomentWorkItemActionDraft["type"];
  readonly title: string;
  readonly text: string;
  /** What is continued. */
  readonly target?: TodayMomentWorkItemChoice;
  readonly executor?: TodayMomentExecutorChoice;
  /** An agent begins as soon as the member confirms. */
  readonly startsWork: boolean;
  readonly attachments: readonly TodayMomentAttachmentChoice[];
}

export interface TodayMomentWorkItemAction {
  readonly id: string;
  readonly postId: string;
  readonly type: TodayMomentWorkItemActionDraft["type"];
  /** As it is now; absent once it has been deleted, or hidden from the member. */
  readonly workItem?: TodayMomentWorkItemChoice;
  readonly executor?: TodayMomentExecutorChoice;
  readonly createdAt: string;
}

/** The agents' attempts at it, newest first. */
export interface TodayMomentWorkItemExecution {
  readonly actionId: string;
  readonly executions: readonly ExecutionRecord[];
}

export type TodayMomentWorkItemFiles = MomentsPage<FileRecord>;
export type TodayMomentWorkItemActionHistory = MomentsPage<TodayMomentWorkItemAction>;
