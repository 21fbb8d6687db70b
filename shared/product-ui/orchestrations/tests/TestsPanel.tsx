/*
 * Lists an orchestration's test suites and shows one of them with its results. The panel switches
 * between the two by a single id: while one is set, the suite replaces the list, and closing it
 * clears the id. Adding opens the editor over the list, and a saved suite is opened at once. The
 * list is a query whose key is also invalidated by saving and deleting, while running, cancelling
 * and reading results of one suite is left to useSuiteRun. Results are matched to the expectations
 * of a case by their position.
 */
import { formatDiffValue } from "@corvane/client-sdk/orchestrations/assistant/replies.ts";
import type {
  OrchestrationTestAssertion,
  OrchestrationTestResult,
  OrchestrationTestSuiteSummary,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationRunStatus } from "@corvane/client-sdk/orchestrations/records.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleX from "lucide-react/icons/circle-x";
import FlaskConical from "lucide-react/icons/flask-conical";
import Play from "lucide-react/icons/play";
import Plus from "lucide-react/icons/plus";
import Square from "lucide-react/icons/square";
import Trash from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { runStatusText } from "../runs/texts.ts";
import { SuiteEditor } from "./SuiteEditor.tsx";
import { useSuiteRun } from "./useSuiteRun.ts";

interface TestsPanelProps {
  readonly definition: OrchestrationDefinition;
  /**
   * Without it the list is not loaded, and the buttons to add, run, stop and delete are not shown.
   */
  readonly canEdit: boolean;
  /** On the canvas, with what its steps gave. */
  readonly onShowRun: (runId: string) => void;
}

/**
 * Badge colours by result status. A timeout is as red as a failure, while an expired result is
 * only a warning. CaseResult looks a status up here directly, so a new status needs an entry.
 */
const tones = {
  PENDING: "neutral",
  RUNNING: "accent",
  PASSED: "success",
  FAILED: "danger",
  CANCELLED: "neutral",
  TIMED_OUT: "danger",
  EXPIRED: "warning",
} as const;

/** What a case expects, in a sentence. */
function useExpectation({ nodes }: Pick<OrchestrationDefinition, "nodes">) {
  // The hook returns a function, so that one call at the top of a component can serve a whole list
  // of assertions.
  const t = useTranslate();
  const locale = useLocale();
  // An assertion without a path is described with "out". So EQUALS with value 200 and no path
  // reads as a comparison of the step's "out" with 200.
  return ({ type, nodeId, path = "out", value }: OrchestrationTestAssertion) => {
    // The assertion may name a step that the current definition no longer has, and then a text for
    // a missing step stands in. An assertion with no nodeId ends up there too, so name is filled
    // in either way.
    const node = nodes.find(({ id }) => id === nodeId);
    const name = node ? nodeName(node, nodes, t) : t("orchestration.suite.missingNode");
    // The type is part of the text's key, so each assertion type needs its own translation. A run
    // status is shown by its translated name, other values as formatDiffValue writes them.
    return t(`orchestration.suite.assertion.${type}`, {
      name,
      path,
      value:
        type === "RUN_STATUS"
          ? runStatusText(value as OrchestrationRunStatus, t)
          : formatDiffValue(value, t, locale),
    });
  };
}

/**
 * Shows one case as a foldable row with its expectations inside. The open prop is set for FAILED
 * only. With other statuses, TIMED_OUT included, the row starts folded.
 */
