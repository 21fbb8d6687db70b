/*
 * Shows a strip for the run that the monitor follows: its badge, one sentence on how it stands,
 * its time and the buttons to steer it. The monitor's store holds the run, and matterOf boils its
 * view down to a single Matter. That Matter feeds both sides: RunBar prints its text and links it
 * to a step, while Controls takes its nodeId and isFailure to aim a retry or a skip. Changing the
 * order of the cases in matterOf therefore changes the buttons as well as the words.
 */
import { COMPUTER_AWAY } from "@corvane/client-sdk/executions/status.ts";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { OrchestrationRunDebugView } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import type { Translate } from "@corvane/localization";
import ListTree from "lucide-react/icons/list-tree";
import Pause from "lucide-react/icons/pause";
import Play from "lucide-react/icons/play";
import RefreshCw from "lucide-react/icons/refresh-cw";
import SkipForward from "lucide-react/icons/skip-forward";
import Square from "lucide-react/icons/square";
import StepForward from "lucide-react/icons/step-forward";
import X from "lucide-react/icons/x";
import { useEffect, useEffectEvent } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { useEditor } from "../editor/context.ts";
import type { RunTools } from "./context.ts";
import { isHiddenRun, nodeRunTone, stepsWithoutModel } from "./nodeRuns.ts";
import { OrchestrationTiming } from "./OrchestrationTiming.tsx";
import { RunStatusBadge } from "./RunStatusBadge.tsx";

interface Matter {
  readonly text: string;
  /** What it is about, and what can be skipped or tried again. */
  readonly nodeId?: string;
  /**
   * Turns on the retry in Controls and takes away the single step.
   */
  readonly isFailure?: boolean;
  /**
   * Makes the bar open the step by itself when somebody arrives at this run.
   */
  readonly isQuestion?: boolean;
  /** What to do stands at its end. */
  readonly isLong?: boolean;
}

/** The one thing that somebody should know of the run now. */
function matterOf({ run, nodes, definitionSnapshot }: OrchestrationRunDebugView, t: Translate): Matter {
  // An id that the snapshot does not hold gives an empty name, so the sentence can still be built.
  const nameOf = (id: string) => {
    const node = definitionSnapshot.nodes.find((each) => each.id === id);
    return node ? nodeName(node, definitionSnapshot.nodes, t) : "";
  };
  // The last failed entry in the order of the list counts. It speaks while the run has failed,
  // timed out or is paused; in a run that still goes on it is passed over, and the cases below
  // decide.
  const failed = nodes.findLast(({ status }) => status === "FAILED" || status === "TIMED_OUT");
  if (failed && (run.status === "FAILED" || run.status === "TIMED_OUT" || run.status === "PAUSED")) {
    const { nodeId, errorMessage, outputs } = failed;
    // The step's own message goes first, and the run's takes its place when the step has none.
    const reason = runFailureText(errorMessage ?? run.errorMessage, t, outputs);
    return {
      text: t("orchestration.run.failedAt", { name: nameOf(nodeId), reason }),
      nodeId,
      isFailure: true,
      isLong: true,
    };
  }
  // A failed run without a failed step, or one that was missed. With no nodeId the bar shows plain
  // text instead of a link, and Controls offers no retry.
  if (run.status === "FAILED" || run.status === "TIMED_OUT" || run.missed)
    return { text: runFailureText(run.errorMessage, t) };
  if (run.isFrozen) return { text: t("orchestration.run.frozen") };
  // The step found here is also the one that Controls can skip. A paused run without such a step
  // falls through to the cases below.
  const paused = nodes.find(({ status }) => status === "PAUSED");
  if (run.status === "PAUSED" && paused)
    return {
      text: t("orchestration.run.pausedBefore", { name: nameOf(paused.nodeId) }),
      nodeId: paused.nodeId,
    };
  // The bar has room for the first of them; RunSteps warns of each.
  const [stuck] = stepsWithoutModel({ run, nodes });
  if (stuck)
    return {
      text: t("orchestration.run.waitsForModel", { name: nameOf(stuck.nodeId) }),
      nodeId: stuck.nodeId,
      isLong: true,
    };
  // A step may still be marked WAITING in a run that is over, and then nobody has to act on it.
  const waiting = nodes.find((node) => node.status === "WAITING" && !isFinishedRunStatus(run.status));
  if (waiting) {
    const isAsking =
      nodeRunTone(waiting, run.status).waitingFor !== undefined || waiting.componentKey === "native.member";
    const name = nameOf(waiting.nodeId);
    const isAway = waiting.outputs["status"] === COMPUTER_AWAY;
    // A question outranks an absent computer in the wording, while isLong follows isAway alone.
    const what = isAsking ? "needsAnswer" : isAway ? "computerAway" : "waitsFor";
    return {
      text: t(`orchestration.run.${what}`, { name }),
      nodeId: waiting.nodeId,
      isQuestion: isAsking,
      isLong: isAway,
    };
  }
  // A set, so that a node listed twice as skipped is subtracted once.
  const skipped = new Set(nodes.flatMap(({ status, nodeId }) => (status === "SKIPPED" ? [nodeId] : [])));
  // Skipped nodes leave both numbers. With 10 nodes, 6 completed and 2 skipped, this gives 4 of 8.
  // With 1 completed and 2 skipped, done stays at 0 instead of -1, and total can never fall below
  // done.
  const done = Math.max(0, run.completedNodeCount - skipped.size);
  // Nobody waits for the ways that were not taken.
  const total = Math.max(done, run.nodeCount - skipped.size);
  return { text: t("orchestration.run.progress", { done, total }) };
}

