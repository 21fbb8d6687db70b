/*
 * Checks the input of agent tool calls and returns it typed. Each exported reader comes from
 * `reader`, directly or through `withNext`, and hands its input to `parse` with one shared error
 * code. The objects are strict, so a misspelt or extra field fails the call instead of being
 * dropped. Fields are checked one by one; how those of a reminder combine is left to
 * `completeReminder`.
 */
import * as z from "zod/mini";
import { parseAutoApprovalMutation } from "../../externalTodos/autoApproval.ts";
import { todoStatuses } from "../../externalTodos/records.ts";
import { workflowActions } from "../../externalTodos/workflow.ts";
import { parse, type Schema } from "../../validation/parse.ts";
import { count, filled, integer, line, list, multiline, parsedBy, uuid } from "../../validation/schemas.ts";
import { BRIEF_EDITIONS } from "../briefBatches.ts";
import { INFORMATION_KINDS, localTime, namedTimeZone } from "../settings.ts";

/** What the tools take. The agent runtime describes the same fields to the model. */

const ids = () => list(filled(500), 20);
const topics = () => z.optional(list(line(100), 20));
const page = () => z.optional(integer(1, 10_000));
const code = "TODAY_HOME_INPUT_INVALID";

/**
 * Takes a function and not a schema, since `z.lazy` runs it at the first parse and keeps the
 * result: loading the module builds none of these objects, and later calls share one.
 */
const reader = <Value>(build: () => Schema<Value>) => {
  const schema = z.lazy(build);
  return (input: unknown): Value => parse(schema, input, code);
};

/**
 * Days of the week count from Monday as 1, and `inMinutes` ends at 10,080, which is one week.
 * `date` takes "2026-05-04", "05-04" or just "04".
 */
const reminderFields = () => ({
  title: line(200),
  time: z.optional(localTime),
  /** For "in ten minutes", which needs no clock of the model's own. */
  inMinutes: z.optional(integer(1, 60 * 24 * 7)),
  /** Without a year or a month, the next such day. */
  date: z.optional(z.union([z.iso.date(), z.string().check(z.regex(/^(?:\d\d-)?\d\d$/))])),
  /** 1 is tomorrow. */
  inDays: z.optional(integer(0, 366)),
  recurrence: z.optional(z.enum(["ONCE", "DAILY", "WEEKLY"])),
  weekDay: z.optional(integer(1, 7)),
  /** 1 is next week, which begins on Monday. */
  inWeeks: z.optional(integer(0, 52)),
  timeZone: z.optional(namedTimeZone),
});

export const readNothing = reader(() => z.strictObject({}));
export const readId = reader(() => z.strictObject({ id: filled(500) }));
export const readPage = reader(() => z.strictObject({ page: page() }));
/** With what the tool is called for next, so that the member is asked about all of it at once. */
const withNext = <Shape extends z.core.$ZodShape>(shape: () => Shape) =>
  reader(() => z.strictObject({ ...shape(), next: z.optional(list(z.strictObject(shape()), 50)) }));

/**
 * `title` is required in the first reminder and in each entry of `next`. An entry can't hold a
 * `next` of its own, since its object is strict too.
 */
export const readNewReminder = withNext(reminderFields);
/**
 * The second `title` has to follow the spread to replace the required one, so that a change of
 * just the time passes.
 */
export const readReminderChange = withNext(() => ({
  ...reminderFields(),
  title: z.optional(line(200)),
  id: uuid,
}));
export const readReminderDeletion = withNext(() => ({ id: filled(500) }));
export type ReminderWish = Partial<Omit<ReturnType<typeof readNewReminder>, "next">>;

export const readCardChange = reader(() =>
  z.strictObject({
    hide: z.optional(ids()),
    showAgain: z.optional(ids()),
    prioritize: z.optional(ids()),
    unprioritize: z.optional(ids()),
  }),
);

/**
 * "welcome" is taken out of the editions, so a call that names it fails.
 */
export const readBriefChange = reader(() =>
  z.strictObject({
    follow: topics(),
    avoid: topics(),
    /** Neither followed nor avoided any more. */
    forget: topics(),
    edition: z.optional(z.enum(BRIEF_EDITIONS.filter((edition) => edition !== "welcome"))),
    wishes: z.optional(multiline(8000)),
  }),
);
export type BriefChange = ReturnType<typeof readBriefChange>;

export const readInformationChange = reader(() =>
  z.strictObject({ kind: z.enum(INFORMATION_KINDS), wishes: multiline(8000) }),
);

const briefTime = () => z.optional(z.union([localTime, z.literal("off")]));
export const readScheduleChange = reader(() =>
  z.strictObject({ morningAt: briefTime(), eveningAt: briefTime() }),
);

export const readTodoQuery = reader(() =>
  z.strictObject({ status: z.optional(z.enum(todoStatuses)), query: z.optional(line(200)), page: page() }),
);
export const readTodoPage = reader(() => z.strictObject({ id: uuid, page: page() }));
export const readTodoSearch = reader(() => z.strictObject({ id: uuid, query: line(200) }));
/**
 * Defaults fill what is left out, so after reading only the two confirmation ids can be undefined.
 * `rejectType` may come as text: "2" becomes 2 and passes, "x" becomes NaN and fails. Left out, it
 * is 0 without any conversion.
 */
export const readTodoOperation = reader(() =>
  z.strictObject({
    id: uuid,
    action: z.enum(workflowActions),
    opinion: z._default(multiline(2000), ""),
    recipientIds: z._default(list(line(200), 50), []),
    agentId: z._default(line(200, 0), ""),
    rejectType: z._default(
      z.pipe(
        z.transform((value) => Number(value)),
        z.literal([0, 1, 2, 3]),
      ),
      0,
    ),
    rejectNodeId: z._default(line(200, 0), ""),
    submitTargetId: z._default(line(200, 0), ""),
    confirmationId: z.optional(line(500)),
    nodeConfirmationId: z.optional(line(500)),
  }),
);
export const readAuthorization = reader(() => z.strictObject({ applicationId: uuid }));

export const readApprovalQuery = reader(() =>
  z.strictObject({ applicationId: z.optional(uuid), query: z.optional(line(200, 0)), page: page() }),
);
export const readApprovalChange = reader(() =>
  z.strictObject({ applicationId: uuid, version: count, value: parsedBy(parseAutoApprovalMutation) }),
);
export const readApprovalAnswer = reader(() =>
  z.strictObject({ requestId: uuid, response: multiline(2000, 1) }),
);
