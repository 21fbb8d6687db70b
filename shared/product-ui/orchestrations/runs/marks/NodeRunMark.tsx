import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import CirclePause from "lucide-react/icons/circle-pause";
import CircleSlash from "lucide-react/icons/circle-slash";
import CircleX from "lucide-react/icons/circle-x";
import LoaderCircle from "lucide-react/icons/loader-circle";
import { use } from "react";
import { decorativeIcon } from "../../../components/icon.tsx";
import { useStore } from "../../../data/store.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { RunsContext } from "../context.ts";
import type { RunMonitor } from "../monitor.ts";
import { nodeRunTone, roundsText, type NodeTone } from "../nodeRuns.ts";
import { OrchestrationTiming } from "../OrchestrationTiming.tsx";
import { nodeTimelineStatusText } from "../texts.ts";
import "./marks.css";

export const TONE_ICONS: Readonly<Partial<Record<NodeTone, typeof CircleCheck>>> = {
  active: LoaderCircle,
  waiting: CirclePause,
  done: CircleCheck,
  rejected: CircleX,
  failed: CircleAlert,
  timed_out: CircleAlert,
  cancelled: CircleSlash,
};

function Mark({ monitor, nodeId }: { readonly monitor: RunMonitor; readonly nodeId: string }) {
  const t = useTranslate();
  const node = useStore(monitor.store, ({ nodes }) => nodes.get(nodeId));
  const hasBreakpoint = useStore(monitor.store, ({ breakpoints }) => breakpoints.has(nodeId));
  const runStatus = useStore(monitor.store, ({ view }) => view?.run.status ?? "");
  // Of a step that ran alone, the others say nothing.
  const isWhole = useStore(monitor.store, ({ view }) => view?.run.mode === "FULL");
  const { tone } = nodeRunTone(node, runStatus);
  const isLeftOut = !node && isWhole && isFinishedRunStatus(runStatus);
  const isToldInWords = tone === "skipped" || tone === "rejected";
  const rounds = node && roundsText(node, t);
  const icon = TONE_ICONS[tone];
  return (
    <>
      {(node || isLeftOut) && (
        <>
          <span className="node-run-frame" data-tone={tone} />
          <span
            className="node-run"
            data-tone={tone}
            title={node ? rounds || nodeTimelineStatusText(tone, t) : t("orchestration.run.notRun")}
          >
            {decorativeIcon(icon, tone === "active" ? "size-4 animate-spin" : "size-4")}
            <span>
              {!node && t("orchestration.run.notRun")}
              {isToldInWords && nodeTimelineStatusText(tone, t)}
              {node && !isToldInWords && tone !== "failed" && (
                <OrchestrationTiming value={node} attempts={node.loop ? 1 : node.attempt} />
              )}
            </span>
          </span>
        </>
      )}
      {hasBreakpoint && (
        <span role="img" aria-label={t("orchestration.run.breakpoint")} className="node-breakpoint" />
      )}
    </>
  );
}

function Failure({ monitor, nodeId }: { readonly monitor: RunMonitor; readonly nodeId: string }) {
  const t = useTranslate();
  const node = useStore(monitor.store, ({ nodes }) => nodes.get(nodeId));
  if (!node?.errorMessage || (node.status !== "FAILED" && node.status !== "TIMED_OUT")) return undefined;
  const text = runFailureText(node.errorMessage, t, node.outputs);
  return (
    <p className="node-run-failure" title={text}>
      {decorativeIcon(CircleAlert, "size-3.5")}
      <span className="min-w-0 grow truncate">{text}</span>
      <OrchestrationTiming value={node} />
    </p>
  );
}

/** On a node of the canvas: how it stands in the run that is being followed. */
export function NodeRunMark({ nodeId }: { readonly nodeId: string }) {
  const runs = use(RunsContext);
  return runs && <Mark monitor={runs.monitor} nodeId={nodeId} />;
}

export function NodeRunFailure({ nodeId }: { readonly nodeId: string }) {
  const runs = use(RunsContext);
  return runs && <Failure monitor={runs.monitor} nodeId={nodeId} />;
}