interface RunBarProps {
  readonly tools: RunTools;
  readonly canSteer: boolean;
  /** The run that the page was opened for, such as from a notification. */
  readonly openedRunId: string | undefined;
  /** Grows each time that it is opened for it again. */
  readonly visit: number;
  readonly onShowSteps: () => void;
}

/**
 * Picks the buttons from the run's status, from who started or paused it, and from the matter.
 * They only send commands through steer, so what is offered changes once the view brings a new
 * status.
 */
function Controls({
  view,
  matter,
  steer,
}: Pick<RunTools, "steer"> & { readonly view: OrchestrationRunDebugView; readonly matter: Matter }) {
  const t = useTranslate();
  const { actorId } = useOrchestrationsScreen();
  const { status, startedBy, pausedBy } = view.run;
  const { nodeId, isFailure } = matter;
  // It acts in their name.
  const isOwn = startedBy === actorId;
  // A retry takes over what the steps have found.
  const retry = isFailure && nodeId && !isHiddenRun(view) && (
    <Button size="compact" icon={RefreshCw} onClick={() => steer({ command: "retry-node", nodeId })}>
      {t("orchestration.run.retryFrom")}
    </Button>
  );
  // After the end a retry is all that is left, and it is not limited to the person who started the
  // run. Before the end it is, by isOwn below.
  if (isFinishedRunStatus(status)) return retry;
  // PAUSING already offers resume instead of pause, but step and skip wait until the status is
  // PAUSED.
  const isPaused = status === "PAUSED" || status === "PAUSING";
  // Whoever sees these controls may pause. To resume, one must have started the run, or have
  // paused it while the matter names no step: once a step is named, as with a failure, the person
  // who paused it can no longer resume.
  const mayGoOn = isOwn || !isPaused || (nodeId === undefined && pausedBy === actorId);
  return (
    <>
      {isOwn && retry}
      {status === "PAUSED" && view.debugPolicy && isOwn && (
        <>
          {!isFailure && (
            <Button size="compact" icon={StepForward} onClick={() => steer({ command: "step" })}>
              {t("orchestration.run.step")}
            </Button>
          )}
          {nodeId && (
            <Button size="compact" icon={SkipForward} onClick={() => steer({ command: "skip-node", nodeId })}>
              {t("orchestration.run.skip")}
            </Button>
          )}
        </>
      )}
      {status !== "CANCELLING" && (
        <>
          {mayGoOn && (
            <IconButton
              size="compact"
              icon={isPaused ? Play : Pause}
              label={t(isPaused ? "orchestration.run.resume" : "orchestration.run.pause")}
              onClick={() => steer({ command: isPaused ? "resume" : "pause" })}
            />
          )}
          <IconButton
            size="compact"
            icon={Square}
            label={t("orchestration.run.cancel")}
            onClick={() => steer({ command: "cancel" })}
          />
        </>
      )}
    </>
  );
}

