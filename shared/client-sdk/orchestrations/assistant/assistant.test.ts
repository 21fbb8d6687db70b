import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { OrchestrationApiError } from "../apiErrors.ts";
import type { OrchestrationBuildResponse } from "./build.ts";
import { ORCHESTRATION_CONTRACT_DIGEST } from "./build.ts";
import { draftPlanReplyFromProgress, validateClarificationAnswers } from "./clarifications.ts";
import {
  identifyPlanNodes,
  submitWithGenerationRecovery,
  verifyBuildProposalResponse,
} from "./generation.ts";
import {
  componentDisplayLabel,
  formatDiffValue,
  locateAssistantIssue,
  mergeBindingBlocks,
  settledAssistantTurns,
  type AssistantTurn,
} from "./replies.ts";
import { validateOrchestrationTestSuiteEvidence, type TestResultStatus } from "./testSuites.ts";

const t = createTranslator("en-US");

test.each<
  [string, readonly (readonly [TestResultStatus, string?, boolean?])[], number, number | string | undefined]
>([
  ["the first pending case is next", [["PASSED", "r"], ["PENDING"], ["PENDING"]], 7, 1],
  [
    "nothing starts while a case is under way",
    [["PASSED", "r"], ["RUNNING", "r"], ["PENDING"]],
    7,
    undefined,
  ],
  ["results of another version are stale", [["PASSED", "r"]], 8, "ORCHESTRATION_TEST_SUITE_STALE"],
  [
    "a start without a run has lost it",
    [["PENDING", undefined, true]],
    7,
    "ORCHESTRATION_TEST_EVIDENCE_EXPIRED",
  ],
])("test suites: %s", (_name, given, version, expected) => {
  const results = given.map(([status, runId, started = runId !== undefined], index) => ({
    status,
    testCase: { index, started, runId },
  }));
  const suite = { cancelled: false, definitionVersion: 7, contractDigest: ORCHESTRATION_CONTRACT_DIGEST };
  const next = () =>
    validateOrchestrationTestSuiteEvidence({ suite, results }, version) as { index: number } | undefined;
  if (typeof expected === "string") expect(next).toThrow(expected);
  else expect(next()?.index).toBe(expected);
  expect(
    validateOrchestrationTestSuiteEvidence({ suite: { ...suite, cancelled: true }, results }, 99),
  ).toBeUndefined();
});

test("clarification answers fit their questions", () => {
  const questions = [
    { id: "a", options: [{ id: "x", text: "" }], allowCustom: false },
    { id: "b", options: [], allowCustom: true },
  ];
  const answer = (questionId: string, optionId: string, text = "") => ({ questionId, optionId, text });
  const check = (answers: unknown, complete?: boolean) => () =>
    validateClarificationAnswers(questions, answers, complete);
  expect(check([answer("a", "x"), answer("b", "", "yes")])).not.toThrow();
  expect(check([answer("b", "", " ")], false)).not.toThrow();
  for (const wrong of [
    [answer("a", "x")],
    [answer("a", "x"), answer("a", "x")],
    [answer("a", "x", "and text"), answer("b", "", "yes")],
    [answer("a", "", "free"), answer("b", "", "yes")],
    [answer("a", "x"), answer("b", "", " ")],
    [answer("a", "x"), answer("b", "", "x".repeat(501))],
    [answer("a", "x"), { ...answer("b", "", "yes"), more: 1 }],
  ])
    expect(check(wrong)).toThrow();
});

const response = (change: Partial<OrchestrationBuildResponse>) =>
  ({ clientRequestId: "mine", status: "READY", ...change }) as OrchestrationBuildResponse;

test("an answer is found again when the connection breaks meanwhile", async () => {
  const failure = new Error("CONTROL_PLANE_UNREACHABLE");
  const submit = () => Promise.reject(failure);
  const follow = (...reads: readonly (OrchestrationBuildResponse | Error | undefined)[]) => {
    const left = [...reads];
    const progress: string[] = [];
    const done = submitWithGenerationRecovery({
      submit,
      read: async () => {
        const next = left.shift();
        if (next instanceof Error) throw next;
        return next;
      },
      requestId: "mine",
      requireCurrent: () => undefined,
      onProgress: ({ status }) => progress.push(status),
      isRecoverable: (each) => each === failure,
      wait: async () => undefined,
    });
    return { done, progress };
  };
  const found = follow(failure, response({ status: "GENERATING" }), response({ summary: "done" }));
  expect(await found.done).toMatchObject({ summary: "done" });
  expect(found.progress).toEqual(["GENERATING"]);
  await expect(follow(response({ clientRequestId: "other" })).done).rejects.toBe(failure);
  await expect(follow(new Error("DENIED")).done).rejects.toThrow("DENIED");
});