function CaseResult({
  result: { status, testCase, checks },
  definition,
  onShowRun,
}: Pick<TestsPanelProps, "definition" | "onShowRun"> & { readonly result: OrchestrationTestResult }) {
  const t = useTranslate();
  const locale = useLocale();
  const expectation = useExpectation(definition);
  const { name, assertions, runId } = testCase;
  // The link to the run appears only if the case has a run id and its result has not expired.
  return (
    <li>
      <details className="group" open={status === "FAILED" || undefined}>
        <summary className="flex min-h-11 cursor-pointer list-none items-center gap-2 py-2">
          <span className="min-w-0 grow truncate font-medium">{name}</span>
          <Badge dot tone={tones[status]}>
            {t(`orchestration.suite.status.${status}`)}
          </Badge>
        </summary>
        <ul className="space-y-1.5 pb-3 text-sm">
          {assertions.map((assertion, index) => {
            // There may be fewer checks than assertions, for instance before the case has run.
            // With three assertions and two checks, the third has no check and gets a muted tick,
            // neither green nor red. The actual value is shown only below a failed check that has
            // one.
            const check = checks[index];
            return (
              // Assertions have no ids, and never change.
              // oxlint-disable-next-line react/no-array-index-key
              <li key={index} className="flex gap-2">
                {decorativeIcon(
                  check?.passed === false ? CircleX : CircleCheck,
                  cn(
                    "mt-0.5 size-3.5",
                    !check ? "text-muted" : check.passed ? "text-success-ink" : "text-danger-ink",
                  ),
                )}
                <span className="min-w-0 wrap-anywhere">
                  {expectation(assertion)}
                  {check?.passed === false && check.actual !== undefined && (
                    <span className="line-clamp-4 text-muted">
                      {t("orchestration.suite.actual", {
                        value:
                          assertion.type === "RUN_STATUS"
                            ? runStatusText(check.actual as OrchestrationRunStatus, t)
                            : formatDiffValue(check.actual, t, locale),
                      })}
                    </span>
                  )}
                </span>
              </li>
            );
          })}
          {runId !== undefined && status !== "EXPIRED" && (
            <li className="pl-5.5">
              <TextButton className="text-sm font-normal" onClick={() => onShowRun(runId)}>
                {t("orchestration.run.details")}
              </TextButton>
            </li>
          )}
        </ul>
      </details>
    </li>
  );
}

/**
 * One suite with its results and the buttons to run, stop or delete it. Only one of run and stop
 * is shown, depending on isRunning.
 */
function Suite({
  suiteId,
  definition,
  canEdit,
  onShowRun,
  onClose,
}: TestsPanelProps & { readonly suiteId: string; readonly onClose: () => void }) {
  const t = useTranslate();
  const locale = useLocale();
  const confirmDeletion = useConfirmDeletion();
  const { api } = useOrchestrationsScreen();
  // The hook is given the current version of the definition, which can be newer than the one the
  // suite was written for.
  const { run, error, isRunning, start, cancel } = useSuiteRun(definition.id, suiteId, definition.version);
  // Invalidates the key under which TestsPanel keeps its list, so the deleted suite does not
  // linger there, and goes back to that list on success. It is started only after the user has
  // confirmed.
  const deletion = useMutation(() => api.testSuite(definition.id, { type: "DELETE", suiteId }, locale), {
    invalidates: [[ORCHESTRATIONS, "suites", definition.id]],
    errors: failureSentence,
    onSuccess: onClose,
  });
  return (
    <AsyncView query={run}>
      {({ suite, results }) => {
        // Cases that have not finished count towards the total but not as passed: with three
        // passed and two pending, the text gets 3 and 5.
        const passed = results.filter(({ status }) => status === "PASSED").length;
        // Warns that results may not fit the present flow. A suite for version 3 under a
        // definition at version 5 is old once some case has checks. Before that there are no
        // results to doubt, so nothing is shown.
        const isOld =
          suite.definitionVersion < definition.version && results.some(({ checks }) => checks.length > 0);
        // An error from the run takes the place of the warning about old results. The key of a row
        // holds the status as well as the index, so going from 0:RUNNING to 0:FAILED mounts a new
        // row. That row starts unfolded, whatever the user did with the one before.
        return (
          <div className="flex min-h-0 grow flex-col">
            <div className="flex items-center gap-2 border-b border-line px-3 py-2">
              <IconButton size="compact" icon={ArrowLeft} label={t("common.back")} onClick={onClose} />
              <span role="status" className="min-w-0 grow truncate">
                {t("orchestration.suite.passedCount", { passed, total: results.length })}
              </span>
              {canEdit && (
                <>
                  <IconButton
                    size="compact"
                    icon={Trash}
                    label={t("common.delete")}
                    busy={deletion.isPending}
                    onClick={() =>
                      void confirmDeletion(
                        t("orchestration.suite.confirmDeletion", { name: suite.name }),
                      ).then((isConfirmed) => isConfirmed && deletion.mutate())
                    }
                  />
                  {isRunning ? (
                    <Button size="compact" icon={Square} onClick={cancel}>
                      {t("orchestration.assistant.stop")}
                    </Button>
                  ) : (
                    <Button size="compact" tone="primary" icon={Play} onClick={() => void start()}>
                      {t("orchestration.suite.run")}
                    </Button>
                  )}
                </>
              )}
            </div>
            {(error ?? isOld) && (
              <Alert tone="warning" className="mx-4 mt-3">
                {error ?? t("orchestration.suite.old")}
              </Alert>
            )}
            {canEdit && !isRunning && (
              <p className="px-4 pt-3 text-sm text-muted">{t("orchestration.run.debugReaders")}</p>
            )}
            <ul className="min-h-0 grow divide-y divide-line overflow-y-auto px-4">
              {results.map((result) => (
                <CaseResult
                  key={`${result.testCase.index}:${result.status}`}
                  result={result}
                  definition={definition}
                  onShowRun={onShowRun}
                />
              ))}
            </ul>
          </div>
        );
      }}
    </AsyncView>
  );
}