/** Below the canvas: how the run stands, what it needs, and what can be done with it. */
export function RunBar({ tools, canSteer, openedRunId, visit, onShowSteps }: RunBarProps) {
  const { monitor, steer } = tools;
  const t = useTranslate();
  const { canvas, view: editor } = useEditor();
  // Known before the view is. In between, the bar shows the loading text, or the failure with a
  // button to try again.
  const runId = useStore(monitor.store, (state) => state.runId);
  const view = useStore(monitor.store, (state) => state.view);
  const failure = useStore(monitor.store, (state) => state.failure);
  const matter = view && matterOf(view, t);
  // Selects the step on the canvas and opens the inspector, in answer to a click as well as on
  // arrival.
  const openStep = (nodeId: string) => {
    canvas.select([nodeId]);
    editor.set({ isInspecting: true });
  };
  // Somebody comes to answer it.
  const arrive = useEffectEvent(() => {
    // As an effect event this reads the matter of the latest render, so the effect below need not
    // list it and does not fire when it changes.
    if (matter?.nodeId && matter.isQuestion) openStep(matter.nodeId);
  });
  // The store may hold another run's view, whose question must not be opened in place of the right
  // one.
  const isLoaded = view !== undefined && view.runId === openedRunId;
  // Fires when the opened run has loaded and again with each visit, but not on a mere refresh,
  // which would pull the selection away from somebody at work.
  useEffect(() => {
    if (isLoaded) arrive();
  }, [isLoaded, openedRunId, visit]);
  // Has to stay below the hooks, since React needs them in the same order on each render.
  if (runId === undefined) return undefined;
  const clamp = matter?.isLong ? "line-clamp-3" : "truncate";
  return (
    <section
      data-slot="run-bar"
      aria-label={t("orchestration.run.title")}
      className="flex min-h-14 shrink-0 flex-wrap items-center gap-3 border-t border-line bg-surface px-4 py-2"
    >
      {view && <RunStatusBadge run={view.run} />}
      <p role="status" className={cn("min-w-0 grow basis-40", !matter?.nodeId && clamp)} title={matter?.text}>
        {matter?.nodeId ? (
          <button
            type="button"
            data-arrival={matter.isFailure}
            className={cn("max-w-full rounded-sm text-left hover:underline", clamp)}
            onClick={() => matter.nodeId && openStep(matter.nodeId)}
          >
            {matter.text}
          </button>
        ) : (
          (matter?.text ?? t(failure ? "orchestration.run.loadFailed" : "common.loading"))
        )}
      </p>
      {view && (
        <span className="shrink-0 text-sm text-muted max-[1100px]:hidden">
          <OrchestrationTiming value={view.run} />
        </span>
      )}
      {view && matter && canSteer && <Controls view={view} matter={matter} steer={steer} />}
      {!view && Boolean(failure) && (
        <Button size="compact" onClick={() => void monitor.refresh()}>
          {t("common.retry")}
        </Button>
      )}
      <IconButton size="compact" icon={ListTree} label={t("orchestration.run.steps")} onClick={onShowSteps} />
      <IconButton size="compact" icon={X} label={t("common.close")} onClick={() => monitor.leave()} />
    </section>
  );
}
