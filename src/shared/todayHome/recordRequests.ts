/*
 * Declares the requests for the home page's settings and for its reminders, brief batches and
 * companion messages. Each setting has a get and an update, and the update is answered with the
 * same type as the get, so a page can replace its copy with the answer. Deleting a reminder,
 * saving a batch and marking a companion message declare no result type. The group shares the name
 * "productSettings" with the one in momentRequests.ts.
 */
import type { TodayBriefBatch } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import type { TodayBriefEditionCall } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import type { TodayCompanionMessagePage } from "@corvane/client-sdk/todayHome/companionMessages.ts";
import type {
  TodayReminder,
  TodayReminderMutation,
  TodayReminderPage,
} from "@corvane/client-sdk/todayHome/reminders.ts";
import type {
  InformationKind,
  TodayBriefPreferences,
  TodayBriefSchedule,
  TodayCompanionPolicy,
  TodayHomeCardPreferences,
  TodayInformationPreference,
} from "@corvane/client-sdk/todayHome/settings.ts";
import { integer, optional, request, requestGroup, text, unchecked } from "../ipc/contract.ts";

/**
 * First argument of every request here; the member is named only where a request also takes an
 * actor id.
 */
const workspaceId = text("workspaceId");
/**
 * Spread into the lists of reminders and companion messages, so both take the page number before
 * the page size. Swapping the two here would change both calls without a type error, since both
 * are integers.
 */
const page = [integer("page"), integer("pageSize")] as const;
/**
 * Creating and updating a reminder take the same type. Only the update adds an id and a version,
 * so a caller must have read the reminder before changing it.
 */
const mutation = unchecked<TodayReminderMutation>("mutation");
/**
 * Together with the actor id it selects one information preference. The get and the update share
 * it, so they address the same entry.
 */
const kind = unchecked<InformationKind>("kind");

/** The member's settings and records of the home page. The service parses them. */
export const todayRecordsRequests = requestGroup("productSettings", {
  getTodayCardPreferences: request(workspaceId).returns<TodayHomeCardPreferences>(),
  updateTodayCardPreferences: request(
    workspaceId,
    unchecked<TodayHomeCardPreferences>("preferences"),
  ).returns<TodayHomeCardPreferences>(),
  getTodayCompanionPolicy: request(workspaceId).returns<TodayCompanionPolicy>(),
  updateTodayCompanionPolicy: request(
    workspaceId,
    unchecked<TodayCompanionPolicy>("policy"),
  ).returns<TodayCompanionPolicy>(),
  getTodayBriefSchedule: request(workspaceId).returns<TodayBriefSchedule>(),
  updateTodayBriefSchedule: request(
    workspaceId,
    unchecked<TodayBriefSchedule>("schedule"),
  ).returns<TodayBriefSchedule>(),
  getTodayBriefPreferences: request(workspaceId).returns<TodayBriefPreferences>(),
  updateTodayBriefPreferences: request(
    workspaceId,
    unchecked<TodayBriefPreferences>("preferences"),
    optional(text("expectedActorId")),
  ).returns<TodayBriefPreferences>(),
  getTodayInformationPreference: request(
    workspaceId,
    text("actorId"),
    kind,
  ).returns<TodayInformationPreference>(),
  updateTodayInformationPreference: request(
    workspaceId,
    text("actorId"),
    kind,
    unchecked<TodayInformationPreference>("value"),
  ).returns<TodayInformationPreference>(),
  listTodayReminders: request(workspaceId, ...page).returns<TodayReminderPage>(),
  /** The same key makes no second one, as when the first answer was lost. */
  createTodayReminder: request(workspaceId, mutation, optional(text("key"))).returns<TodayReminder>(),
  updateTodayReminder: request(
    workspaceId,
    text("id"),
    integer("version"),
    mutation,
  ).returns<TodayReminder>(),
  deleteTodayReminder: request(workspaceId, text("id"), integer("version")),
  /** What comes back depends on the call: use `todayBriefEditionPort`. */
  todayBriefEdition: request(workspaceId, unchecked<TodayBriefEditionCall>("call")).returns<unknown>(),
  listTodayBriefBatches: request(workspaceId, text("locale")).returns<readonly TodayBriefBatch[]>(),
  saveTodayBriefBatch: request(workspaceId, text("locale"), unchecked<TodayBriefBatch>("batch")),
  listTodayCompanionMessages: request(workspaceId, ...page).returns<TodayCompanionMessagePage>(),
  readTodayCompanionMessage: request(workspaceId, text("messageId")),
});
