/*
 * Builds one Markdown text from a meeting's minutes by collecting blocks in an array and joining
 * them with blank lines: the time, the summary, a section for each discussion group, then
 * decisions and tasks.
 */
import type { Meeting, MeetingMinutes } from "@corvane/client-sdk/meetings/records.ts";
import { plainAsFile } from "@corvane/client-sdk/text/fileMarkdown.ts";
import type { Translate } from "@corvane/localization";
import type { Formatter } from "@corvane/localization/intl.ts";
import { groupDiscussionTopics } from "./discussion.ts";

/**
 * An empty list gives no blocks at all, so neither its heading nor an extra blank line appears.
 * Indenting the further lines of a text by two spaces keeps them inside their list item.
 */
const section = (heading: string, lines: readonly string[], mark = "-") =>
  lines.length === 0
    ? []
    : [
        `## ${plainAsFile(heading)}`,
        lines.map((line) => `${mark} ${plainAsFile(line).replaceAll("\n", "\n  ")}`).join("\n"),
      ];

/** The minutes as the Markdown of a note, whose tasks can be ticked off. Their "tomorrow" needs the meeting's day. */
export function minutesNote(
  { createdAt }: Pick<Meeting, "createdAt">,
  { summary, discussion, decisions, tasks }: MeetingMinutes,
  t: Translate,
  format: Formatter,
): string {
  const time = format.date(createdAt, { dateStyle: "full", timeStyle: "short" });
  // Topics without a group title are grouped by their heading, so an item drops its label where
  // that would only repeat the section's title.
  return [
    plainAsFile(t("meetingDocument.time", { time })),
    plainAsFile(summary),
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
      tasks.map(({ text, owner, due }) => [text, owner, due].filter(Boolean).join(" · ")),
      "- [ ]",
    ),
  ].join("\n\n");
}
