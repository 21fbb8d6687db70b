import type { Meeting, MeetingMinutes } from "@corvane/client-sdk/meetings/records.ts";
import { isCalendarDate } from "@corvane/client-sdk/usage/reportQuery.ts";
import type { Translate } from "@corvane/localization";
import type { MemberProfile } from "../../components/identity/memberDirectory.ts";
import type { QuickCreatePreset } from "../../quickActions/quickCreateRequests.ts";

const MAX_TITLE_LENGTH = 200;

/** Minutes name people as they were spoken of: by their whole name, or by a part of it that nobody else has. */
function memberCalled(name: string, profiles: ReadonlyMap<string, MemberProfile>): string | undefined {
  const called = name.trim().toLowerCase();
  const named = [...profiles].map(([id, { displayName = "" }]) => [id, displayName.toLowerCase()] as const);
  const exact = named.filter(([, full]) => full === called);
  const found = exact.length > 0 ? exact : named.filter(([, full]) => full.split(/\s+/).includes(called));
  return found.length === 1 ? found[0]?.[0] : undefined;
}

/** What somebody has taken on in a meeting, as a work item to be confirmed. */
export function workItemOfTask(
  { text, owner, due }: MeetingMinutes["tasks"][number],
  { title }: Pick<Meeting, "title">,
  profiles: ReadonlyMap<string, MemberProfile>,
  t: Translate,
): QuickCreatePreset {
  const memberId = owner === undefined ? undefined : memberCalled(owner, profiles);
  const dueDate = isCalendarDate(due) ? due : undefined;
  // What has no field of its own must not get lost.
  const rest = [memberId === undefined && owner, dueDate === undefined && due].filter(Boolean).join(" · ");
  return {
    mode: "manual",
    title: text.slice(0, MAX_TITLE_LENGTH).toWellFormed(),
    description: [
      text.length > MAX_TITLE_LENGTH && text,
      rest,
      t("meetingClient.minutes.taskOrigin", { title }),
    ]
      .filter(Boolean)
      .join("\n\n"),
    memberId,
    dueDate,
  };
}
