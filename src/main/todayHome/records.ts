/*
 * Reads and writes a member's home page data through the control plane: card settings, companion
 * policy, brief schedule and preferences, reminders, brief batches and messages. Each call
 * resolves the scope of the workspace anew, so it acts for the account signed in at that moment.
 * Input of unknown type is parsed before the scope is resolved, and the answers that carry data
 * are parsed before they are returned. For versioned writes the version travels as an entity tag,
 * apart from the content.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  parseSharedTodayBriefBatches,
  readTodayBriefBatches,
  type TodayBriefBatch,
} from "@corvane/client-sdk/todayHome/briefBatches.ts";
import {
  executeTodayBriefEditionCall,
  parseTodayBriefEditionCall,
} from "@corvane/client-sdk/todayHome/brief/editions.ts";
import {
  parseTodayCompanionMessages,
  type TodayCompanionMessagePage,
} from "@corvane/client-sdk/todayHome/companionMessages.ts";
import {
  parseTodayReminder,
  parseTodayReminderMutation,
  parseTodayReminderPage,
  type TodayReminder,
  type TodayReminderPage,
} from "@corvane/client-sdk/todayHome/reminders.ts";
import {
  INFORMATION_KINDS,
  parseTodayBriefPreferences,
  parseTodayBriefSchedule,
  parseTodayCompanionPolicy,
  parseTodayHomeCardPreferences,
  parseTodayInformationPreference,
  type InformationKind,
  type TodayBriefPreferences,
  type TodayBriefSchedule,
  type TodayCompanionPolicy,
  type TodayHomeCardPreferences,
  type TodayInformationPreference,
} from "@corvane/client-sdk/todayHome/settings.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { SETTINGS_SCOPE } from "../productSettings/core.ts";

const PAGE_SIZES = [10, 20, 50, 100];
const MAX_PAGE = 1_000_000;

/**
 * Page 1 with size 20 passes; page 0, page 1.5, page 1000001 and size 25 throw the caller's code.
 * Checked before the scope is resolved, so a bad page costs no request.
 */
function checkPage(page: number, pageSize: number, code: string): void {
  if (!Number.isSafeInteger(page) || page < 1 || page > MAX_PAGE || !PAGE_SIZES.includes(pageSize)) {
    throw new Error(code);
  }
}

function parseKind(kind: unknown): InformationKind {
  if (!isOneOf(kind, INFORMATION_KINDS)) throw new Error("TODAY_INFORMATION_PREFERENCE_INVALID");
  return kind;
}

/**
 * Turns the version that a caller last saw into the tag its write is conditional on.
 */
const tagOf = (version: number) => strongVersion(version, "TODAY_HOME_VERSION_INVALID");

/**
 * The member's settings and records of the home page, which the control plane keeps. A write names the
 * version that it changes, so that of two desktops the second one fails.
 */
