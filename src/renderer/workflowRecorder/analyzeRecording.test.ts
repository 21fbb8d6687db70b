/*
 * Tests an analysis from its start to the stored proposal against a fake host that logs the calls
 * that matter. `host` sets what the run's states, its answer and the recorded events are, `settle`
 * runs the wait to its end on fake timers, and the tests then compare the log. They cover the
 * answer that is used, both fallbacks, the stored failure and the return after a reload.
 */
import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import type { WorkflowRecorderStoredEvent } from "@corvane/client-sdk/workflowRecorder/events.ts";
import type { AnalysisProgress } from "@corvane/product-ui/workflowRecorder/analysisProgress.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { analyzeRecording, resumeAnalysis } from "./analyzeRecording.ts";

const WORKSPACE = "workspace";
const ID = "recording";
const step = {
  title: "Open",
  instruction: "Open the form",
  expectedResult: "",
  evidenceRefs: [],
  assumptions: [],
  origin: "recorded",
  confidence: 1,
  inputPolicy: "none",
  requiresConfirmation: false,
} as const;
/**
 * Goes through JSON and the real parser in the first test and must come out equal, so it has to
 * stay a valid analysis.
 */
const proposal: WorkflowRecorderAnalysis = {
  title: "Claim",
  description: "Files a claim",
  prerequisites: [],
  steps: [step],
  successCriteria: [],
};
const click: WorkflowRecorderStoredEvent = {
  sequence: 1,
  timestampMs: 0,
  kind: "action",
  action: "click",
  source: "corvane",
  button: "left",
  text: "Click New",
};

// Vitest runs the returned function after each test, which gives the real timers back.
beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

/** A host whose runs are in `states`, one at each look, and answer with `answer`. */
function host({
  states = ["completed"],
  answer = JSON.stringify(proposal),
  events = [click],
  analysis,
  frames = 1,
}: {
  states?: string[];
  answer?: string;
  events?: WorkflowRecorderStoredEvent[];
  analysis?: WorkflowRecorderAnalysis;
  frames?: number;
} = {}) {
  const calls: unknown[][] = [];
  const recording = {
    id: ID,
    title: "Claims",
    objective: "",
    frames: Array.from({ length: frames }, (_, at) => ({ sequence: at + 1 })),
    ...(analysis && { analysis }),
  };
  // The first two arguments, the ids of workspace and recording, are dropped from the log, so a
  // save shows as its name, the analysis and the raw answer.
  const log =
    <Result>(name: string, result: Result) =>
    (...values: unknown[]) => {
      calls.push([name, ...values.slice(2)]);
      return result;
    };
  const image = { name: "frame.jpg", mediaType: "image/jpeg", bytes: new Uint8Array(1) };
  // Each look takes a state from the front, but the last one stays and is repeated. So
  // `["running"]` is a run that never ends, and `["running", "running", "completed"]` ends at the
  // third look.
  const run = () => ({ id: "run", state: (states.length > 1 ? states.shift() : states[0]) as "running" });
  const { bridge } = fakeBridge({
    directories: { pick: () => ({ path: "/work", bookmark: "grant" }) },
    modelProviders: {
      resolvePurpose: (_, purpose) => {
        calls.push([purpose]);
        return { provider: "OPENAI", model: "m" };
      },
    },
    workbench: {
      stageAttachments: () => [{ id: "file" }],
      run: () => ({ id: "run", state: "running" }),
      list: () => [run()],
      history: () => [
        { kind: "agent-message", messagePhase: "final_answer", text: answer },
        { kind: "agent-message", messagePhase: "commentary", text: "Later" },
      ],
      stop: (id) => void calls.push(["stop", id]),
    },
    workflowRecorder: {
      list: () => [recording],
      prepareAnalysis: () => ({ session: recording, events, files: Array(frames).fill(image) }),
      beginAnalysis: log("begin", {}),
      saveAnalysis: log("save", { id: ID }),
      failAnalysis: log("fail", { id: ID }),
    },
  });
  const reports: AnalysisProgress[] = [];
  const analyze = (includeFrames = true) =>
    analyzeRecording(
      bridge,
      WORKSPACE,
      ID,
      includeFrames,
      (progress) => void reports.push(progress),
      "en-US",
    );
  return { bridge, calls, reports, analyze, recording };
}

