/*
 * Maps the name of a command to a handler that reads the form, calls the orchestrations API and
 * words the answer. Fields are read before the call they feed, so a list of attachments or
 * assertions that is refused here throws and nothing is sent. Handlers that start or steer a run
 * wait for the reload before they answer. The three starts share one way of wording the outcome,
 * and two small factories build the handlers that differ only in a command name.
 */
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import type { OrchestrationRun } from "@corvane/client-sdk/orchestrations/records.ts";
import {
  MAX_RUN_ATTACHMENT_BYTES,
  MAX_RUN_ATTACHMENTS,
} from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { isRecord, isTextList, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import {
  flagField,
  jsonListField,
  jsonRecordField,
  numberField,
  optionalText,
  requiredText,
} from "./formFields.ts";
import type { OrchestrationCommandResult, OwnCommand } from "./mutate.ts";

/**
 * An empty field becomes undefined, so the API gets no id rather than an empty one.
 */
const requestIdOf = (form: FormData) => optionalText(form, "requestId") || undefined;

/** How a start went, by the run that it answers. */
function started(
  { id, status, errorMessage }: OrchestrationRun,
  t: Translate,
  nodeId?: string,
): OrchestrationCommandResult {
  // Without a node id the spread adds nothing, so nodeRunNodeId is absent rather than present and
  // undefined.
  const run = { runId: id, runStatus: status, ...(nodeId && { nodeRunNodeId: nodeId }) };
  // The call itself went through, yet a run that comes back failed is answered as an error. Its id
  // and status still go along, so the caller can find the run.
  if (status === "FAILED") {
    const message = errorMessage ? runFailureText(errorMessage, t) : t("orchestration.server.runFailed");
    return { kind: "error", message, ...run };
  }
  // Only a node run can be told as queued. QUEUED with a node id gives nodeRunQueued, while QUEUED
  // without one gives runStarted; COMPLETED gives runCompleted in both cases.
  const isQueued = nodeId !== undefined && (status === "QUEUED" || status === "PREPARING");
  const message = isQueued ? "nodeRunQueued" : status === "COMPLETED" ? "runCompleted" : "runStarted";
  return { kind: "success", message: t(`orchestration.server.${message}`), ...run };
}

/**
 * Both the start of a debug run and a later change of its policy send this whole set, so a change
 * must carry the breakpoints and mocks that are to stay.
 */
const debugPolicy = (form: FormData) => ({
  enabled: true,
  breakBeforeNodeIds: jsonListField(form, "breakBeforeNodeIds"),
  conditionalBreakpoints: jsonListField(form, "conditionalBreakpoints"),
  mockOutputs: jsonRecordField(form, "mockOutputs"),
  variableOverrides: jsonRecordField(form, "variableOverrides"),
  allowSideEffects: flagField(form, "allowSideEffects"),
});

/**
 * One entry that isn't a record rejects the whole list. An empty list passes.
 */
function assertionsOf(form: FormData): ValueRecord[] {
  const assertions = jsonListField(form, "assertions");
  if (assertions.every(isRecord)) return assertions;
  throw new Error("DESKTOP_ORCHESTRATION_JSON_INVALID:assertions");
}

/**
 * Keys and files are two lists paired by position: the second key belongs to the second file. A
 * form without attachmentKeys counts as having no keys, so it passes with no files and fails with
 * one.
 */
async function attachmentsOf(form: FormData, t: Translate) {
  const keys = form.has("attachmentKeys") ? parseJson(requiredText(form, "attachmentKeys")) : [];
  const files = form.getAll("attachments").filter((each) => each instanceof File);
  const isValid =
    isTextList(keys) &&
    keys.length === files.length &&
    files.length <= MAX_RUN_ATTACHMENTS &&
    files.every(({ size }) => size > 0 && size <= MAX_RUN_ATTACHMENT_BYTES);
  if (!isValid) throw new Error(t("orchestration.manualRun.attachmentInvalid"));
  // The result keeps the order of the files whichever is read first, and one file that can't be
  // read rejects them all.
  return Promise.all(
    files.map(async (file, index) => ({
      key: keys[index] ?? "",
      fileName: file.name,
      mediaType: file.type,
      bytes: new Uint8Array(await file.arrayBuffer()),
    })),
  );
}

/**
 * The API method and the message are fixed when the table is built; the run comes from the form on
 * each call.
 */
const changeState =
  (command: "pauseRun" | "resumeRun", message: "pauseRequested" | "resumed"): OwnCommand =>
  async ({ api, form, reload, t }, id) => {
    await api[command](id, requiredText(form, "runId"));
    await reload();
    return { kind: "success", message: t(`orchestration.server.${message}`) };
  };

/**
 * The command goes to the API as it stands. The answer is a success once the call resolves, and
 * the run's own status travels beside it.
 */
const control =
  (command: "step" | "skip-node" | "retry-node"): OwnCommand =>
  async ({ api, locale, form, reload, t }, id) => {
    const [runId, nodeId] = [requiredText(form, "runId"), optionalText(form, "nodeId")];
    const agreed = jsonListField(form, "agreedNodeIds").map(String);
    const run = await api.controlDebugRun(id, runId, command, nodeId, locale, requestIdOf(form), agreed);
    await reload();
    const message = t("orchestration.operationCompleted");
    return { kind: "success", message, runId: run.id, runStatus: run.status };
  };

/** Starts an orchestration, or one of its nodes, and steers what runs. */
export const runCommands: Readonly<Record<string, OwnCommand>> = {
  async "manual-run"({ api, locale, form, reload, t }, id) {
    const attachments = await attachmentsOf(form, t);
    const run = await api.startRun(
      id,
      jsonRecordField(form, "inputs"),
      numberField(form, "expectedDefinitionVersion"),
      requestIdOf(form),
      attachments,
      locale,
      optionalText(form, "userText"),
    );
    await reload();
    return started(run, t);
  },
  async run({ api, form, reload, t }, id) {
    // Arguments are evaluated before the call, so attachments that are refused here keep the debug
    // run from starting.
    const run = await api.startDebugRun(
      id,
      numberField(form, "version"),
      jsonRecordField(form, "inputs"),
      debugPolicy(form),
      requestIdOf(form),
      await attachmentsOf(form, t),
      optionalText(form, "userText"),
    );
    await reload();
    return started(run, t);
  },
  async "run-node"({ api, locale, form, reload, t }, id) {
    const nodeId = requiredText(form, "nodeId");
    const inputs = jsonRecordField(form, "inputs");
    const run = await api.startNodeRun(id, nodeId, inputs, locale, requestIdOf(form));
    await reload();
    return started(run, t, nodeId);
  },
  pause: changeState("pauseRun", "pauseRequested"),
  resume: changeState("resumeRun", "resumed"),
  async cancel({ api, form, reload, t }, id) {
    await api.cancelRun(id, requiredText(form, "runId"), optionalText(form, "reason"));
    await reload();
    return { kind: "success", message: t("orchestration.server.cancelRequested") };
  },
  step: control("step"),
  "skip-node": control("skip-node"),
  "retry-node": control("retry-node"),
  async "debug-configure"({ api, locale, form, reload, t }, id) {
    const policy = { ...debugPolicy(form), expectedRevision: numberField(form, "expectedRevision") };
    await api.updateDebugPolicy(id, requiredText(form, "runId"), policy, locale);
    await reload();
    return { kind: "success", message: t("orchestration.operationCompleted") };
  },
  async "save-debug-test-case"({ api, locale, form, t }, id) {
    const draft = {
      assertions: assertionsOf(form),
      name: requiredText(form, "testCaseName"),
      inputs: jsonRecordField(form, "inputs"),
      mockOutputs: jsonRecordField(form, "mockOutputs"),
      allowSideEffects: flagField(form, "allowSideEffects"),
    };
    await api.saveDebugTestCase(id, draft, locale);
    return { kind: "success", message: t("orchestration.operationCompleted") };
  },
  async "evaluate-debug-assertions"({ api, locale, form, t }, id) {
    const assertions = assertionsOf(form);
    const assertionReport = await api.evaluateDebugAssertions(
      id,
      requiredText(form, "runId"),
      assertions,
      locale,
    );
    // A report that did not pass makes the result an error, and the report goes along in either
    // case so that the single assertions can be shown.
    const kind = assertionReport.passed ? "success" : "error";
    return { kind, message: t("orchestration.operationCompleted"), assertionReport };
  },
};