export function createDesktopTodayRecordsService(client: ControlPlaneClient, identity: ScopeIdentity) {
  const scopeOf = workspaceScope(identity, SETTINGS_SCOPE, client);

  /** For a page that may still show the account before the current one. */
  async function scopeOfActor(workspaceId: string, expectedActorId: string | undefined) {
    const scope = await scopeOf(workspaceId);
    // Without an expected actor there is nothing to compare, and the current account is used. With
    // one, a mismatch stops the call before its request is made, so that one account's data is
    // neither shown nor changed as another's.
    if (expectedActorId !== undefined && expectedActorId !== scope.actorId) throw identityChanged();
    return scope;
  }

  return {
    async getTodayCardPreferences(workspaceId: string): Promise<TodayHomeCardPreferences> {
      const { api } = await scopeOf(workspaceId);
      return parseTodayHomeCardPreferences(await api.getTodayCardPreferencesV1());
    },

    async updateTodayCardPreferences(workspaceId: string, value: unknown): Promise<TodayHomeCardPreferences> {
      // The version is taken out of the content here, since it goes into the tag.
      const { version, hidden, priorityTopics } = parseTodayHomeCardPreferences(value);
      const { api } = await scopeOf(workspaceId);
      const input = { hidden, priorityTopics };
      return parseTodayHomeCardPreferences(await api.updateTodayCardPreferencesV1(tagOf(version), input));
    },

    async getTodayCompanionPolicy(workspaceId: string): Promise<TodayCompanionPolicy> {
      const { api } = await scopeOf(workspaceId);
      return parseTodayCompanionPolicy(await api.getTodayCompanionPolicyV1());
    },

    async updateTodayCompanionPolicy(workspaceId: string, value: unknown): Promise<TodayCompanionPolicy> {
      // An absent time is sent as an empty string, which switches it off. Without these defaults,
      // JSON would drop the property and the request would no longer say that the time is off.
      const { version, morningAt = "", eveningAt = "", ...rest } = parseTodayCompanionPolicy(value);
      const { api } = await scopeOf(workspaceId);
      const input = { ...rest, morningAt, eveningAt };
      return parseTodayCompanionPolicy(await api.updateTodayCompanionPolicyV1(tagOf(version), input));
    },

    async getTodayBriefSchedule(workspaceId: string): Promise<TodayBriefSchedule> {
      const { api } = await scopeOf(workspaceId);
      return parseTodayBriefSchedule(await api.getTodayBriefScheduleV1());
    },

    async updateTodayBriefSchedule(workspaceId: string, value: unknown): Promise<TodayBriefSchedule> {
      // Only the two times are sent. A timeZone in the value is left behind here; it is changed
      // through updateTodayCompanionPolicy, which writes to the same versioned policy.
      const { version, morningAt = "", eveningAt = "" } = parseTodayBriefSchedule(value);
      const { api } = await scopeOf(workspaceId);
      const input = { morningAt, eveningAt };
      return parseTodayBriefSchedule(await api.updateTodayBriefScheduleV1(tagOf(version), input));
    },

    async getTodayBriefPreferences(workspaceId: string): Promise<TodayBriefPreferences> {
      const { api } = await scopeOf(workspaceId);
      return parseTodayBriefPreferences(await api.getTodayBriefPreferencesV1());
    },

    async updateTodayBriefPreferences(
      workspaceId: string,
      value: unknown,
      expectedActorId?: string,
    ): Promise<TodayBriefPreferences> {
      // An absent prompt is sent as an empty string, while topic lists go on just as parsed, so
      // edition lists that are absent stay absent.
      const { version, preferencePrompt = "", ...topics } = parseTodayBriefPreferences(value);
      const { api } = await scopeOfActor(workspaceId, expectedActorId);
      const input = { preferencePrompt, ...topics };
      return parseTodayBriefPreferences(await api.updateTodayBriefPreferencesV1(tagOf(version), input));
    },

    async getTodayInformationPreference(
      workspaceId: string,
      actorId: string,
      kindInput: unknown,
    ): Promise<TodayInformationPreference> {
      // An unknown kind fails here, before the account is looked at.
      const kind = parseKind(kindInput);
      const { api } = await scopeOfActor(workspaceId, actorId);
      return parseTodayInformationPreference(await api.getTodayInformationPreferenceV1(kind));
    },

    async updateTodayInformationPreference(
      workspaceId: string,
      actorId: string,
      kindInput: unknown,
      value: unknown,
    ): Promise<TodayInformationPreference> {
      const kind = parseKind(kindInput);
      // Everything but the version is sent as the content, while the kind is an argument of its
      // own.
      const { version, ...input } = parseTodayInformationPreference(value);
      const { api } = await scopeOfActor(workspaceId, actorId);
      return parseTodayInformationPreference(
        await api.updateTodayInformationPreferenceV1(kind, tagOf(version), input),
      );
    },

    async listTodayReminders(
      workspaceId: string,
      page: number,
      pageSize: number,
    ): Promise<TodayReminderPage> {
      checkPage(page, pageSize, "TODAY_REMINDER_PAGE_INVALID");
      const { api } = await scopeOf(workspaceId);
      return parseTodayReminderPage(await api.listTodayRemindersV1(page, pageSize));
    },

    /** A caller that may try again after a lost response passes the same key, and gets the same reminder. */
    async createTodayReminder(workspaceId: string, value: unknown, key?: string): Promise<TodayReminder> {
      const mutation = parseTodayReminderMutation(value);
      const { api } = await scopeOf(workspaceId);
      return parseTodayReminder(await api.createTodayReminderV1(mutation, key));
    },

    async updateTodayReminder(
      workspaceId: string,
      id: string,
      version: number,
      value: unknown,
    ): Promise<TodayReminder> {
      // The mutation is the reminder's full new content and not a patch: a weekly one saved as
      // daily no longer has its weekDay.
      const mutation = parseTodayReminderMutation(value);
      const { api } = await scopeOf(workspaceId);
      return parseTodayReminder(await api.updateTodayReminderV1(id, tagOf(version), mutation));
    },

    async deleteTodayReminder(workspaceId: string, id: string, version: number): Promise<void> {
      const { api } = await scopeOf(workspaceId);
      // The delete is conditional as well: with an old version it fails and the reminder stays.
      await api.deleteTodayReminderV1(id, tagOf(version));
    },

    async todayBriefEdition(workspaceId: string, value: unknown): Promise<unknown> {
      const call = parseTodayBriefEditionCall(value);
      // Only agent-history names the actor it is meant for, so only there is the account compared.
      // Other operations run for whoever is signed in.
      const { bearer } = await scopeOfActor(
        workspaceId,
        call.operation === "agent-history" ? call.actorId : undefined,
      );
      // This call is given the client and the bearer of the scope just resolved, where the other
      // methods use the scope's api.
      return executeTodayBriefEditionCall(client, workspaceId, bearer, call);
    },

    async listTodayBriefBatches(workspaceId: string, locale: string): Promise<readonly TodayBriefBatch[]> {
      const { api } = await scopeOf(workspaceId);
      return parseSharedTodayBriefBatches(await api.listTodayBriefBatchesV1(locale));
    },

    async saveTodayBriefBatch(workspaceId: string, locale: string, value: unknown): Promise<void> {
      // The reader takes the JSON text of a list, so the single value is wrapped in one. A value
      // it does not accept leaves no first entry, which becomes the error below; undefined turns
      // into null in the text and ends the same way.
      const [batch] = readTodayBriefBatches(JSON.stringify([value]));
      if (!batch) throw new Error("TODAY_BRIEF_BATCH_INVALID");
      const { api } = await scopeOf(workspaceId);
      // Sends the batch as the reader returned it, not the caller's value, and as JSON text inside
      // the request.
      await api.saveTodayBriefBatchV1({ locale, batch: JSON.stringify(batch) });
    },

    async listTodayCompanionMessages(
      workspaceId: string,
      page: number,
      pageSize: number,
    ): Promise<TodayCompanionMessagePage> {
      // The same limits as for reminders, under a code of its own.
      checkPage(page, pageSize, "TODAY_COMPANION_MESSAGES_QUERY_INVALID");
      const { api } = await scopeOf(workspaceId);
      return parseTodayCompanionMessages(await api.listTodayCompanionMessagesV1(page, pageSize));
    },

    async readTodayCompanionMessage(workspaceId: string, messageId: string): Promise<void> {
      const { api } = await scopeOf(workspaceId);
      const { changed } = await api.readTodayCompanionMessageV1(messageId);
      // An unknown message is not an error of the request itself, but an answer without a change.
      // Reading a message a second time does not end here.
      if (!changed) throw new Error("TODAY_COMPANION_MESSAGE_NOT_FOUND");
    },
  };
}

/**
 * Derived from the returned object, so a method added or changed above shows in the type with no
 * second declaration.
 */
export type DesktopTodayRecordsService = ReturnType<typeof createDesktopTodayRecordsService>;
