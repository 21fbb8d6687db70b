/*
 * Checks which frames are chosen for the analysis and how a recording is written out as a
 * timeline. The frame cases vary number, size and actions under fixed limits. The timeline test
 * compares the lines of the head and the end for one ordinary action and one in the recorder's own
 * window.
 */
import { expect, test } from "vitest";
import type { WorkflowRecorderStoredEvent } from "@corvane/client-sdk/workflowRecorder/events.ts";
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { buildTimeline, selectAnalysisFrames } from "./evidence.ts";

const MIB = 1024 * 1024;

const framesOf = (count: number, size: number) =>
  Array.from({ length: count }, (_, index) => ({
    sequence: index + 1,
    timestampMs: 0,
    path: "",
    sha256: "",
    size,
  }));
const click = (frameSequence: number) =>
  ({ kind: "action", action: "click", text: "", timestampMs: 0, frameSequence }) as const;

// Frames of 2 MiB fit four times into 8 MiB, so 4 of 25 remain, with the first and last among
// them. In the last case the clicks point to frames 2 to 21: beside 1 and 30, all six chosen
// frames come from that range.
test.each([
  ["all, when they fit", framesOf(3, 1), [], [1, 2, 3]],
  ["as many large ones as 8 MiB hold", framesOf(25, 2 * MIB), [], [1, 4, 8, 25]],
  [
    "those of actions before others",
    framesOf(30, 1),
    Array.from({ length: 20 }, (_, index) => click(index + 2)),
    [1, 2, 5, 7, 10, 13, 16, 30],
  ],
])("frames for the analysis: %s", (_case, frames, events, expected) => {
  // At most 8 frames, and at most 8 MiB together.
  const selected = selectAnalysisFrames(frames, events, 8, 8 * MIB);
  expect(selected.map(({ sequence }) => sequence)).toEqual(expected);
});

test("the timeline tells what was done, but not to the recorder itself", () => {
  const recording = {
    id: "1",
    title: "Report",
    objective: "",
    notes: "",
    transcript: "Now\nI send it",
    durationMs: 5,
    frameCount: 2,
    videoBytes: 9,
  } as WorkflowRecorderSession;
  // The confidence has three decimals to show the rounding: 0.285 appears as 0.29.
  const target = {
    provider: "windows-uia",
    role: "Edit",
    name: "Subject",
    capabilities: ["type", "focus"],
    confidence: 0.285,
  } as const;
  const typing = { kind: "action", action: "type", inputKind: "text", characterCount: 4 } as const;
  // The second event differs in its window title, whose outer blanks must not keep it from being
  // recognised as the recorder's.
  const events: WorkflowRecorderStoredEvent[] = [
    {
      sequence: 1,
      timestampMs: 3_725_400,
      text: "Typed",
      ...typing,
      frameSequence: 2,
      semanticTarget: target,
    },
    {
      sequence: 2,
      timestampMs: 0,
      text: "Stop",
      kind: "action",
      action: "click",
      semanticTarget: { ...target, windowTitle: " CORVANE Workflow Recorder " },
    },
  ];
  const lines = buildTimeline(recording, events).split("\n");
  // The empty objective is shown as not filled in, and not left out.
  expect(lines.slice(4, 10)).toEqual([
    "- 会话：1",
    "- 标题：Report",
    "- 目标：未填写",
    "- 时长：5 ms",
    "- 关键帧：2",
    "- 视频字节：9",
  ]);
  // 3,725,400 ms are 62 minutes and 5.4 seconds, written as 62:05, so minutes run on past the
  // hour. A blank line on both sides shows that the "Stop" click has no line.
  expect(lines.slice(-3)).toEqual([
    "",
    "- 62:05 [event-1] [action] Typed；动作=type；输入类别=text；字符数=4（关键帧 2）；语义观察：来源=windows-uia；角色=Edit；名称=Subject；能力=type/focus；置信度=0.29",
    "",
  ]);
});
