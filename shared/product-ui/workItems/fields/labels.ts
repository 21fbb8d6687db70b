/*
 * Turns a stored status or priority into text for the reader: a value from the known vocabulary is
 * looked up under its translation key, and an unknown one comes back unchanged.
 */
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { WORK_ITEM_STATUSES, WORK_PRIORITIES } from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { Translate } from "@corvane/localization";

export const workStatusLabel = (status: string, t: Translate): string =>
  isOneOf(status, WORK_ITEM_STATUSES) ? t(`workItems.status.${status}`) : status;

export const workPriorityLabel = (priority: string, t: Translate): string =>
  isOneOf(priority, WORK_PRIORITIES) ? t(`workItems.priority.${priority}`) : priority;
