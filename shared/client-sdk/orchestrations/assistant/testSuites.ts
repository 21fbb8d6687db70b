import * as z from "zod/mini";
import { boundedJsonRecord } from "../../validation/boundedJson.ts";
import { parse } from "../../validation/parse.ts";
import { boundedString, count, filled, list, parsedBy, trimmed, uuid } from "../../validation/schemas.ts";
import { ORCHESTRATION_CONTRACT_DIGEST } from "./build.ts";

export const orchestrationTestSuiteRules = {
  assertionTypes: ["EQUALS", "CONTAINS", "RUN_STATUS", "NODE_SUCCEEDED", "ERROR_CONTAINS"],
  /** What a "RUN_STATUS" assertion may expect. */
  runStatusValues: ["COMPLETED", "FAILED", "TIMED_OUT"],
  maxCases: 20,
  /** Unless a case allows them. */
  allowSideEffects: false,
} as const;

const json = parsedBy((value) => boundedJsonRecord(value, "ORCHESTRATION_TEST_CASE_INVALID"));

const assertion = () =>
  z
    .strictObject({
      type: z.enum(orchestrationTestSuiteRules.assertionTypes),
      /** Not for "RUN_STATUS" and "ERROR_CONTAINS". */
      nodeId: z.optional(uuid),
      /** In the node's outputs, such as "out" or "data.total". */
      path: z.optional(boundedString(500)),
      value: z.optional(z.unknown()),
    })
    .check(
      z.refine(({ type, nodeId, value }) => {
        const { runStatusValues } = orchestrationTestSuiteRules;
        if (type === "RUN_STATUS") return runStatusValues.some((status) => status === value);
        if (type === "ERROR_CONTAINS") return typeof value === "string" && value !== "";
        return nodeId !== undefined;
      }),
    );

const testCase = () =>
  z.strictObject({
    name: trimmed(120),
    /** What the run is started with. */
    inputs: json,
    /** By node id: its outputs, in the place of running it. */
    mockOutputs: z._default(json, {}),
    assertions: list(assertion(), 20, 1),
    allowSideEffects: z._default(z.boolean(), orchestrationTestSuiteRules.allowSideEffects),
  });

export const testCases = /* @__PURE__ */ z.lazy(() =>
  list(testCase(), orchestrationTestSuiteRules.maxCases, 1),
);
export type OrchestrationTestCase = Readonly<z.output<typeof testCases>[number]>;
export type OrchestrationTestAssertion = OrchestrationTestCase["assertions"][number];

const suite = { suiteId: uuid };

export const suiteOperation = /* @__PURE__ */ z.lazy(() =>
  z.discriminatedUnion("type", [
    z.strictObject({ type: z.literal("LIST") }),
    z.strictObject({ type: z.literal("GET"), ...suite }),
    z.strictObject({ type: z.literal("GENERATE"), expectedVersion: count, prompt: boundedString(4000) }),
    z.strictObject({
      type: z.literal("CREATE"),
      id: uuid,
      expectedVersion: count,
      contractDigest: filled(200),
      cases: testCases,
    }),
    /** Forgets the last results, for a run of all cases against this version. */
    z.strictObject({ type: z.literal("BEGIN"), ...suite, expectedVersion: count }),
    /** Runs one case. Its inputs are those of the case. */
    z.strictObject({
      type: z.literal("RUN"),
      ...suite,
      caseIndex: count,
      expectedVersion: count,
      inputs: json,
    }),
    z.strictObject({ type: z.literal("CANCEL"), ...suite }),
    z.strictObject({ type: z.literal("DELETE"), ...suite }),
  ]),
);
export type OrchestrationSuiteOperation = Readonly<z.output<typeof suiteOperation>>;

export const validateOrchestrationSuiteOperation = (value: unknown): OrchestrationSuiteOperation =>
  parse(suiteOperation, value, "ORCHESTRATION_TEST_SUITE_INVALID");

export type TestResultStatus =
  | "PENDING"
  | "RUNNING"
  | "PASSED"
  | "FAILED"
  | "CANCELLED"
  | "TIMED_OUT"
  /** Its run is gone. */
  | "EXPIRED";

export interface OrchestrationTestResult {
  readonly status: TestResultStatus;
  readonly testCase: OrchestrationTestCase & {
    readonly index: number;
    readonly started: boolean;
    readonly runId?: string | undefined;
  };
  /** One for each assertion, once the run has ended. What a step gave is missing for those who may not read it. */
  readonly checks: readonly { readonly passed: boolean; readonly actual?: unknown }[];
}

export interface OrchestrationTestSuiteSummary {
  readonly id: string;
  readonly name: string;
  readonly caseCount: number;
  readonly definitionVersion: number;
  readonly createdAt: string;
}

export interface OrchestrationTestSuiteRun {
  readonly suite: OrchestrationTestSuiteSummary & {
    readonly cancelled: boolean;
    readonly contractDigest: string;
  };
  /** In the order of the cases. */
  readonly results: readonly OrchestrationTestResult[];
}

export interface TestSuiteProposal {
  readonly baseVersion: number;
  readonly contractDigest: string;
  readonly cases: readonly OrchestrationTestCase[];
}

/** What an operation has no answer for is missing. */
export interface OrchestrationSuiteAnswer {
  readonly suites?: readonly OrchestrationTestSuiteSummary[];
  /** Kept from debug runs. */
  readonly savedCases?: readonly OrchestrationTestCase[];
  readonly suite?: OrchestrationTestSuiteRun;
  readonly proposal?: TestSuiteProposal;
}

const FINAL: readonly TestResultStatus[] = ["PASSED", "FAILED", "CANCELLED", "TIMED_OUT"];

interface Evidence {
  readonly suite: Pick<
    OrchestrationTestSuiteRun["suite"],
    "cancelled" | "definitionVersion" | "contractDigest"
  >;
  readonly results: readonly {
    readonly status: TestResultStatus;
    readonly testCase: { readonly started: boolean; readonly runId?: string | undefined };
  }[];
}

/** The case to run next; none while one is under way, or when all have finished. */
export function validateOrchestrationTestSuiteEvidence<Run extends Evidence>(
  { suite: { cancelled, definitionVersion, contractDigest }, results }: Run,
  currentVersion: number,
): Run["results"][number]["testCase"] | undefined {
  if (cancelled) return undefined;
  if (definitionVersion !== currentVersion || contractDigest !== ORCHESTRATION_CONTRACT_DIGEST)
    throw new Error("ORCHESTRATION_TEST_SUITE_STALE");
  for (const { status, testCase: next } of results) {
    if (status === "EXPIRED" || (next.started && next.runId === undefined))
      throw new Error("ORCHESTRATION_TEST_EVIDENCE_EXPIRED");
    if (status === "PENDING" && next.runId === undefined) return next;
    if (!FINAL.includes(status)) return undefined;
  }
  return undefined;
}
