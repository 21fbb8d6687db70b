/*
 * Keeps each member's settings as JSON rows under workspace, actor and name, each with its own
 * version. A setting pairs a name with the value that holds until something is saved; one generic
 * read and one generic write, which checks the version first, serve them all. The companion policy
 * adds a time zone that is worked out on reading, and the brief's schedule is a part of that same
 * row. Quiet hours are judged from the policy that results.
 */
import {
  INFORMATION_KINDS,
  type TodayBriefPreferences,
  type TodayBriefSchedule,
  type TodayCompanionPolicy,
  type TodayHomeCardPreferences,
  type TodayInformationPreference,
} from "@corvane/client-sdk/todayHome/settings.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import { formatDate } from "@corvane/localization/intl.ts";
import { memberTimeZone } from "../account/services.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { announceTodayChange, memberAudience, type TodayMember } from "./changes.ts";

export const settingsMigration = `
  CREATE TABLE today_settings (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    name TEXT NOT NULL,
    value TEXT NOT NULL,
    version INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, name),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

export interface Setting<Value extends { readonly version: number }> {
  /**
   * Part of the primary key: under another name the saved rows would no longer be found, and
   * members would be back at the initial value.
   */
  readonly name: string;
  readonly initial: Omit<Value, "version">;
}

export const setting = <Value extends { readonly version: number }>(
  name: string,
  initial: Omit<Value, "version">,
): Setting<Value> => ({ name, initial });

export const cardPreferences = setting<TodayHomeCardPreferences>("card-preferences", {
  hidden: [],
  priorityTopics: [],
});

export const briefPreferences = setting<TodayBriefPreferences>("brief-preferences", {
  focusTopics: [],
  avoidTopics: [],
});

/**
 * Each kind has a row of its own, such as information-moments. The check keeps made-up kinds from
 * becoming rows.
 */
export function informationPreference(kind: string): Setting<TodayInformationPreference> {
  if (!isOneOf(kind, INFORMATION_KINDS)) throw new ApiError(404, "TODAY_INFORMATION_PREFERENCE_INVALID");
  return setting(`information-${kind}`, { preferencePrompt: "" });
}

/** The schedule of the brief is part of it. Without a zone of its own it follows the member's profile. */
type StoredPolicy = Omit<TodayCompanionPolicy, "timeZone"> & { readonly timeZone?: string };

const companionPolicy = setting<StoredPolicy>("companion-policy", {
  morningAt: "08:30",
  eveningAt: "18:00",
  quietStart: "22:00",
  quietEnd: "08:00",
  dailyLimit: 5,
  urgentException: true,
  categories: ["brief", "moment"],
});

/**
 * What was never saved has version 0, so the first write must carry that version and stores 1. A
 * saved value replaces the initial one as a whole: a field that is added to the initial value
 * later is missing from rows that exist already.
 */
export function readSetting<Value extends { readonly version: number }>(
  { sql }: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  { name, initial }: Setting<Value>,
): Value {
  const row = sql.get`SELECT value, version FROM today_settings
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND name = ${name}`;
  const value = row ? JSON.parse(row["value"] as string) : initial;
  return { ...value, version: row?.["version"] ?? 0 };
}

export const writeSetting = <Value extends { readonly version: number }>(
  plane: ControlPlane,
  caller: TodayMember,
  { name, initial }: Setting<Value>,
  tag: string,
  value: Omit<Value, "version">,
): Value =>
  plane.transaction(() => {
    const { workspaceId, actorId } = caller;
    // Read in the transaction that also writes, so no other save can come between the check and
    // the new version.
    const { version } = readSetting(plane, caller, { name, initial });
    requireVersion(tag, version);
    plane.sql.run`INSERT OR REPLACE INTO today_settings
      VALUES (${workspaceId}, ${actorId}, ${name}, ${JSON.stringify(value)}, ${version + 1})`;
    announceTodayChange(plane, memberAudience(caller), "settings");
    return { value: { ...value, version: version + 1 } as Value };
  }).value;

export function readCompanionPolicy(plane: ControlPlane, member: TodayMember): TodayCompanionPolicy {
  const stored = readSetting(plane, member, companionPolicy);
  // The member's zone is looked up on each read, so a change of it shows at once, without a write
  // or a new version here.
  return { ...stored, timeZone: stored.timeZone ?? plane.service(memberTimeZone)(member) };
}

export function writeCompanionPolicy(
  plane: ControlPlane,
  caller: TodayMember,
  tag: string,
  { timeZone, ...policy }: Omit<TodayCompanionPolicy, "version">,
): TodayCompanionPolicy {
  // The zone that was only read with the policy goes on following the member.
  const isOwn = timeZone !== plane.service(memberTimeZone)(caller);
  // With the member in Asia/Shanghai, a policy saved with that zone is stored without one, which
  // also drops a zone stored earlier. Saved with Europe/Berlin it keeps Berlin, and no longer
  // follows the member.
  writeSetting(plane, caller, companionPolicy, tag, { ...policy, ...(isOwn && { timeZone }) });
  return readCompanionPolicy(plane, caller);
}

export function readBriefSchedule(plane: ControlPlane, member: TodayMember): TodayBriefSchedule {
  // The version is that of the whole policy, so saving either one outdates a tag that was read
  // with the other.
  const { version, timeZone, morningAt, eveningAt } = readCompanionPolicy(plane, member);
  return present({ version, timeZone, morningAt, eveningAt });
}

export function writeBriefSchedule(
  plane: ControlPlane,
  caller: TodayMember,
  tag: string,
  { morningAt, eveningAt }: Pick<TodayBriefSchedule, "morningAt" | "eveningAt">,
): TodayBriefSchedule {
  plane.transaction(() => {
    // Reads the stored value and not readCompanionPolicy, whose filled-in zone would be saved as
    // the policy's own. The rest of the policy has to be carried over, because the write replaces
    // the whole row.
    const { version: _, ...policy } = readSetting(plane, caller, companionPolicy);
    writeSetting(plane, caller, companionPolicy, tag, present({ ...policy, morningAt, eveningAt }));
  });
  return readBriefSchedule(plane, caller);
}

/** As the quiet hours are written, such as "08:05". */
const clockIn = (timeZone: string, time: number) =>
  formatDate(time, "zh-CN", { timeZone, hour: "2-digit", minute: "2-digit", hourCycle: "h23" });

/** Whether the member wants to be left alone. */
export function isQuietHour(
  { timeZone, quietStart: start, quietEnd: end }: TodayCompanionPolicy,
  time: number,
): boolean {
  const clock = clockIn(timeZone, time);
  // Both sides are zero-padded 24-hour times, so comparing them as text orders them by time. From
  // 22:00 to 08:00 the range passes midnight: 23:15 meets the first condition, 07:59 the second,
  // and 08:00 neither. An equal start and end leave no quiet time.
  return start <= end ? clock >= start && clock < end : clock >= start || clock < end;
}