test("a proposal that is read again must be the same one", async () => {
  const expected = { planId: "p", baseVersion: 3, contractDigest: "c", proposalRevision: 4 };
  const read = (change: Partial<OrchestrationBuildResponse>) => async () =>
    response({ ...expected, ...change });
  const filled = await verifyBuildProposalResponse(
    expected,
    read({ proposalRevision: 5, status: "NEEDS_INPUT" }),
  );
  expect(filled.proposalRevision).toBe(5);
  await expect(verifyBuildProposalResponse(expected, read({ proposalRevision: 3 }))).rejects.toBeInstanceOf(
    OrchestrationApiError,
  );
});

test("planned nodes take the ids of the commands that add the same components in the same order", () => {
  const add = (id: string, componentKey: string) =>
    ({ type: "ADD_NODE", node: { id, componentKey } }) as OrchestrationBuildResponse["commands"][number];
  const nodes = [
    { action: "ADD", componentKey: "native.llm", label: "" },
    { action: "ADD", componentKey: "native.output", label: "" },
    { action: "CHANGE", componentKey: "native.start", label: "", existingNodeId: "old" },
  ] as const;
  const idsOf = (...commands: OrchestrationBuildResponse["commands"]) =>
    identifyPlanNodes({ plan: { nodes }, commands }).map(({ nodeId }) => nodeId);
  expect(idsOf(add("1", "native.llm"), add("2", "native.output"))).toEqual(["1", "2", "old"]);
  expect(idsOf(add("2", "native.output"), add("1", "native.llm"))).toEqual(["old"]);
});

test("replies: issues are located, blocks merged once, and only settled turns count", () => {
  const id = "0C0E5A00-0001-4000-8000-000000000001";
  expect(locateAssistantIssue({ path: `nodeConfigurations.${id}.prompt` })).toEqual({
    nodeId: id,
    path: "prompt",
  });
  expect(locateAssistantIssue({ path: "graph" }, "fallback")).toEqual({ path: "graph" });

  const pending = { id: "bindings.1", kind: "PENDING", text: "", nodeId: "n", fields: ["a", "b"] } as const;
  const computed = (fields: readonly string[]) =>
    [{ id: "configuration.n", kind: "PENDING", text: "", nodeId: "n", fields }] as const;
  const reply = { phase: "CONFIGURATION", state: "READY", blocks: [pending] } as const;
  const merged = mergeBindingBlocks(reply, computed(["a"]), { n: ["rule"] });
  expect(merged.blocks).toHaveLength(3);
  expect(mergeBindingBlocks(merged, computed(["a", "b"])).blocks.map((block) => block.id)).toEqual([
    "configuration.n",
  ]);

  const turn = (change: Partial<AssistantTurn>): AssistantTurn => ({
    id: "t",
    prompt: "",
    status: "ready",
    questions: [],
    clarificationAnswers: [],
    ...change,
  });
  const questions = [{ id: "q", text: "", options: [], allowCustom: true }];
  const answers = [{ questionId: "q", optionId: "", text: "yes" }];
  const turns = [
    turn({}),
    turn({ buildTask: true }),
    turn({ status: "clarifying", questions }),
    turn({ status: "clarifying", questions, clarificationAnswers: answers }),
    turn({ status: "generating" }),
  ];
  expect(settledAssistantTurns(turns)).toEqual([turns[0], turns[3]]);
});

test("values and components are told in words; a draft leaves out what it can't show", () => {
  const named = [
    { name: "a", value: 1000 },
    { name: "b", value: true },
  ];
  expect(formatDiffValue(named, t, "en-US")).toBe("a = 1,000; b = yes");
  expect(formatDiffValue({ x: null }, t, "en-US")).toBe("x: nothing");
  expect(componentDisplayLabel("native.no-such-thing", t)).toBe("native.no-such-thing");
  const items = [
    { id: "1", kind: "NODE", text: "step" },
    { id: "2", kind: "OTHER", text: "" },
  ];
  const steps = [{ stage: "MODEL", items }, { stage: "VALIDATION" }];
  expect(draftPlanReplyFromProgress({ steps }, "PLAN").blocks).toEqual([
    { id: "1", kind: "STEP", text: "step" },
  ]);
  expect(draftPlanReplyFromProgress(undefined, "PLAN").blocks).toEqual([]);
});
