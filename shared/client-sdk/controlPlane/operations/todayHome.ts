/*
 * Describes the HTTP operations behind a member's today page: settings, reminders, stored brief
 * batches and companion messages. Each setting has a GET and a PUT on the same path with the same
 * result type, so the response to a save can take the place of the record read before. The PUT
 * carries an entity tag, which ties the change to the version that was read. Reminders are
 * separate records: creating one carries an idempotency key because there is no earlier version to
 * name, while updating or deleting one carries the tag.
 */
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { MAX_BRIEF_BATCH_LENGTH } from "../../todayHome/briefBatches.ts";
import type { TodayCompanionMessagePage } from "../../todayHome/companionMessages.ts";
import {
  reminderMutationSchema,
  type TodayReminder,
  type TodayReminderPage,
} from "../../todayHome/reminders.ts";
import {
  briefPreferencesInput,
  briefScheduleInput,
  cardPreferencesInput,
  companionPolicyInput,
  informationPreferenceInput,
  type TodayBriefPreferences,
  type TodayBriefSchedule,
  type TodayCompanionPolicy,
  type TodayHomeCardPreferences,
  type TodayInformationPreference,
} from "../../todayHome/settings.ts";
import { boundedString, list } from "../../validation/schemas.ts";
import { body, entityTag, idempotencyKey, operation } from "../operation.ts";

/**
 * The stem of every path in the table, so each operation names workspaceId first and no tenant.
 * Names without a placeholder, such as page, pageSize and locale, are passed in addition to the
 * path. Every write below sets the VIEWER role explicitly; a new write for the member's own data
 * needs the same call to stay open to viewers. Saving a batch checks its locale against the
 * supported ones but takes the batch itself as bounded text, without checking its structure here.
 * A withdrawal takes at most 100 source ids, so a longer list has to be split by the caller.
 */
const TODAY = "/v1/workspaces/{workspaceId}/today";

// All of it is the member's own, so viewers may change it too.
export const todayHomeOperations = {
  getTodayCardPreferencesV1: operation(
    `GET ${TODAY}/card-preferences`,
    "workspaceId",
  ).returns<TodayHomeCardPreferences>(),
  updateTodayCardPreferencesV1: operation(
    `PUT ${TODAY}/card-preferences`,
    "workspaceId",
    entityTag,
    body(cardPreferencesInput),
  )
    .role("VIEWER")
    .returns<TodayHomeCardPreferences>(),

  getTodayCompanionPolicyV1: operation(
    `GET ${TODAY}/companion-policy`,
    "workspaceId",
  ).returns<TodayCompanionPolicy>(),
  updateTodayCompanionPolicyV1: operation(
    `PUT ${TODAY}/companion-policy`,
    "workspaceId",
    entityTag,
    body(companionPolicyInput),
  )
    .role("VIEWER")
    .returns<TodayCompanionPolicy>(),

  getTodayBriefScheduleV1: operation(
    `GET ${TODAY}/brief-schedule`,
    "workspaceId",
  ).returns<TodayBriefSchedule>(),
  updateTodayBriefScheduleV1: operation(
    `PUT ${TODAY}/brief-schedule`,
    "workspaceId",
    entityTag,
    body(briefScheduleInput),
  )
    .role("VIEWER")
    .returns<TodayBriefSchedule>(),

  getTodayBriefPreferencesV1: operation(
    `GET ${TODAY}/brief-preferences`,
    "workspaceId",
  ).returns<TodayBriefPreferences>(),
  updateTodayBriefPreferencesV1: operation(
    `PUT ${TODAY}/brief-preferences`,
    "workspaceId",
    entityTag,
    body(briefPreferencesInput),
  )
    .role("VIEWER")
    .returns<TodayBriefPreferences>(),

  getTodayInformationPreferenceV1: operation(
    `GET ${TODAY}/information-preferences/{kind}`,
    "workspaceId",
    "kind",
  ).returns<TodayInformationPreference>(),
  updateTodayInformationPreferenceV1: operation(
    `PUT ${TODAY}/information-preferences/{kind}`,
    "workspaceId",
    "kind",
    entityTag,
    body(informationPreferenceInput),
  )
    .role("VIEWER")
    .returns<TodayInformationPreference>(),

  listTodayRemindersV1: operation(
    `GET ${TODAY}/reminders`,
    "workspaceId",
    "page",
    "pageSize",
  ).returns<TodayReminderPage>(),
  createTodayReminderV1: operation(
    `POST ${TODAY}/reminders`,
    "workspaceId",
    body(reminderMutationSchema),
    idempotencyKey,
  )
    .creates()
    .role("VIEWER")
    .returns<TodayReminder>(),
  updateTodayReminderV1: operation(
    `PUT ${TODAY}/reminders/{reminderId}`,
    "workspaceId",
    "reminderId",
    entityTag,
    body(reminderMutationSchema),
  )
    .role("VIEWER")
    .returns<TodayReminder>(),
  deleteTodayReminderV1: operation(
    `DELETE ${TODAY}/reminders/{reminderId}`,
    "workspaceId",
    "reminderId",
    entityTag,
  ).role("VIEWER"),

  /** Each batch is sent as JSON text, newest first. */
  listTodayBriefBatchesV1: operation(`GET ${TODAY}/brief-batches`, "workspaceId", "locale").returns<
    readonly string[]
  >(),
  saveTodayBriefBatchV1: operation(
    `POST ${TODAY}/brief-batches`,
    "workspaceId",
    body(
      z.lazy(() =>
        z.object({
          locale: z.string().check(z.refine(isSupportedLocale)),
          batch: boundedString(MAX_BRIEF_BATCH_LENGTH, 2),
        }),
      ),
    ),
  ).role("VIEWER"),

  /** For sources that only a desktop knows: they leave the stored editions. */
  withdrawTodayBriefSourcesV1: operation(
    `POST ${TODAY}/brief-sources/withdrawals`,
    "workspaceId",
    body(z.lazy(() => z.object({ sourceIds: list(boundedString(500, 1), 100, 1) }))),
  ).role("VIEWER"),

  listTodayCompanionMessagesV1: operation(
    `GET ${TODAY}/companion-messages`,
    "workspaceId",
    "page",
    "pageSize",
  ).returns<TodayCompanionMessagePage>(),
  readTodayCompanionMessageV1: operation(
    `POST ${TODAY}/companion-messages/{messageId}/read`,
    "workspaceId",
    "messageId",
  )
    .role("VIEWER")
    .returns<{ readonly changed: boolean }>(),
};
