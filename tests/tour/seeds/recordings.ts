/*
 * Drives the workflow recorder through the application's own methods to leave four recordings
 * behind, each at a different point between recorded and published. `recorderOf` supplies a caller
 * bound to the workspace and a function that plays one complete recording from start to stop.
 * `seedRecordings` then takes each id as far as its state requires, and reuses the same proposal
 * wherever an analysis has to succeed.
 */
import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import type { WorkflowRecorderEvent } from "@corvane/client-sdk/workflowRecorder/events.ts";
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";

/**
 * The defaults for a step that was seen in the recording and needs no input. Each step of the
 * proposal spreads them first and then overrides what differs, such as the lower confidence of the
 * inferred one.
 */
const step = {
  expectedResult: "",
  evidenceRefs: ["event-1"],
  assumptions: [],
  origin: "recorded",
  confidence: 0.95,
  inputPolicy: "none",
  runtimeQuestion: null,
  requiresConfirmation: false,
} as const;

export const proposal: WorkflowRecorderAnalysis = {
  title: "提交差旅报销",
  description: "在费控系统中为一次出差新建报销单、上传票据并提交审批。用户要报销差旅费用时使用。",
  prerequisites: ["已登录费控系统", "票据已扫描为 PDF"],
  steps: [
    {
      ...step,
      title: "新建报销单",
      instruction: "打开“费控系统”，点击“新建报销单”，类型选择“差旅”。",
      expectedResult: "出现空白的差旅报销单。",
    },
    {
      ...step,
      title: "填写行程",
      instruction: "在“出发地”“目的地”和“日期”中填写这次出差的行程。",
      inputPolicy: "ask",
      runtimeQuestion: "这次出差的行程和日期是什么？",
    },
    {
      ...step,
      title: "上传票据",
      instruction: "点击“添加附件”，选择全部票据。金额与票据不一致时，以票据为准。",
      origin: "inferred",
      confidence: 0.5,
      assumptions: ["票据都在同一个文件夹中"],
    },
    {
      ...step,
      title: "提交审批",
      instruction: "核对合计金额，然后点击“提交”。",
      expectedResult: "状态变为“审批中”。",
      requiresConfirmation: true,
    },
  ],
  successCriteria: ["报销单的状态是“审批中”"],
};

/**
 * The seconds ascend and stay below the 112 at which `record` stops.
 */
const ACTIONS: readonly [seconds: number, label: string][] = [
  [4, "新建报销单"],
  [21, "出发地"],
  [48, "添加附件"],
  [95, "提交"],
];

/** The smallest picture that counts as one. */
const JPEG = Buffer.from(
  "/9j/4AAQSkZJRgABAQEASABIAAD/2wBDAP//////////////////////////////////////////////////////////////////////////////////////wAALCAABAAEBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAACf/EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AKp//2Q==",
  "base64",
);

/** Makes recordings as the recorder does, without a screen. */
export function recorderOf(app: SignedInApplication) {
  const { id: workspaceId } = app.workspace;
  // Adds the method prefix and the workspace id, so callers pass only what comes after them. The
  // result type is the caller's claim and isn't checked at run time.
  const call = <Result = WorkflowRecorderSession>(method: string, ...values: unknown[]) =>
    app.invoke<Result>(`workflowRecorder.${method}`, workspaceId, ...values);
  const record = async (title: string, objective = "", transcript = ""): Promise<string> => {
    const input = { title, objective, microphoneEnabled: true, speechRecognitionEnabled: true };
    const { id } = await call("start", input);
    await call("appendChunk", id, 0, [1, 2, 3]);
    // Each action gives a frame and an event with the same timestamp. Frames count from 1, and
    // `frameSequence` ties the event to its picture: the second action is frame 2 at 21_000 ms.
    // The frame is sent before the event that refers to it.
    for (const [index, [seconds, label]] of ACTIONS.entries()) {
      const timestampMs = seconds * 1000;
      // Spreading turns the buffer into a plain array of byte values.
      await call("appendFrame", id, index + 1, timestampMs, [...JPEG]);
      const event: WorkflowRecorderEvent = {
        timestampMs,
        kind: "action",
        text: `在 费控系统 中点击“${label}”`,
        action: "click",
        source: "desktop",
        button: "left",
        frameSequence: index + 1,
        semanticTarget: { provider: "windows-uia", role: "Button", name: label, application: "费控系统" },
      };
      await call("appendEvent", id, event);
    }
    await call("stop", id, 112_000, transcript);
    return id;
  };
  return { call, record };
}

/** Recordings in the states that a user meets. */
export async function seedRecordings(app: SignedInApplication) {
  const { call, record } = recorderOf(app);
  const propose = async (id: string) => {
    await call("beginAnalysis", id, "analysis");
    // The analysis is handed over twice, as an object and as its JSON text. `beginAnalysis` comes
    // first here as well as on the failing path.
    await call("saveAnalysis", id, proposal, JSON.stringify(proposal));
  };
  const published = await record("每周销售数据导出", "把上周的订单导出为表格并发给团队");
  await propose(published);
  await call("markPublished", published, crypto.randomUUID());
  // Has no objective, and its analysis ends with an error code instead of a proposal.
  const interrupted = await record("供应商准入资料核对与年度框架协议续签流程");
  await call("beginAnalysis", interrupted, "analysis");
  await call("failAnalysis", interrupted, "WORKFLOW_RECORDER_ANALYSIS_TIMEOUT");
  // Stops after the proposal, so it is analysed but not published.
  const review = await record("差旅报销", "按公司标准提交一次差旅报销");
  await propose(review);
  // No analysis is begun for this one. It is also the only one with a transcript, which spans
  // several lines.
  const ready = await record(
    "新员工开通账号",
    "入职当天开好邮箱、门禁和费控系统的账号",
    "先在人事系统里找到这位同事，确认部门和直属上级。\n然后开通邮箱，名字用拼音全拼。\n门禁要等合同签好以后再开。",
  );
  return { published, interrupted, review, ready };
}
