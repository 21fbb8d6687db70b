/*
 * Turns a stored meeting into a flat list of blocks that carry a kind and a text but no layout, so
 * one list serves all export formats. The head with title, time, length and place comes first.
 * What follows depends on the request and on the minutes: the bare transcript, an "unfinished"
 * line with notes and transcript, or the minutes with the notes. Labels come from the translator
 * for the meeting's own locale, not the reader's.
 */
import type { MeetingMinutes, MeetingUtterance } from "@corvane/client-sdk/meetings/records.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { ControlPlane } from "../../module.ts";
import { notesOf, soundOf, timeOf, toMs, utterancesOf, type StoredMeeting } from "../store.ts";
import { findMinutes } from "../analysis/questions.ts";

/** A line of a document, whatever its format. */
export interface DocumentBlock {
  readonly kind: "title" | "heading" | "subheading" | "text" | "item";
  readonly text: string;
}

/**
 * Rounds down to whole seconds. 3,725,000 ms are 3725 seconds, which gives 1 hour, 62 % 60 = 2
 * minutes and 5 seconds: "01:02:05". Hours are not wrapped, so 100 hours print as "100:00:00".
 */
export const clock = (ms: number): string => {
  const [hours, minutes, seconds] = [3600, 60, 1].map((unit, at) => {
    const value = Math.floor(ms / 1000 / unit);
    return String(at === 0 ? value : value % 60).padStart(2, "0");
  });
  return `${hours}:${minutes}:${seconds}`;
};

const spokenLine = ({ startMs, speakerLabel, text }: MeetingUtterance) =>
  `[${clock(startMs)}] ${speakerLabel ? `${speakerLabel}: ` : ""}${text}`;

const block = (kind: DocumentBlock["kind"], text: string): DocumentBlock => ({ kind, text });

/**
 * An empty list gives no blocks at all, so callers can spread the result without leaving a heading
 * that has nothing under it.
 */
function section(heading: string, items: readonly string[]): DocumentBlock[] {
  return items.length === 0 ? [] : [block("heading", heading), ...items.map((item) => block("item", item))];
}

function topicBlocks(heading: string, { discussion }: MeetingMinutes): DocumentBlock[] {
  // Groups keep the order in which their first topic appears. Topics without a group title share
  // the key "", which gets no subheading below.
  const groups = Map.groupBy(discussion.topics, ({ groupTitle = "" }) => groupTitle);
  if (groups.size === 0) return [];
  return [
    block("heading", heading),
    ...[...groups].flatMap(([title, topics]) => [
      ...(title === "" ? [] : [block("subheading", title)]),
      ...topics.map((topic) => block("item", topic.heading ? `${topic.heading}: ${topic.text}` : topic.text)),
    ]),
  ];
}

/** The minutes with the notes; without minutes the transcript, as that is all there is. */
export function documentOf(
  plane: ControlPlane,
  meeting: StoredMeeting,
  transcriptOnly = false,
): DocumentBlock[] {
  const { id, locale, location, title, createdAt } = meeting;
  const t = createTranslator(locale);
  const minutes = findMinutes(plane, id);
  const time = timeOf(plane, meeting, locale, new Date(createdAt), "long");
  // Rounded up, so 61 seconds of sound count as 2 minutes.
  const minutesLong = Math.ceil(toMs(soundOf(plane, meeting).samples) / 60_000);
  const head = [
    block("title", title),
    block("text", t("meetingDocument.time", { time })),
    block("text", t("meetingDocument.duration", { minutes: minutesLong })),
    ...(location ? [block("text", t("meetingDocument.place", { place: location.name }))] : []),
  ];
  // A function, so that the utterances are read only on the two paths that print them.
  const transcript = () => section(t("meetingDocument.transcript"), utterancesOf(plane, id).map(spokenLine));
  if (transcriptOnly) return [...head, ...transcript()];
  const noted = section(
    t("meetingDocument.notes"),
    notesOf(plane, id).map(({ atMs, text }) => `[${clock(atMs)}] ${text}`),
  );
  if (!minutes) return [...head, block("text", t("meetingDocument.unfinished")), ...noted, ...transcript()];
  return [
    ...head,
    block("heading", t("meetingDocument.summary")),
    block("text", minutes.summary),
    ...topicBlocks(t("meetingDocument.topics"), minutes),
    ...section(
      t("meetingDocument.decisions"),
      minutes.decisions.map(({ text }) => text),
    ),
    ...section(
      t("meetingDocument.tasks"),
      minutes.tasks.map(({ text, owner, due }) => [text, owner, due].filter(Boolean).join(" · ")),
    ),
    ...noted,
  ];
}
