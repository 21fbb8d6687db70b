/*
 * Checks a stored run against a list of assertions and keeps test cases as records of an
 * orchestration. For each assertion, the evaluation finds the named node's latest state, follows a
 * path into its outputs and compares the raw value there. Just the report's copy goes through the
 * presenter, so what is hidden from the reader still takes part in the comparison.
 */
import type { OrchestrationAssertionReport } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { recordTable } from "../../storage/records.ts";
import { requireEditor, requirePresent } from "../access.ts";
import { compare } from "./components/flow.ts";
import { createPresenter } from "./presentation.ts";
import { readSaidPath } from "@corvane/client-sdk/orchestrations/saidData.ts";
import { loadNodes, runGraph, type StoredRun } from "./store.ts";

interface TestCase {
  readonly name: string;
  readonly inputs: ValueRecord;
  readonly mockOutputs: ValueRecord;
  readonly assertions: readonly ValueRecord[];
  readonly allowSideEffects: boolean;
}

export const testCaseTable = recordTable<TestCase & { readonly orchestrationId: string }>({
  name: "orchestration_test_cases",
  aggregateType: "orchestration_test_case",
  notFoundCode: "ORCHESTRATION_TEST_CASE_NOT_FOUND",
});

export function saveTestCase(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestrationId: string,
  draft: TestCase,
): void {
  requireEditor(plane, caller);
  requirePresent(plane, caller, orchestrationId);
  testCaseTable.create(plane, caller, "OrchestrationTestCaseSaved", { ...draft, orchestrationId });
}

/** Compares with the real outputs, and shows them without their secrets. */
export function evaluateAssertions(
  plane: ControlPlane,
  run: StoredRun,
  assertions: readonly ValueRecord[],
): OrchestrationAssertionReport {
  const states = loadNodes(plane, run.id).toSorted((one, other) => one.attempt - other.attempt);
  // A later entry replaces an earlier one with the same key, so after the sort by attempt each
  // node keeps its highest attempt.
  const latest = new Map(states.map((state) => [state.nodeId, state]));
  const show = createPresenter(plane, run, runGraph(plane, run));
  const results = assertions.map(({ nodeId, field, operator = "eq", value }) => {
    const outputs = isString(nodeId) ? latest.get(nodeId)?.outputs : undefined;
    // A field "out.total" becomes ["out", "total"]; a missing or empty one reads "out".
    const path = isString(field) && field ? field.split(".") : ["out"];
    const actual = readSaidPath(outputs, path);
    // The presenter gets the value under the last name of its path, not bare, and the result is
    // read back by that name. What is absent becomes null.
    return {
      passed: compare(operator, actual, value),
      actual: show({ [path.at(-1) ?? ""]: actual })[path.at(-1) ?? ""] ?? null,
    };
  });
  // With no assertions at all, this passes.
  return { passed: results.every(({ passed }) => passed), results };
}
