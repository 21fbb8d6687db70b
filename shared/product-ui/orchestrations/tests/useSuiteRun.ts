/*
 * Loads one test suite and drives its cases from the client. start marks the suite in advancing
 * and sends BEGIN; after that the query's load does the work, since it fetches the suite and lets
 * goOn send RUN for the next case. Run changes make the query load again, which closes the loop
 * until no case is left.
 */
import {
  validateOrchestrationTestSuiteEvidence,
  type OrchestrationSuiteOperation,
  type OrchestrationTestResult,
  type OrchestrationTestSuiteRun,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import type { MessageKey } from "@corvane/localization/translator.ts";
import { useState } from "react";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useShownText } from "../../i18n/useShownText.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

/**
 * Messages outside this map are worded by failureSentence.
 */
const evidenceErrors = new Map<string, MessageKey>([
  ["ORCHESTRATION_TEST_SUITE_STALE", "orchestration.suite.stale"],
  ["ORCHESTRATION_TEST_EVIDENCE_EXPIRED", "orchestration.suite.expired"],
]);

const isUnderWay = ({ status }: OrchestrationTestResult) => status === "RUNNING";

/** By suite. Whoever looks at something else meanwhile finds the rest going on when they are back. */
const advancing = new Set<string>();

/** One suite with its results. While it runs, each case starts once the one before it has ended. */
export function useSuiteRun(orchestrationId: string, suiteId: string, definitionVersion: number) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, onRunChanges } = useOrchestrationsScreen();
  const key = [ORCHESTRATIONS, "suites", orchestrationId, suiteId] as const;
  // Read from the set, so a screen that comes back shows a suite that is still advancing.
  const [isRunning, setRunning] = useState(() => advancing.has(suiteId));
  const [error, setError] = useShownText();
  // load reads the set and the screen reads the state, so both change together.
  const advance = (next: boolean) => {
    if (next) advancing.add(suiteId);
    else advancing.delete(suiteId);
    setRunning(next);
  };
  const operate = async (operation: OrchestrationSuiteOperation): Promise<OrchestrationTestSuiteRun> => {
    const { suite } = await api.testSuite(orchestrationId, operation, locale);
    if (!suite) throw new Error("INVALID");
    return suite;
  };

  /** Starts the next case when it is time; starting one twice has no effect. */
  async function goOn(suite: OrchestrationTestSuiteRun): Promise<OrchestrationTestSuiteRun> {
    try {
      const next = validateOrchestrationTestSuiteEvidence(suite, definitionVersion);
      if (!next) {
        // While a case is RUNNING the suite stays marked, so that the load after it ends can start
        // the next one.
        if (!suite.results.some(isUnderWay)) advance(false);
        return suite;
      }
      const { index: caseIndex, inputs } = next;
      // Without await, a failed RUN would bypass the catch below and leave the suite marked as
      // advancing.
      return await operate({ type: "RUN", suiteId, caseIndex, expectedVersion: definitionVersion, inputs });
    } catch (failure) {
      advance(false);
      const code = failure instanceof Error ? evidenceErrors.get(failure.message) : undefined;
      setError((t) => (code ? t(code) : failureSentence(failure, t)));
      return suite;
    }
  }
  const run = useQuery({
    key,
    load: async () => {
      const suite = await operate({ type: "GET", suiteId });
      return advancing.has(suiteId) ? goOn(suite) : suite;
    },
    invalidateOn: [onRunChanges()],
  });
  const steering = useMutation(operate, {
    invalidates: [key],
    errors: (failure) => failureSentence(failure, t),
  });

  // isRunning also holds when a loaded result is RUNNING though this client doesn't advance the
  // suite.
  return {
    run,
    error,
    isRunning: isRunning || run.data?.results.some(isUnderWay) === true,
    /** All cases, against the graph as it is now. */
    start: async () => {
      setError();
      // Comes before BEGIN, because the reload that follows it goes on only with a marked suite.
      advance(true);
      const hasBegun = await steering.run({ type: "BEGIN", suiteId, expectedVersion: definitionVersion });
      if (!hasBegun) advance(false);
    },
    cancel: () => {
      // Unmarked first, so a reload during the request starts no further case.
      advance(false);
      steering.mutate({ type: "CANCEL", suiteId });
    },
  };
}
