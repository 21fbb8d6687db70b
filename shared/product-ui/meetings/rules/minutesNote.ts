import type { MeetingMinutes } from "@corvane/client-sdk/meetings/records.ts";
import type { Translate } from "@corvane/localization";
import { groupDiscussionTopics } from "./discussion.ts";

const section = (heading: string, lines: readonly string[]) =>
  lines.length === 0 ? [] : [`## ${heading}`, lines.map((line) => `- ${line}`).join("\n")];

/** The minutes as the Markdown of a note, whose tasks can be ticked off. */
export function minutesNote({ summary, discussion, decisions, tasks }: MeetingMinutes, t: Translate): string {
  return [
    summary,
    ...groupDiscussionTopics(discussion).flatMap(({ title, items }) =>
      section(
        title || t("meetingClient.delivery.lDiscussionRecap"),
        items.map(({ heading, text }) =>
          heading && heading !== title ? t("common.labelled", { label: heading, text }) : text,
        ),
      ),
    ),
    ...section(
      t("meetingClient.minutes.decisions"),
      decisions.map(({ text }) => text),
    ),
    ...section(
      t("meetingClient.minutes.tasks"),
      tasks.map(({ text, owner, due }) => `[ ] ${[text, owner, due].filter(Boolean).join(" · ")}`),
    ),
  ].join("\n\n");
}