/** With the timers of the wait running as fast as they can. */
async function settle<Result>(pending: Promise<Result>): Promise<Result | Error> {
  // The rejection is caught before the timers advance, since it would otherwise count as unhandled
  // while they run. An error comes back as a value for the test to inspect.
  const settled = pending.catch((error: unknown) => error as Error);
  // More than the 420,000 ms that an analysis may take at most, so a run that never ends times out
  // within it.
  await vi.advanceTimersByTimeAsync(500_000);
  return settled;
}

// The history ends with a later commentary message, so this also shows that the phase decides and
// not the position alone.
test("the agent's final answer becomes the proposal", async () => {
  const { calls, reports, analyze } = host({ states: ["running", "running", "completed"] });
  await settle(analyze());
  // The whole log is compared, which also proves that nothing was stopped or marked as failed.
  expect(calls).toEqual([
    ["WORKSPACE_VISION"],
    ["begin", "run"],
    ["save", proposal, JSON.stringify(proposal)],
  ]);
  // Equal to its sorted copy means that the progress never goes back.
  const percents = reports.map(({ percent }) => percent);
  expect(percents).toEqual(percents.toSorted((a, b) => a - b));
  expect([reports[0], reports.at(-1)]).toEqual([
    { stage: "preparing", percent: 5 },
    { stage: "savingResult", percent: 98 },
  ]);
});

// The last value of each row is the stop calls it expects: only the run that timed out is stopped,
// as the others have ended by themselves.
test.each([
  ["answers with prose", { answer: "I could not" }, []],
  ["fails", { states: ["failed"], answer: "" }, []],
  ["never ends", { states: ["running"], answer: "" }, [["stop", "run"]]],
])("the recorded actions become the proposal when the run %s", async (_, given, stops) => {
  // Without frames the purpose is the one for text, even though `analyze` asks for frames.
  const { calls, analyze } = host({ ...given, frames: 0 });
  await settle(analyze());
  // "Claims" is the recording's title, while the agent's proposal would be "Claim", so this one
  // was built from the actions. The agent's raw answer is stored beside it.
  expect(calls).toEqual([
    ["WORKSPACE_UTILITY"],
    ["begin", "run"],
    ...stops,
    ["save", expect.objectContaining({ title: "Claims" }), given.answer],
  ]);
});

test("without recorded actions the failure is stored, and an earlier proposal is kept", async () => {
  const without = host({ answer: "?", events: [] });
  expect(await settle(without.analyze())).toMatchObject({ message: expect.stringContaining("JSON_INVALID") });
  expect(without.calls.at(-1)).toEqual(["fail", "WORKFLOW_RECORDER_ANALYSIS_FAILED", "?"]);

  // This recording has a usable click, yet the earlier proposal is saved again rather than a
  // replay. The raw answer is empty because the recording holds none, and the caller still gets
  // the error.
  const earlier = host({ answer: "?", analysis: proposal });
  expect(await settle(earlier.analyze())).toBeInstanceOf(Error);
  expect(earlier.calls).toContainEqual(["save", proposal, ""]);
});

test("a reloaded page takes up the wait, and still finds the recorded actions", async () => {
  const { bridge, calls, recording } = host({ states: ["cancelled"] });
  const analyzing = { ...recording, analysisWorkbenchSessionId: "run" } as never;
  await settle(resumeAnalysis(bridge, WORKSPACE, analyzing, () => undefined, "en-US"));
  // The failure comes first because evidence can't be had during an analysis. The second begin
  // reopens it for the save.
  expect(calls.map(([name]) => name)).toEqual(["fail", "begin", "save"]);
});
