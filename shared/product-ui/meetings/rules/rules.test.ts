/*
 * Checks the rules of this folder with plain values and, for the pictures, a mocked client, so
 * nothing is rendered. The tables hold one case a row, and several rows pin down which check comes
 * first, as where ready minutes outrank a failed analysis. The work item and note tests share one
 * English translator, whose wording is part of the texts they expect.
 */
import type { MeetingUtterance } from "@corvane/client-sdk/meetings/records.ts";
import { createFormatter } from "@corvane/localization/intl.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { expect, test, vi } from "vitest";
import { groupDiscussionTopics } from "./discussion.ts";
import { minutesNote } from "./minutesNote.ts";
import { workItemOfTask } from "./minutesTasks.ts";
import { meetingErrorKind, meetingLivePreview, meetingSummaryStatus } from "./status.ts";
import { loadSummaryImagePreviews } from "./summaryImages.ts";
import { groupTranscriptBlocks } from "./transcriptBlocks.ts";

test.each([
  [{ minutesState: "READY", analysisState: "FAILED" }, "ready"],
  [{ analysisState: "FAILED" }, "failed"],
  [{ analysisState: "COMPLETED", utteranceCount: 0 }, "empty"],
  [{ analysisState: "COMPLETED" }, "unavailable"],
  [{ analysisState: "COMPLETED", minutesState: "WAITING" }, "generating"],
  [{}, "unavailable"],
] as const)("the minutes of %o are %s", (meeting, status) => {
  // The count of 3 comes before the spread, so the row with 0 overrides it.
  expect(meetingSummaryStatus({ utteranceCount: 3, ...meeting })).toBe(status);
});

test("a preview of spaces has no source, and an interrupted recording counts as paused", () => {
  const preview = { previewText: "  ", previewKind: "SUMMARY", captureState: "INTERRUPTED" } as const;
  expect(meetingLivePreview(preview)).toEqual({ text: "", source: undefined, emptyState: "paused" });
});

test.each([
  ["MEETING_ACCESS_DENIED", "accessDenied"],
  ["MEETING_NOT_FOUND", "notFound"],
  ["MEETING_HTTP_404", "serviceUnavailable"],
  ["MEETING_STREAM_FAILED", "retrying"],
])("%s is %s", (code, kind) => {
  expect(meetingErrorKind(new Error(code))).toBe(kind);
});

test("a topic's short label becomes its heading, unless its group has a title", () => {
  // A label holds at most 40 characters, so the 41 before the second topic's colon keep that text
  // whole. The colon in 10:30 stands between digits and splits nothing.
  const topics = [
    { text: "预算：提高到\n320 万" },
    { text: `${"x".repeat(41)}: too long for a label` },
    { text: "Next: Legal answers", groupTitle: "Northwind", heading: "Step" },
    { text: "Date: 18 March" },
    { text: "Bus at 10:30" },
  ];
  // Groups are formed before labels are split off, so 预算 and Date become headings within Q1 and
  // not groups of their own.
  expect(groupDiscussionTopics({ title: { text: "Q1" }, topics })).toEqual([
    {
      title: "Q1",
      items: [
        { heading: "预算", text: "提高到\n320 万" },
        topics[1],
        { heading: "Date", text: "18 March" },
        topics[4],
      ],
    },
    { title: "Northwind", items: [topics[2]] },
  ]);
});