/**
 * The summary already has the number of cases and the creation time, so a row needs no request of
 * its own. The whole row is the button that opens the suite.
 */
const SuiteRow = ({
  suite: { name, caseCount, createdAt },
  onOpen,
}: {
  readonly suite: OrchestrationTestSuiteSummary;
  readonly onOpen: () => void;
}) => {
  const t = useTranslate();
  return (
    <li>
      <button
        type="button"
        className="flex min-h-14 w-full items-center gap-3 px-4 py-2 text-left hover:bg-fill"
        onClick={onOpen}
      >
        {decorativeIcon(FlaskConical, "text-muted")}
        <span className="min-w-0 grow">
          <span className="block truncate font-medium">{name}</span>
          <span className="block truncate text-sm text-muted">
            {t("orchestration.suite.caseCount", { count: caseCount })} · <RelativeTime value={createdAt} />
          </span>
        </span>
      </button>
    </li>
  );
};

/** Cases that an orchestration has to pass, run one by one without acting on the outside world. */
export function TestsPanel({ definition, canEdit, onShowRun }: TestsPanelProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  const { id } = definition;
  // The suite being shown, or undefined for the list.
  const [openId, setOpenId] = useState<string>();
  const [isAdding, setAdding] = useState(false);
  // SuiteEditor and the deletion in Suite invalidate this same key, so all three have to change
  // together. Otherwise the list would keep showing what it loaded before. The reply carries the
  // suites and also the saved cases that the editor starts from.
  const list = useQuery({
    key: [ORCHESTRATIONS, "suites", id],
    load: () => api.testSuite(id, { type: "LIST" }, locale),
    enabled: canEdit,
  });
  // This return has to stay below the hooks above, since React needs them called in the same order
  // on each render. The panel itself stays mounted while a suite is shown, so its list query is
  // kept.
  if (openId !== undefined)
    return (
      <Suite
        suiteId={openId}
        definition={definition}
        canEdit={canEdit}
        onShowRun={onShowRun}
        onClose={() => setOpenId(undefined)}
      />
    );
  // False for users who cannot edit, which React renders as nothing. The empty state and the
  // footer share this button, and only one of them is shown at a time.
  const add = canEdit && (
    <Button icon={Plus} onClick={() => setAdding(true)}>
      {t("orchestration.suite.new")}
    </Button>
  );
  // The editor is mounted only while adding, so each opening starts with fresh drafts. With no
  // saved cases it gets an empty list and writes an example case instead.
  return (
    <>
      <AsyncView query={list}>
        {({ suites = [] }) =>
          suites.length === 0 ? (
            <EmptyState
              icon={FlaskConical}
              title={t("orchestration.suite.empty")}
              description={t("orchestration.suite.emptyHint")}
              action={add}
            />
          ) : (
            <>
              <ul className="min-h-0 grow divide-y divide-line overflow-y-auto">
                {suites.map((suite) => (
                  <SuiteRow key={suite.id} suite={suite} onOpen={() => setOpenId(suite.id)} />
                ))}
              </ul>
              <footer className="border-t border-line p-3">{add}</footer>
            </>
          )
        }
      </AsyncView>
      {isAdding && (
        <SuiteEditor
          definition={definition}
          savedCases={list.data?.savedCases ?? []}
          onSaved={(suiteId) => {
            // Closes the editor before showing the suite. Otherwise isAdding would still be true
            // on the way back to the list, and the editor would open again.
            setAdding(false);
            setOpenId(suiteId);
          }}
          onClose={() => setAdding(false)}
        />
      )}
    </>
  );
}
