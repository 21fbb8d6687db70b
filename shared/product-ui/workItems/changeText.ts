/*
 * Words the timeline entries of a work item. The entry's type picks the message and its summary
 * becomes the value in it, after being translated or formatted where it is a code or a date.
 */
import { DEVELOPMENT_PACKAGE_NAME } from "@corvane/client-sdk/quickCreate/development.ts";
import type { WorkTimelineEntry } from "@corvane/client-sdk/workItems/collaboration.ts";
import { isMessageKey, type MessageKey } from "@corvane/localization";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { workPriorityLabel, workStatusLabel } from "./fields/labels.ts";

/** Their entry's summary is empty when the field was cleared. */
const CLEARABLE = new Map<string, MessageKey>([
  ["ASSIGNEE_CHANGED", "workItems.field.assignee"],
  ["PROJECT_CHANGED", "workItems.field.project"],
  ["PARENT_CHANGED", "work.detail.parent"],
  ["START_DATE_CHANGED", "workItems.field.startDate"],
  ["DUE_DATE_CHANGED", "workItems.field.dueDate"],
]);

/** Returns a function that says what somebody has done to a work item, such as "moved it to Done". */
export function useChangeText(): (
  change: Pick<WorkTimelineEntry, "summary"> & { readonly type: string },
) => string {
  const [t, format, locale] = [useTranslate(), useFormat(), useLocale()];
  return ({ type, summary }) => {
    const field = CLEARABLE.get(type);
    // Has to come before the dates below, as an empty summary makes an invalid Date.
    if (field && summary === "") return t("work.timeline.cleared", { field: t(field) });
    const key = `work.timeline.${type}`;
    // A type without a message of its own gets a general text instead of a raw key.
    if (!isMessageKey(key, locale)) return t("work.timeline.other");
    let value = summary;
    // Other types keep the summary as it is. DUE_DATE_CHANGED with "2030-01-02" ends in
    // "_DATE_CHANGED", so it is shown as a formatted date.
    if (type === "STATUS_CHANGED") value = workStatusLabel(summary, t);
    else if (type === "PRIORITY_CHANGED") value = workPriorityLabel(summary, t);
    else if (type.endsWith("_DATE_CHANGED")) value = format.date(new Date(summary));
    else if (type === "HUMAN_DECISION_RECORDED")
      value = t(`work.approval.${summary === "APPROVED" ? "approved" : "denied"}`);
    else if (type.startsWith("ATTACHMENT_") && summary === DEVELOPMENT_PACKAGE_NAME)
      value = t("work.development.repository");
    // The cast names one key that takes a `value`, to satisfy the types; the real key was checked
    // above.
    return t(key as "work.timeline.TITLE_CHANGED", { value });
  };
}