test("a speaker's sentences join within a second, but not across jobs, overlaps or unknown voices", () => {
  const say = (seq: number, startMs: number, change: Partial<MeetingUtterance> = {}): MeetingUtterance => ({
    seq,
    startMs,
    endMs: startMs + 1000,
    text: String(seq),
    jobId: "a",
    speakerId: "s1",
    speakerLabel: "Li",
    ...change,
  });
  // Each utterance lasts 1000 ms. 2 starts exactly 1000 ms after 1 ends and joins it; 3 starts
  // 1001 ms after 2 ends and doesn't. 4 is from another job, 5 starts at 6000 while 4 lasts until
  // 6500, and 6 and 7 have no speaker key, so they stay apart even without a gap.
  const blocks = groupTranscriptBlocks(
    [
      say(1, 0),
      say(2, 2000),
      say(3, 4001),
      say(4, 5500, { jobId: "b" }),
      say(5, 6000, { jobId: "b" }),
      say(6, 7000, { jobId: "b", speakerId: undefined }),
      say(7, 8000, { jobId: "b", speakerId: undefined, speakerLabel: undefined, role: "Host" }),
    ] as MeetingUtterance[],
    "Speaker",
  );
  expect(blocks.map(({ label, segments }) => [label, ...segments.map(({ id }) => id)])).toEqual([
    ["Li", "1", "2"],
    ["Li", "3"],
    ["Li", "4"],
    ["Li", "5"],
    ["Li", "6"],
    ["Host · Speaker", "7"],
  ]);
});

test("the first three pictures are stacked, loaded once, and only those of the version asked for", async () => {
  // "<b>" isn't base64 and is dropped before the limit of three applies, so the one cut off is
  // ZA==, the fourth valid file.
  const files = ["YQ==", "<b>", "Yg==", "Yw==", "ZA=="].map((base64, index) => ({
    name: `${index}.png`,
    mimeType: "image/png",
    base64,
  }));
  const artifact = vi.fn(async () => ({ resultVersion: 2, files }));
  const client = { artifact };
  const load = (version: number) => loadSummaryImagePreviews(client, "m", version, `m:${version}`);
  const [images] = await Promise.all([load(2), load(2)]);
  expect(images).toEqual(["Yw==", "Yg==", "YQ=="].map((each) => `data:image/png;base64,${each}`));
  expect(artifact).toHaveBeenCalledTimes(1);
  // The mock answers with version 2 whatever it is asked for, so asking for 1 has to reject.
  await expect(load(1)).rejects.toThrow("MEETING_SUMMARY_VERSION_CONFLICT");
});

const t = createTranslator("en-US");

test.each([
  ["Chen", "2026-12-30", "m1", "2026-12-30", "From the meeting “Q1”"],
  ["ann lee", undefined, "m2", undefined, "From the meeting “Q1”"],
  ["Lee", "Friday", undefined, undefined, "Lee · Friday\n\nFrom the meeting “Q1”"],
] as const)("what %s takes on by %s becomes a work item", (owner, due, memberId, dueDate, description) => {
  // The ids run from m1 to m3. Chen is part of one name only, while Lee is part of two, so it
  // points to nobody and goes into the description instead.
  const profiles = new Map(
    ["Chen Jing", "Ann Lee", "Bo Lee"].map((displayName, index) => [`m${index + 1}`, { displayName }]),
  );
  const task = { text: "Order", owner, ...(due && { due }) };
  expect(workItemOfTask(task, { title: "Q1" }, profiles, t)).toEqual({
    mode: "manual",
    title: "Order",
    description,
    memberId,
    dueDate,
  });
});

test("the minutes become a note with the meeting's time and boxes to tick", () => {
  const minutes = {
    resultVersion: 1,
    summary: "We print.",
    discussion: { title: { text: "Q1" }, topics: [{ text: "Fast", groupTitle: "Birch", heading: "Time" }] },
    decisions: [],
    tasks: [{ text: "Order", owner: "Chen" }],
  };
  // Months count from 0, so 4 is May. The date is built from local parts, which makes it 16:05 in
  // whatever zone the test runs.
  const meeting = { createdAt: new Date(2026, 4, 4, 16, 5).toISOString() };
  expect(minutesNote(meeting, minutes, t, createFormatter("en-US"))).toBe(
    "Time: Monday, May 4, 2026 at 4:05 PM\n\nWe print.\n\n## Birch\n\n- Time: Fast\n\n## To do\n\n- [ ] Order · Chen",
  );
});
