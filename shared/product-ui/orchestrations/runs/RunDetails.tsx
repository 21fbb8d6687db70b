/*
 * Shows one run in a sheet outside the editor, either drawn on a canvas or as a list of steps, and
 * lets those with access cancel or resume it. RunDetails has its own monitor follow the run, and
 * the parts below it read the view from that monitor's store. A separate query decides between
 * canvas and list, and neither is shown until it has settled. RunControls sends its commands and
 * then refreshes the monitor, so the new status comes back through the same store.
 */
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { OrchestrationRunDebugView } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { useEffect, useMemo, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useStore } from "../../data/store.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { GraphPreview } from "../editor/GraphPreview.tsx";
import { useResources } from "../inspector/useResources.ts";
import { RunsContext, type RunTools } from "./context.ts";
import type { RunMonitor } from "./monitor.ts";
import { NodeOutput } from "./results/NodeResult.tsx";
import { RunStatusBadge } from "./RunStatusBadge.tsx";
import { RunSteps } from "./RunSteps.tsx";
import { runReasonText } from "./texts.ts";
import { useRunMonitor } from "./useRunMonitor.ts";

/**
 * The choice between canvas and list counts as fresh for one minute.
 */
const DISPLAY_STALE_MS = 60_000;
/**
 * Fills the places of the commands that the canvas here must not carry out.
 */
const nothing = () => undefined;

/** Steps that wait for somebody are open, so that they can be answered at once. */
function Steps({ view }: { readonly view: OrchestrationRunDebugView }) {
  // Holds only what somebody has toggled. A step that is missing here follows the default below,
  // so it can open by itself when it begins to wait.
  const [chosen, setChosen] = useState<Readonly<Record<string, boolean>>>({});
  const isOver = isFinishedRunStatus(view.run.status);
  // A choice made by hand wins, even a false one, because ?? passes on only null and undefined. A
  // waiting step that was closed therefore stays closed. In a finished run nothing opens by
  // itself.
  const isOpen = (nodeId: string) =>
    chosen[nodeId] ??
    (!isOver && view.nodes.some((node) => node.nodeId === nodeId && node.status === "WAITING"));
  return (
    <RunSteps
      view={view}
      onSelect={(nodeId) => setChosen({ ...chosen, [nodeId]: !isOpen(nodeId) })}
      renderResult={(step) => isOpen(step.nodeId) && <NodeOutput runId={view.runId} node={step} />}
    />
  );
}

function Canvas({
  monitor,
  view,
}: {
  readonly monitor: RunMonitor;
  readonly view: OrchestrationRunDebugView;
}) {
  // The canvas is for looking at: its context has the real monitor, but running and steering do
  // nothing. The memo keeps the object the same between renders, so readers of the context are not
  // rendered anew for nothing.
  const tools = useMemo(
    (): RunTools => ({ monitor, run: nothing, runNode: nothing, steer: nothing }),
    [monitor],
  );
  const { orchestrationId: id, orchestrationName: name, startedAt } = view.run;
  // The prefix keeps this key apart from one made of the bare id.
  const resources = useResources(id, `run:${id}`);
  return (
    <RunsContext value={tools}>
      <GraphPreview
        {...{ id, name }}
        graph={view.definitionSnapshot}
        updatedAt={startedAt}
        viewportKey={`run:${view.runId}`}
        resources={resources}
      />
    </RunsContext>
  );
}

