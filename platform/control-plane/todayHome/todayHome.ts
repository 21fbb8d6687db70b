/*
 * Joins the parts of the today home into one module of the control plane: operations, migrations,
 * services for other modules and a handler for each request. The handlers only pass the plane, the
 * caller and the arguments on to the functions that do the work. They leave the workspace id
 * aside, because the caller already carries it. Reminders come due by another way, through the
 * trigger owner that is provided here.
 */
import { todayDiaryOperations } from "@corvane/client-sdk/controlPlane/operations/todayDiary.ts";
import { todayHomeOperations } from "@corvane/client-sdk/controlPlane/operations/todayHome.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { triggerOwners } from "../triggers/services.ts";
import {
  briefBatchesMigration,
  createBriefSourceWithdrawal,
  listBriefBatches,
  saveBriefBatch,
} from "./briefBatches.ts";
import {
  companionMessagesMigration,
  createMessagePoster,
  listCompanionMessages,
  readCompanionMessage,
} from "./companionMessages.ts";
import { deleteDiaryEntry, diaryMigration, listDiary, saveDiaryEntry } from "./diary.ts";
import {
  createReminder,
  createReminderTrigger,
  deleteReminder,
  listReminders,
  remindersMigration,
  updateReminder,
} from "./reminders.ts";
import { briefSources, postCompanionMessage, withdrawBriefSources } from "./services.ts";
import {
  briefPreferences,
  cardPreferences,
  informationPreference,
  readBriefSchedule,
  readCompanionPolicy,
  readSetting,
  settingsMigration,
  writeBriefSchedule,
  writeCompanionPolicy,
  writeSetting,
} from "./settings.ts";

/**
 * The migration of the time zone changes rows of today_settings, so it has to run after the one
 * that creates the table. It takes out the one key and leaves the version alone, so tags that
 * clients hold go on matching. The reminders' trigger owner must be among the provided services,
 * since a due schedule looks for its owner there by type.
 */
export const todayHome = controlPlaneModule({
  name: "today home",
  operations: { ...todayHomeOperations, ...todayDiaryOperations },
  migrations: {
    "create-settings": settingsMigration,
    "create-brief-batches": briefBatchesMigration,
    "create-companion-messages": companionMessagesMigration,
    "create-reminders": remindersMigration,
    "create-diary": diaryMigration,
    "index-brief-batches-by-member":
      "CREATE INDEX today_brief_batches_of_member ON today_brief_batches (actor_id)",
    // Nobody could choose it there: it was saved along with the quiet hours.
    "follow-the-members-time-zone": `UPDATE today_settings SET value = json_remove(value, '$.timeZone')
      WHERE name = 'companion-policy'`,
  },
  provides: [
    provide(postCompanionMessage, createMessagePoster),
    provide(triggerOwners, createReminderTrigger),
    provide(withdrawBriefSources, createBriefSourceWithdrawal),
  ],
  handlers: (plane) => ({
    // Preferences go straight through the generic read and write. The policy and the schedule
    // below have functions of their own, because their zone is worked out on reading and must not
    // be saved by accident.
    getTodayCardPreferencesV1: (caller) => readSetting(plane, caller, cardPreferences),
    updateTodayCardPreferencesV1: (caller, _workspaceId, tag, preferences) =>
      writeSetting(plane, caller, cardPreferences, tag, preferences),
    getTodayCompanionPolicyV1: (caller) => readCompanionPolicy(plane, caller),
    updateTodayCompanionPolicyV1: (caller, _workspaceId, tag, policy) =>
      writeCompanionPolicy(plane, caller, tag, policy),
    getTodayBriefScheduleV1: (caller) => readBriefSchedule(plane, caller),
    updateTodayBriefScheduleV1: (caller, _workspaceId, tag, times) =>
      writeBriefSchedule(plane, caller, tag, times),
    getTodayBriefPreferencesV1: (caller) => readSetting(plane, caller, briefPreferences),
    updateTodayBriefPreferencesV1: (caller, _workspaceId, tag, preferences) =>
      writeSetting(plane, caller, briefPreferences, tag, preferences),
    // An unknown kind throws a 404 while the setting is being looked up, before the database is
    // read. The update below does the same.
    getTodayInformationPreferenceV1: (caller, _workspaceId, kind) =>
      readSetting(plane, caller, informationPreference(kind)),
    updateTodayInformationPreferenceV1: (caller, _workspaceId, kind, tag, preference) =>
      writeSetting(plane, caller, informationPreference(kind), tag, preference),

    listTodayRemindersV1: (caller, _workspaceId, page, pageSize) =>
      listReminders(plane, caller, { page, pageSize }),
    // There is no tag, since a new reminder has no earlier version to compare with; updating and
    // deleting need one.
    createTodayReminderV1: (caller, _workspaceId, reminder) => createReminder(plane, caller, reminder),
    updateTodayReminderV1: (caller, _workspaceId, reminderId, tag, reminder) =>
      updateReminder(plane, caller, reminderId, tag, reminder),
    deleteTodayReminderV1: (caller, _workspaceId, reminderId, tag) =>
      deleteReminder(plane, caller, reminderId, tag),

    listTodayBriefBatchesV1: (caller, _workspaceId, locale) => listBriefBatches(plane, caller, locale),
    saveTodayBriefBatchV1: (caller, _workspaceId, { locale, batch }) =>
      saveBriefBatch(plane, caller, locale, batch),

    // Goes through the service key, as other modules do. The ids serve both as the texts to look
    // for in stored editions and as the sources to withdraw. The caller carries a workspace, so
    // the withdrawal is meant for that one and not for the whole tenant.
    withdrawTodayBriefSourcesV1: (caller, _workspaceId, { sourceIds }) =>
      plane.service(withdrawBriefSources)(caller, briefSources(sourceIds)),

    listTodayDiaryV1: (caller, _workspaceId, before, limit) => listDiary(plane, caller, before, limit),
    // An entry is addressed by its date and not by an id, so there is no separate operation to
    // create one.
    saveTodayDiaryEntryV1: (caller, _workspaceId, date, tag, content) =>
      saveDiaryEntry(plane, caller, date, tag, content),
    deleteTodayDiaryEntryV1: (caller, _workspaceId, date, tag) => deleteDiaryEntry(plane, caller, date, tag),

    // No handler here writes a message: they come from inside the control plane, through the
    // postCompanionMessage service.
    listTodayCompanionMessagesV1: (caller, _workspaceId, page, pageSize) =>
      listCompanionMessages(plane, caller, { page, pageSize }),
    readTodayCompanionMessageV1: (caller, _workspaceId, messageId) =>
      readCompanionMessage(plane, caller, messageId),
  }),
});
