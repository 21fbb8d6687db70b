/*
 * Lets an editor have test cases written by the model, save them as suites, run them case by case
 * and read the results. A suite row holds its cases and, at the same positions, their results.
 * Starting a case stores only a run id, and the verdict is worked out from the run when the suite
 * is next presented, then written back. Generating stores nothing: the proposal becomes a suite
 * only through CREATE. BEGIN has to come before RUN again once the suite was cancelled or the
 * graph has changed.
 */
import { isDeepStrictEqual } from "node:util";
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { ORCHESTRATION_CONTRACT_DIGEST } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  orchestrationTestSuiteRules,
  testCases,
  type OrchestrationSuiteAnswer,
  type OrchestrationSuiteOperation,
  type OrchestrationTestAssertion,
  type OrchestrationTestCase,
  type OrchestrationTestResult,
  type OrchestrationTestSuiteRun,
  type OrchestrationTestSuiteSummary,
  type TestResultStatus,
  type TestSuiteProposal,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString, list, trimmed } from "@corvane/client-sdk/validation/schemas.ts";
import { isUuid, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import { askModel } from "../../models/askModel.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { recordTable, type WorkspaceScope } from "../../storage/records.ts";
import { requireEditor, requirePresent } from "../access.ts";
import { evaluateAssertions, testCaseTable } from "../runs/assertions.ts";
import { runComponent } from "../runs/components/components.ts";
import { runScheduler } from "../runs/scheduling.ts";
import { startRequestedRun } from "../runs/start.ts";
import { mayReadSteps } from "../runs/readers.ts";
import { findRun, loadNodes, type StoredRun } from "../runs/store.ts";
import { loadGraph, VERSION_CONFLICT } from "../store.ts";
import { assistantModel, requireAssistant } from "./builds.ts";
import { TESTS_INSTRUCTION } from "./instructions.ts";
import { describeGraph } from "./proposal.ts";
import { assistantResources } from "./resources.ts";

const MAX_SUITES = 100;
const MAX_SAVED_CASES = 100;
const MAX_SETTINGS_LENGTH = 80_000;

/**
 * Goes through three stages: empty before the start, with a run id while the run goes on, and with
 * a status once it is settled.
 */
interface StoredResult {
  readonly runId?: string;
  /** Only once it is final: the run may be deleted later. */
  readonly status?: TestResultStatus;
  readonly checks?: OrchestrationTestResult["checks"];
}

export const suiteTable = recordTable<{
  readonly orchestrationId: string;
  readonly cases: readonly OrchestrationTestCase[];
  /**
   * Entry 2 belongs to case 2. The list may be shorter than the cases or hold empty objects; both
   * mean that the case hasn't started.
   */
  readonly results: readonly StoredResult[];
  /**
   * The orchestration's version when the suite was created or last begun; it decides whether the
   * results still count as current.
   */
  readonly definitionVersion: number;
  readonly contractDigest: string;
  readonly cancelled: boolean;
  /** Counts the runs of the whole suite. */
  readonly round: number;
  readonly createdBy: string;
}>({
  name: "orchestration_test_suites",
  aggregateType: "orchestration_test_suite",
  notFoundCode: "ORCHESTRATION_TEST_SUITE_NOT_FOUND",
  event: ({ orchestrationId }) => ({ payload: { orchestrationId } }),
});
type StoredSuite = ReturnType<typeof suiteTable.get>;

/**
 * Goes by orchestration alone, whoever created the suites.
 */
export function deleteSuitesOf(plane: ControlPlane, scope: WorkspaceScope, orchestrationId: string): void {
  for (const { id } of suiteTable.list(plane, scope, { where: { orchestrationId } }))
    suiteTable.remove(plane, scope, { id, tag: null, eventType: "OrchestrationPurged" });
}

/**
 * A suite has no name of its own and shows that of its first case.
 */
const summaryOf = ({
  id,
  cases,
  definitionVersion,
  createdAt,
}: StoredSuite): OrchestrationTestSuiteSummary => ({
  id,
  name: cases[0]?.name ?? "",
  caseCount: cases.length,
  definitionVersion,
  createdAt,
});

/**
 * Judges a single assertion against what the run has stored. Besides the verdict it returns the
 * value found, so that a failed check can be explained.
 */
function check(
  plane: ControlPlane,
  run: StoredRun,
  { type, nodeId, path = "out", value }: OrchestrationTestAssertion,
): { readonly passed: boolean; readonly actual: unknown } {
  // Ascending by attempt, so that findLast below meets the latest try of a step. A step that
  // failed at attempt 1 and completed at attempt 2 counts as succeeded.
  const states = loadNodes(plane, run.id).toSorted((one, other) => one.attempt - other.attempt);
  switch (type) {
    case "EQUALS":
    case "CONTAINS": {
      const operator = type === "EQUALS" ? "eq" : "contains";
      const { results } = evaluateAssertions(plane, run, [{ nodeId, field: path, operator, value }]);
      // Without a result from the evaluation the check fails.
      return results[0] ?? { passed: false, actual: null };
    }
    case "RUN_STATUS":
      return { passed: run.status === value, actual: run.status };
    case "NODE_SUCCEEDED": {
      // A step that never ran has no state: actual is null and the check fails.
      const actual = states.findLast((state) => state.nodeId === nodeId)?.status ?? null;
      return { passed: actual === "COMPLETED", actual };
    }
    case "ERROR_CONTAINS": {
      // Errors of all attempts count, also those of a step that succeeded later, along with the
      // run's own error.
      const errors = [run.errorMessage, ...states.map(({ errorMessage }) => errorMessage)].filter(Boolean);
      // Upper and lower case don't matter: "timeout" is found in "Request Timeout".
      const passed = errors.some((error) => error?.toLowerCase().includes(String(value).toLowerCase()));
      // The run often ends with the very error of its step; the set shows it once.
      return { passed, actual: [...new Set(errors)].join("\n") };
    }
  }
}

/** What is known of a case now. */
function resultOf(
  plane: ControlPlane,
  { assertions }: OrchestrationTestCase,
  stored: StoredResult,
): StoredResult {
  // A settled result is never computed again, and one without a run has nothing to compute. Both
  // return the same object, which presentSuite relies on to notice changes.
  if (stored.status !== undefined || stored.runId === undefined) return stored;
  const run = findRun(plane, stored.runId);
  // The run was deleted before its result was settled, so no verdict can be reached any more.
  if (!run) return { ...stored, status: "EXPIRED" };
  if (run.endedAt === undefined) return stored;
  const checks = assertions.map((assertion) => check(plane, run, assertion));
  // True if the case itself names this ending, as a test of a failure path does.
  const expects = (status: string) =>
    assertions.some(({ type, value }) => type === "RUN_STATUS" && value === status);
  const passed = checks.every((each) => each.passed);
  // What the case says nothing about must not have failed.
  const isExpected =
    run.status === "COMPLETED" ||
    expects(run.status) ||
    assertions.some(({ type }) => type === "ERROR_CONTAINS");
  // A cancelled run is CANCELLED whatever its checks say. A FAILED run whose checks all pass is
  // PASSED only if the case asks for status FAILED or an error text; with nothing but a passing
  // EQUALS it stays FAILED. A timeout that the case doesn't expect keeps its own status instead of
  // becoming FAILED.
  const status =
    run.status === "CANCELLED"
      ? "CANCELLED"
      : passed && isExpected
        ? "PASSED"
        : run.status === "TIMED_OUT" && !isExpected
          ? "TIMED_OUT"
          : "FAILED";
  return { ...stored, checks, status };
}

/** What these compare is no more than how a step or the run has ended. */
const STATES: readonly string[] = ["RUN_STATUS", "NODE_SUCCEEDED", "ERROR_CONTAINS"];

/**
 * Brings the results up to date, stores what has become final, and shapes the suite for this
 * caller. Reading a suite can therefore write.
 */
function presentSuite(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  suite: StoredSuite,
): OrchestrationTestSuiteRun {
  // Runs through the cases rather than the results, so each case gets an entry even if nothing was
  // started.
  const results = suite.cases.map((testCase, index) => resultOf(plane, testCase, suite.results[index] ?? {}));
  if (results.some((result, index) => result !== suite.results[index] && result.status !== undefined))
    suiteTable.update(
      plane,
      caller,
      { id: suite.id, tag: null, eventType: "OrchestrationTestsChecked" },
      { results },
    );
  // Checks can contain step outputs, so the right to read the run's steps decides. Once the run is
  // gone that can't be asked, and only the suite's creator still sees them.
  const maySee = (runId = "") => {
    const run = findRun(plane, runId);
    return run ? mayReadSteps(plane, caller, run) : suite.createdBy === caller.actorId;
  };
  // Without that right a caller still learns whether each check passed, but the found value only
  // for the types in STATES. EQUALS and CONTAINS lose it, since it would be an output.
  return {
    suite: { ...summaryOf(suite), cancelled: suite.cancelled, contractDigest: suite.contractDigest },
    results: results.map(({ runId, status, checks = [] }, index) => ({
      status: status ?? (runId === undefined ? "PENDING" : "RUNNING"),
      testCase: {
        ...(suite.cases[index] as OrchestrationTestCase),
        index,
        started: runId !== undefined,
        ...(runId !== undefined && { runId }),
      },
      checks: maySee(runId)
        ? checks
        : checks.map(({ passed, actual }, at) =>
            STATES.includes(suite.cases[index]?.assertions[at]?.type ?? "") ? { passed, actual } : { passed },
          ),
    })),
  };
}

/** As the model writes them: steps by their keys. */
const describedCases = z.lazy(() =>
  z.object({
    cases: list(
      z.object({
        name: trimmed(120),
        inputs: z._default(z.record(z.string(), z.unknown()), {}),
        mockOutputs: z._default(z.record(z.string(), z.record(z.string(), z.unknown())), {}),
        assertions: list(
          z.object({
            type: z.enum(orchestrationTestSuiteRules.assertionTypes),
            step: z.optional(boundedString(10)),
            path: z.optional(boundedString(500)),
            value: z.optional(z.unknown()),
          }),
          20,
          1,
        ),
      }),
      orchestrationTestSuiteRules.maxCases,
      1,
    ),
  }),
);

/**
 * Parses the model's answer and turns its step keys into node ids, so that the cases that come out
 * fit this graph.
 */
const generatedCases = (graph: EditableGraph): Schema<readonly OrchestrationTestCase[]> =>
  z.pipe(
    describedCases,
    z.transform(({ cases }, context): readonly OrchestrationTestCase[] => {
      // Keys count from one in the order of the nodes: n1 is the first node. They have to agree
      // with the keys that the model was shown, including those in acting.
      const ids = new Map(graph.nodes.map(({ id }, index) => [`n${index + 1}`, id]));
      // Collects every unknown key, so that one message can name them all instead of only the
      // first.
      const unknown = new Set<string>();
      const idOf = (key: string) => {
        const id = ids.get(key);
        if (id === undefined) unknown.add(key);
        return id ?? key;
      };
      // Whether side effects are allowed comes from the shared rules; the model has no say in it.
      const read = cases.map(({ name, inputs, mockOutputs, assertions }) => ({
        name,
        inputs,
        mockOutputs: Object.fromEntries(
          Object.entries(mockOutputs).map(([key, outputs]) => [idOf(key), outputs]),
        ),
        assertions: assertions.map(({ type, step, path, value }) => ({
          type,
          ...(step !== undefined && { nodeId: idOf(step) }),
          ...(path !== undefined && { path }),
          ...(value !== undefined && { value }),
        })),
        allowSideEffects: orchestrationTestSuiteRules.allowSideEffects,
      }));
      // The full check of the cases runs only when each key was resolved, since an unresolved key
      // would still stand where a node id belongs.
      const valid = unknown.size === 0 ? tryParse(testCases, read) : undefined;
      if (valid) return valid;
      const message =
        unknown.size > 0
          ? `There are no steps ${[...unknown].join(", ")}.`
          : "EQUALS, CONTAINS and NODE_SUCCEEDED need a step; RUN_STATUS and ERROR_CONTAINS need their value.";
      // The pushed issue is what makes the parse fail; z.NEVER only satisfies the return type.
      context.issues.push({ code: "custom", message, input: "" });
      return z.NEVER;
    }),
  );

async function generate(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestrationId: string,
  prompt: string,
  baseVersion: number,
): Promise<TestSuiteProposal> {
  requireAssistant(plane, caller);
  // The same graph is described to the model and used to resolve its keys. Loading it again in
  // between could shift the numbering.
  const graph = loadGraph(plane, orchestrationId);
  const workflow = describeGraph(
    graph,
    assistantResources(plane, caller, orchestrationId),
    MAX_SETTINGS_LENGTH,
    [],
  );
  // Keys of the steps whose component says that they act, numbered as in generatedCases: if only
  // the third node acts, this is ["n3"].
  const acting = graph.nodes.flatMap((node, index) =>
    runComponent(node)?.acts?.(node) ? [`n${index + 1}`] : [],
  );
  const material = { locale: caller.locale, request: prompt, workflow, acting };
  const cases = await askModel(plane, caller, {
    prompt: `${TESTS_INSTRUCTION}\n\n${JSON.stringify(material)}`,
    schema: generatedCases(graph),
    model: assistantModel(plane, caller),
    attempts: 3,
  });
  // Nothing is saved here. The version and digest tell the page what the proposal was made for,
  // and CREATE compares the digest again.
  return { baseVersion, contractDigest: ORCHESTRATION_CONTRACT_DIGEST, cases };
}

/** Everything that a page does with test suites. */
export async function operateTestSuite(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestrationId: string,
  operation: OrchestrationSuiteOperation,
  originAssertion: OriginAssertion | undefined,
): Promise<OrchestrationSuiteAnswer> {
  requireEditor(plane, caller);
  const { version, graphVersion } = requirePresent(plane, caller, orchestrationId);
  // Operations that name the version they were made for are refused if the orchestration has moved
  // on; the answer carries the present version.
  if ("expectedVersion" in operation && operation.expectedVersion !== version)
    throw new ApiError(409, VERSION_CONFLICT, { version });
  // With graphVersion 5 and version 6, a suite of version 5 is current and is shown as 6. Once
  // graphVersion is 7 it is stale, shown with its own version, and RUN refuses it.
  const isCurrent = ({ definitionVersion }: StoredSuite) => definitionVersion >= graphVersion;
  /** A publication makes a new version of the same graph, for which the results still hold. */
  const present = (suite: StoredSuite) =>
    presentSuite(plane, caller, isCurrent(suite) ? { ...suite, definitionVersion: version } : suite);
  // The table finds suites of the whole workspace, so this ties the id to the orchestration that
  // was checked above.
  const suiteOf = (id: string) => {
    const suite = suiteTable.get(plane, caller, id);
    if (suite.orchestrationId !== orchestrationId)
      throw new ApiError(404, "ORCHESTRATION_TEST_SUITE_NOT_FOUND");
    return suite;
  };
  const change = (id: string, fields: Partial<StoredSuite>) =>
    suiteTable.update(plane, caller, { id, tag: null, eventType: "OrchestrationTestSuiteChanged" }, fields);
  // Passes over settled results and runs that have ended. Callers use it before they drop or
  // replace the run ids, as these are the suite's only link to its runs.
  const cancelRuns = ({ results }: StoredSuite) => {
    for (const { runId, status } of results)
      if (runId && status === undefined && findRun(plane, runId)?.endedAt === undefined)
        plane.service(runScheduler).cancel(runId, "");
  };

  switch (operation.type) {
    case "LIST": {
      const where = { orchestrationId };
      const suites = suiteTable.list(plane, caller, { where, descending: true }, MAX_SUITES).map(summaryOf);
      const saved = testCaseTable.list(plane, caller, { where, descending: true }, MAX_SAVED_CASES);
      return { suites, savedCases: saved.flatMap(savedCase) };
    }
    case "GET":
      return { suite: present(suiteOf(operation.suiteId)) };
    case "GENERATE":
      return { proposal: await generate(plane, caller, orchestrationId, operation.prompt, version) };
    case "CREATE": {
      const { id, contractDigest, cases } = operation;
      if (contractDigest !== ORCHESTRATION_CONTRACT_DIGEST)
        throw new ApiError(409, "ORCHESTRATION_TEST_SUITE_STALE");
      const known = suiteTable.find(plane, caller, id);
      // A repeated request has been answered before.
      if (known) return { suite: present(suiteOf(id)) };
      // Comes after the search for a known id, so that a repeated request is still answered when
      // the limit of 100 is reached.
      if (suiteTable.count(plane, caller, { where: { orchestrationId } }) >= MAX_SUITES)
        throw new ApiError(409, "ORCHESTRATION_TEST_SUITE_LIMIT");
      const { actorId: createdBy } = caller;
      const fields = {
        orchestrationId,
        cases,
        results: [],
        contractDigest,
        cancelled: false,
        round: 1,
        createdBy,
      };
      const created = suiteTable.create(
        plane,
        caller,
        "OrchestrationTestSuiteCreated",
        { ...fields, definitionVersion: version },
        id,
      );
      return { suite: present(created) };
    }
    case "BEGIN": {
      const suite = suiteOf(operation.suiteId);
      cancelRuns(suite);
      // Empty results make all cases pending again, and the current version and digest make the
      // suite runnable. The higher round gives the coming runs new request ids.
      const begun = change(suite.id, {
        results: [],
        cancelled: false,
        definitionVersion: version,
        contractDigest: ORCHESTRATION_CONTRACT_DIGEST,
        round: suite.round + 1,
      });
      return { suite: present(begun) };
    }
    case "RUN": {
      // Starting the run and storing its id belong together: otherwise a run could go on that the
      // suite knows nothing about.
      const started = plane.transaction(() => {
        const suite = suiteOf(operation.suiteId);
        const { caseIndex, inputs } = operation;
        const testCase = suite.cases[caseIndex];
        // An index outside the suite finds no case. The inputs must equal the saved ones, so a
        // page can't run a case with other values under its name.
        if (!testCase || !isDeepStrictEqual(testCase.inputs, inputs))
          throw new ApiError(422, "ORCHESTRATION_TEST_SUITE_INVALID");
        if (suite.cancelled || !isCurrent(suite)) throw new ApiError(409, "ORCHESTRATION_TEST_SUITE_STALE");
        // A case starts once per round; asking again gives back the suite with the run it already
        // has.
        if (suite.results[caseIndex]?.runId) return suite;
        // The request id names suite, round and case, such as test-suite:ID:2:0 for the first case
        // in round 2, so each case has its own in each round.
        const run = startRequestedRun(plane, caller, orchestrationId, {
          inputs: { values: inputs },
          requestId: `test-suite:${suite.id}:${suite.round}:${caseIndex}`,
          originAssertion,
          expectedDefinitionVersion: version,
          debugPolicy: {
            // Nobody is there to decide about a failed step: it ends the run.
            enabled: false,
            breakBeforeNodeIds: [],
            conditionalBreakpoints: [],
            mockOutputs: testCase.mockOutputs,
            variableOverrides: {},
            allowSideEffects: testCase.allowSideEffects,
          },
        });
        // Fills gaps, because cases may start in any order: starting the third of three first
        // stores two empty objects and then the run id.
        const results = suite.cases.map((_case, index) =>
          index === caseIndex ? { runId: run.id } : (suite.results[index] ?? {}),
        );
        return change(suite.id, { results });
      });
      return { suite: present(started) };
    }
    case "CANCEL": {
      const suite = suiteOf(operation.suiteId);
      cancelRuns(suite);
      // The flag also stops cases that haven't started yet: RUN refuses them until BEGIN resets
      // it.
      return { suite: present(change(suite.id, { cancelled: true })) };
    }
    case "DELETE": {
      const suite = suiteOf(operation.suiteId);
      cancelRuns(suite);
      suiteTable.remove(plane, caller, {
        id: suite.id,
        tag: null,
        eventType: "OrchestrationTestSuiteDeleted",
      });
      return {};
    }
  }
}

/** Cases of debug runs compare as conditions do; those with other comparisons can't be taken over. */
function savedCase({
  name,
  inputs,
  mockOutputs,
  assertions,
  allowSideEffects,
}: ReturnType<typeof testCaseTable.get>): OrchestrationTestCase[] {
  // An assertion without an operator counts as "eq". Any operator but "eq" and "contains" leaves
  // the type undefined, which the parse below doesn't accept.
  const read = assertions.map(({ nodeId, field: path, operator = "eq", value }: ValueRecord) => ({
    type: operator === "eq" ? "EQUALS" : operator === "contains" ? "CONTAINS" : undefined,
    nodeId: isUuid(nodeId) ? nodeId : undefined,
    ...(typeof path === "string" && path && { path }),
    value,
  }));
  // A saved case without assertions expects what is left to expect: that the run completes.
  const always = { type: "RUN_STATUS", value: "COMPLETED" };
  const given = {
    name,
    inputs,
    mockOutputs,
    assertions: read.length > 0 ? read : [always],
    allowSideEffects,
  };
  // Parsed as a list of one. A case that doesn't fit becomes an empty list, which flatMap in LIST
  // leaves out without failing the others.
  return tryParse(testCases, [given]) ?? [];
}