/** For those who may steer runs: to let one go on that has stopped for somebody, or to end it. */
function RunControls({
  view,
  monitor,
}: {
  readonly view: OrchestrationRunDebugView;
  readonly monitor: RunMonitor;
}) {
  const t = useTranslate();
  const { api, actorId } = useOrchestrationsScreen();
  // While this loads, or if it gives no data, the check below hides the buttons, so they never
  // show up for somebody who then turns out to have no access.
  const access = useQuery({ key: [ORCHESTRATIONS, "access"], load: () => api.loadWorkspaceAccess() });
  // The refresh brings in the status after the command without waiting for the monitor's next
  // update.
  const steering = useOrchestrationCommand({ isQuiet: true, onSuccess: () => void monitor.refresh() });
  const { status, startedBy, pausedBy, orchestrationId } = view.run;
  // Nothing is left to steer once the run is over, and a cancel that is under way cannot be sent
  // twice.
  if (isFinishedRunStatus(status) || status === "CANCELLING" || !access.data?.canAccess) return undefined;
  // Shared by both buttons, which isPending locks together, so a resume cannot be sent while a
  // cancel is on its way. Cancelling is open to all with access; resuming needs a paused run and
  // the person who started or paused it.
  const steer = (command: "resume" | "cancel") =>
    steering.mutate({ command, orchestrationId, runId: view.runId, nodeId: "" });
  return (
    <>
      <Button disabled={steering.isPending} onClick={() => steer("cancel")}>
        {t("orchestration.run.cancel")}
      </Button>
      {status === "PAUSED" && [startedBy, pausedBy].includes(actorId) && (
        <Button tone="primary" disabled={steering.isPending} onClick={() => steer("resume")}>
          {t("orchestration.run.resume")}
        </Button>
      )}
    </>
  );
}

/** A run, where it was asked for: how far it is, what it has given, and what it wants to know. */
export function RunDetails({ runId, onClose }: { readonly runId: string; readonly onClose: () => void }) {
  const [t, locale, format] = [useTranslate(), useLocale(), useFormat()];
  const { navigate, api } = useOrchestrationsScreen();
  // Debugging is for the editor.
  const monitor = useRunMonitor(() => Promise.resolve());
  // What follow returns goes to React as the cleanup, which runs before another run is followed
  // and when the sheet goes away.
  useEffect(() => monitor.follow(runId), [monitor, runId]);
  // Asked apart from the run, so the two can arrive in either order. The body waits for both, or
  // else a list could flash up before the canvas.
  const display = useQuery({
    key: ["orchestrationRuns", "display"],
    load: () => api.loadExecutionDetailDisplay(locale),
    staleMs: DISPLAY_STALE_MS,
  });
  const view = useStore(monitor.store, (state) => state.view);
  const failure = useStore(monitor.store, (state) => state.failure);
  // Anything but CANVAS means the list, also when the query has brought no data. Until the answer
  // is there, the sheet has the size for the list.
  const isCanvas = display.data === "CANVAS";
  // A view that was loaded once stays in sight even if a later refresh fails; the failure is shown
  // only while the body has nothing else to show.
  return (
    <Sheet
      title={view?.run.orchestrationName ?? t("orchestration.run.title")}
      description={
        isCanvas &&
        view && (
          <>
            <RunStatusBadge run={view.run} /> {runReasonText(view.run, t, format)}
          </>
        )
      }
      size={isCanvas ? "wide" : "large"}
      bodyClassName={isCanvas && view ? "flex min-h-0 p-0" : ""}
      footer={
        view && (
          <>
            <Button
              onClick={() => navigate(`/orchestrations/${view.run.orchestrationId}?runId=${view.runId}`)}
            >
              {t("orchestration.run.openEditor")}
            </Button>
            <RunControls view={view} monitor={monitor} />
          </>
        )
      }
      onClose={onClose}
    >
      {view && !display.isPending ? (
        isCanvas ? (
          <Canvas monitor={monitor} view={view} />
        ) : (
          <Steps view={view} />
        )
      ) : failure === undefined ? (
        <SkeletonRows count={4} />
      ) : (
        <Alert
          action={
            <Button size="compact" onClick={() => void monitor.refresh()}>
              {t("common.retry")}
            </Button>
          }
        >
          {failureSentence(failure, t)}
        </Alert>
      )}
    </Sheet>
  );
}
