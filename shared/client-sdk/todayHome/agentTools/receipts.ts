/*
 * Finds in a finished tool call the record of what it changed. The exported readers come from
 * `receiptReader`, each bound to its tool names, the key that holds the receipt and a schema. A
 * call has to pass the checks of name and status before its output and then its content parts are
 * tried in order. Whatever doesn't fit gives undefined.
 */
import * as z from "zod/mini";
import { tryParse, type Schema } from "../../validation/parse.ts";
import { parsedBy } from "../../validation/schemas.ts";
import { isRecord, isString, parseJson } from "../../validation/values.ts";
import type { WorkbenchToolCall } from "../../workbench/history.ts";
import { parseTodayReminder } from "../reminders.ts";
import {
  parseTodayBriefPreferences,
  parseTodayBriefSchedule,
  parseTodayHomeCardPreferences,
  parseTodayInformationPreference,
} from "../settings.ts";
import { normalizeTodayHomeToolName, type TodayHomeToolName } from "./names.ts";

/**
 * What a tool of the home page has done, as the page reads it back from the conversation: it shows the
 * change and can take it back.
 */

const MAX_OUTPUT_LENGTH = 20_000;

const reminder = () => parsedBy(parseTodayReminder);

/**
 * Unlike the strict tool inputs, `z.object` drops unknown fields, so a receipt with additional
 * ones can still be read.
 */
const reminderReceiptSchema = z.lazy(() =>
  z.object({
    outcome: z.enum(["saved", "existing"]),
    reminder: reminder(),
    /** What it was before it was changed. */
    before: z.optional(reminder()),
  }),
);

const deletionReceiptSchema = z.lazy(() => z.object({ outcome: z.literal("deleted"), reminder: reminder() }));

/**
 * The `const` type parameter keeps the setting as a literal type, by which the union below tells
 * its members apart. Both sides have to pass the same parser, or the whole receipt fails.
 */
const changeOf = <const Setting extends string, Value>(setting: Setting, read: (value: unknown) => Value) =>
  z.object({ setting: z.literal(setting), before: parsedBy(read), after: parsedBy(read) });

const settingReceiptSchema = z.lazy(() =>
  z.discriminatedUnion("setting", [
    changeOf("cards", parseTodayHomeCardPreferences),
    changeOf("brief", parseTodayBriefPreferences),
    changeOf("schedule", parseTodayBriefSchedule),
    changeOf("news", parseTodayInformationPreference),
    changeOf("moments", parseTodayInformationPreference),
  ]),
);

export type TodayReminderReceipt = z.infer<typeof reminderReceiptSchema>;
/** To take it back, write `before` with the version of `after`. */
export type TodaySettingReceipt = z.infer<typeof settingReceiptSchema>;

type FinishedCall = Pick<WorkbenchToolCall, "name" | "status" | "output" | "content">;

/** The first valid receipt in a finished call of one of these tools. */
const receiptReader =
  <Receipt>(tools: readonly TodayHomeToolName[], key: string, schema: Schema<Receipt>) =>
  ({ name, status, output, content = [] }: FinishedCall): Receipt | undefined => {
    // "mcp__corvane__create_reminder" becomes "corvane_create_reminder" here and so matches the
    // list.
    const normalized = normalizeTodayHomeToolName(name);
    if (status !== "completed" || !tools.some((tool) => tool === normalized)) return undefined;
    for (const part of [output, ...content]) {
      // The limit spares parsing very long text. Such a part stays a string, fails `isRecord` and
      // is skipped, while later parts still get their turn. Parts that are already objects aren't
      // measured.
      const isTooLong = isString(part) && part.length > MAX_OUTPUT_LENGTH;
      const value = isString(part) && !isTooLong ? parseJson(part) : part;
      // Recovery answers a failure with `ok: false` and advice, which is no receipt. A missing
      // `ok` is accepted.
      if (!isRecord(value) || value["ok"] === false) continue;
      const receipt = tryParse(schema, value[key]);
      if (receipt) return receipt;
    }
    return undefined;
  };

export const todayReminderReceipt = receiptReader(
  ["corvane_create_reminder", "corvane_update_reminder"],
  "reminderReceipt",
  reminderReceiptSchema,
);

/**
 * Shares its key with the reader above; the tool name and the literal "deleted" keep the two kinds
 * apart.
 */
export const todayReminderDeletionReceipt = receiptReader(
  ["corvane_delete_reminder"],
  "reminderReceipt",
  deletionReceiptSchema,
);

export const todaySettingReceipt = receiptReader(
  [
    "corvane_update_card_preferences",
    "corvane_update_brief_preferences",
    "corvane_update_brief_schedule",
    "corvane_update_information_preference",
  ],
  "settingReceipt",
  settingReceiptSchema,
);
