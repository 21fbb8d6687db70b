/*
 * Draws a run as a list of steps with bars on a common time scale, followed by warnings, failures
 * and the final result. One view supplies it all: its nodes give the rows, its snapshot gives the
 * names, and the run's start and end give the scale. The component keeps no state; the caller
 * learns of clicks through onSelect and decides through renderResult which steps are open. The
 * panel in the editor leaves renderResult out and gets plain rows.
 */
import { canOpenSettingsTab } from "@corvane/client-sdk/productSettings/tabs.ts";
import { useOrchestrationsScreen } from "../context.ts";
import type {
  OrchestrationNodeRun,
  OrchestrationRunDebugView,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { stepOmissionTexts } from "@corvane/client-sdk/orchestrations/omissionTexts.ts";
import { readableResult } from "@corvane/client-sdk/orchestrations/resultTexts.ts";
import { mixedTextKind } from "@corvane/client-sdk/text/textBetween.ts";
import type { Translate } from "@corvane/localization";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { LiteralTextsContext } from "../../components/text/textKinds.ts";
import { ResultValueView } from "../../executions/ResultValueView.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { TONE_ICONS } from "./marks/NodeRunMark.tsx";
import {
  countNodeRunStatuses,
  failedStepReasons,
  isHiddenRun,
  nodeRunTone,
  roundsText,
  stepsWithoutModel,
  type NodeTone,
} from "./nodeRuns.ts";
import { OrchestrationTiming } from "./OrchestrationTiming.tsx";
import { StepFiles } from "./results/StepFiles.tsx";
import { RunStatusBadge } from "./RunStatusBadge.tsx";
import { nodeTimelineStatusText, runResultText, skippedText } from "./texts.ts";

/**
 * Colours both the icon and the bar, which is drawn in the current text colour. A tone without an
 * entry keeps the colour it inherits.
 */
const INKS: Readonly<Partial<Record<NodeTone, string>>> = {
  done: "text-success-ink",
  active: "text-accent-ink",
  waiting: "text-warning-ink",
  rejected: "text-warning-ink",
  failed: "text-danger-ink",
  timed_out: "text-danger-ink",
};

/** How many nodes stand how, the finished ones aside. */
function nodeRunStatusCounters({ nodes }: OrchestrationRunDebugView, t: Translate) {
  // Pairs each count with its label in the order in which they are shown, zeros included; the
  // caller drops those.
  const counts = countNodeRunStatuses(nodes);
  return [
    [counts.running, t("orchestration.runStatus.running")],
    [counts.waiting, t("orchestration.runStatus.waiting")],
    [counts.cancelled, t("orchestration.runStatus.cancelled")],
    [counts.timedOut, t("orchestration.runStatus.timedOut")],
    [counts.unknown, t("orchestration.runStatus.unknown")],
    [counts.skipped, skippedText(t)],
  ] as const;
}

interface RunStepsProps {
  readonly view: OrchestrationRunDebugView;
  /**
   * Called on each click on a row, whether it is open or closed, so a caller that opens steps has
   * to do the toggling.
   */
  readonly onSelect: (nodeId: string) => void;
  /** Of the steps that are open. */
  readonly renderResult?: (step: OrchestrationNodeRun) => ReactNode;
}

/** Each step as a bar over the time of the run. */
export function RunSteps({ view, onSelect, renderResult }: RunStepsProps) {
  const t = useTranslate();
  const format = useFormat();
  const { role, openModelSettings } = useOrchestrationsScreen();
  // The failure of a step may call for other model settings, but the button that leads there is
  // shown only to roles that can open them.
  const canConfigureModels = canOpenSettingsTab("ai-models", role);
  const { run, nodes, definitionSnapshot } = view;
  const begin = Date.parse(run.startedAt);
  // The length of the scale in milliseconds. A run without an end is measured up to its last
  // update and not up to now, so the bars grow when a new view arrives. The minimum of 1 keeps the
  // divisions below from dividing by zero when start and end are the same.
  const total = Math.max(1, Date.parse(run.endedAt ?? run.updatedAt) - begin);
  // Saves a search through the snapshot for each row and each alert.
  const byId = new Map(definitionSnapshot.nodes.map((node) => [node.id, node]));
  // Sorts a copy, as the view belongs to the store. Steps that started at the same moment keep
  // their order.
  const steps = nodes.toSorted((one, other) => Date.parse(one.startedAt) - Date.parse(other.startedAt));
  // With 2 running, none waiting and 1 skipped, two counters are left.
  const shown = nodeRunStatusCounters(view, t).filter(([count]) => count > 0);
  const outputs = run.outputs ?? {};
  const given = runResultText(outputs);
  const { literalTexts = [] } = view;
  // Without a result text this stays empty, and the whole section at the end is left out, the
  // files included. The literal texts of the view help to tell what kind of text a passage is.
  const answer = given && readableResult(given, t, (text) => mixedTextKind(text, literalTexts));
  return (
    <LiteralTextsContext value={literalTexts}>
      <p className="flex items-center gap-2 pb-2 text-sm text-muted">
        <RunStatusBadge run={run} />
        <OrchestrationTiming value={run} />
        {shown.map(([count, label]) => (
          <span key={label} title={label}>
            {label} {count}
          </span>
        ))}
      </p>
      <ol>
        {steps.map((step) => {
          // Needs the status of the run as well, since the tone of a step does not hang on the
          // step alone.
          const { tone } = nodeRunTone(step, run.status);
          // The rounds if there are any, otherwise a word for a rejection, otherwise nothing. A
          // step with rounds shows them in place of its duration, so the dot between the two is
          // needed only without rounds.
          const told = roundsText(step, t) || (tone === "rejected" && nodeTimelineStatusText(tone, t));
          // May be undefined when the snapshot lacks the node; the row then stays, without a name.
          const node = byId.get(step.nodeId);
          // Both ends are shares of the scale. In a run of 10 s, a step from 2 s to 5 s has 0.2
          // and 0.5, which makes a bar at 20% with a width of 30%. The left edge stops at 99%, so
          // that a step that starts at the very end can still be seen.
          const start = (Date.parse(step.startedAt) - begin) / total;
          // A step that has not ended reaches to the last update. That can lie after the end of
          // the run and give more than 1, so the width is cut at 1 and never goes below 0.
          const end = (Date.parse(step.endedAt ?? run.updatedAt) - begin) / total;
          // Anything falsy means closed. Without renderResult the row has no aria-expanded at all,
          // so it is not announced as something that opens.
          const result = renderResult?.(step);
          return (
            <li key={step.nodeId}>
              <button
                type="button"
                aria-expanded={renderResult && Boolean(result)}
                className="grid w-full grid-cols-[1rem_minmax(0,1fr)_auto] items-center gap-x-2 rounded-md px-1.5 py-1.5 text-left hover:bg-fill"
                onClick={() => onSelect(step.nodeId)}
              >
                <span className={INKS[tone]} title={nodeTimelineStatusText(tone, t)}>
                  {decorativeIcon(TONE_ICONS[tone])}
                </span>
                <span className="truncate">{node && nodeName(node, definitionSnapshot.nodes, t)}</span>
                <span className="text-sm text-muted">
                  {told}
                  {told && !step.rounds && " · "}
                  {!step.rounds && <OrchestrationTiming value={step} />}
                </span>
                <span
                  className={cn("relative col-start-2 col-end-4 mt-1 h-1 rounded-full bg-fill", INKS[tone])}
                >
                  <span
                    className="absolute h-1 min-w-1 rounded-full bg-current"
                    style={{
                      left: `${Math.min(99, start * 100)}%`,
                      width: `${Math.max(0, Math.min(1, end) - start) * 100}%`,
                    }}
                  />
                </span>
              </button>
              {result && <div className="py-2 pr-1.5 pl-7.5">{result}</div>}
            </li>
          );
        })}
      </ol>
      {stepOmissionTexts(run.omissions ?? [], definitionSnapshot.nodes, t, format).map((text) => (
        <Alert key={text} tone="warning" className="mt-3">
          {text}
        </Alert>
      ))}
      {stepsWithoutModel(view).map(({ nodeId }) => {
        // The name is a part of the sentence here, so a node that is not found leaves it empty.
        const node = byId.get(nodeId);
        return (
          <Alert key={nodeId} tone="warning" className="mt-3">
            {t("orchestration.run.waitsForModel", {
              name: node ? nodeName(node, definitionSnapshot.nodes, t) : "",
            })}
          </Alert>
        );
      })}
      {failedStepReasons(view, t).map(({ nodeId, reason, modelHelp }) => {
        // Here the name stands before the reason, so without a node the reason is shown alone,
        // with no stray colon.
        const node = byId.get(nodeId);
        return (
          <Alert
            key={nodeId}
            className="mt-3"
            action={
              modelHelp &&
              canConfigureModels && (
                <Button size="compact" onClick={openModelSettings}>
                  {t("orchestration.run.modelSettings")}
                </Button>
              )
            }
          >
            {node && `${nodeName(node, definitionSnapshot.nodes, t)}: `}
            {reason}
          </Alert>
        );
      })}
      {isHiddenRun(view) && (
        <p className="mt-3 border-t border-line pt-3 text-sm text-muted">
          {t("orchestration.refusal.ORCHESTRATION_RUN_DETAILS_DENIED")}
        </p>
      )}
      {answer && (
        <div className="mt-3 grid gap-3 border-t border-line pt-3">
          <ResultValueView value={answer} />
          <StepFiles files={outputs["files"]} text={answer} />
        </div>
      )}
    </LiteralTextsContext>
  );
}
