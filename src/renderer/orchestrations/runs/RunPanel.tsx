/*
 * Shows the run that is being followed and, below it, the paged history of the flow's runs. The
 * monitor's store links the two: picking a run in `History` calls `monitor.follow`, while the
 * steps and the marked row are read from the store. `Steps` derives its bars, counts and failure
 * messages from the stored view, and pressing a step selects its node on the canvas.
 */
import type { OrchestrationRunDebugView } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { cn } from "@corvane/product-ui/components/cn.ts";
import { Alert } from "@corvane/product-ui/components/feedback/Alert.tsx";
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { EmptyState } from "@corvane/product-ui/components/feedback/EmptyState.tsx";
import { decorativeIcon } from "@corvane/product-ui/components/icon.tsx";
import { useMemberNames } from "@corvane/product-ui/components/identity/memberDirectory.ts";
import { NumberedPagination } from "@corvane/product-ui/components/lists/NumberedPagination.tsx";
import { RelativeTime } from "@corvane/product-ui/components/text/RelativeTime.tsx";
import { useStore } from "@corvane/product-ui/data/store.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ResultValueView } from "@corvane/product-ui/executions/ResultValueView.tsx";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { usePagedView } from "@corvane/product-ui/memberships/PagedTable.tsx";
import Play from "lucide-react/icons/play";
import type { Locale, Translate } from "@corvane/localization";
import { useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { useNavigation } from "../../shell/context.ts";
import { onScopeEvents } from "../../realtime/invalidation.ts";
import { useEditor } from "../editor/context.ts";
import { nodeName } from "../editor/validation/labels.ts";
import type { RunMonitor } from "./monitor.ts";
import { TONE_ICONS } from "./NodeRunMark.tsx";
import { KeepAsTest } from "./KeepAsTest.tsx";
import { countNodeRunStatuses, failedStepReasons, nodeRunTone, type NodeTone } from "./nodeRuns.ts";
import { OrchestrationTiming } from "./OrchestrationTiming.tsx";
import { RunStatusBadge } from "./RunStatusBadge.tsx";
import { nodeTimelineStatusText, pickSummaryText, runHistoryMetadataText, skippedText } from "./texts.ts";

const RELOAD_MS = 300;

/**
 * One class colours both the icon and the bar, since the bar is filled with the current text
 * colour. Tones without an entry keep the inherited colour.
 */
const INKS: Readonly<Partial<Record<NodeTone, string>>> = {
  done: "text-success-ink",
  active: "text-accent-ink",
  waiting: "text-warning-ink",
  failed: "text-danger-ink",
  timed_out: "text-danger-ink",
};

/** How many nodes stand how, the finished ones aside. */
function counters({ nodes }: OrchestrationRunDebugView, t: Translate) {
  // Gives pairs of a count and its label, zeros included; `Steps` drops the zeros and uses the
  // labels as React keys, so the labels have to differ.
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

/** Each step as a bar over the time of the run. */
function Steps({ view }: { readonly view: OrchestrationRunDebugView }) {
  const t = useTranslate();
  const { canvas } = useEditor();
  const { navigate } = useNavigation();
  const { run, nodes, definitionSnapshot } = view;
  // The bars are measured in milliseconds from here.
  const begin = Date.parse(run.startedAt);
  // A run without an end is measured up to its last update. The minimum of 1 avoids dividing by
  // zero when both times are the same.
  const total = Math.max(1, Date.parse(run.endedAt ?? run.updatedAt) - begin);
  // Names come from the definition stored with the run, not from the canvas, so they still fit
  // after the flow has been edited.
  const byId = new Map(definitionSnapshot.nodes.map((node) => [node.id, node]));
  // `toSorted` makes a copy. Sorting in place would reorder the array inside the view that the
  // monitor's store holds.
  const steps = nodes.toSorted((one, other) => Date.parse(one.startedAt) - Date.parse(other.startedAt));
  const shown = counters(view, t).filter(([count]) => count > 0);
  const outputs = run.outputs ?? {};
  // Without outputs this is `false`, which hides the result at the bottom.
  const summary = Object.keys(outputs).length > 0 && pickSummaryText(JSON.stringify(outputs));
  return (
    <>
      <p className="flex items-center gap-2 pb-2 text-sm text-muted">
        <RunStatusBadge status={run.status} />
        <OrchestrationTiming value={run} />
        {shown.map(([count, label]) => (
          <span key={label} title={label}>
            {label} {count}
          </span>
        ))}
      </p>
      <ol>
        {steps.map((step) => {
          // The tone takes the status of the run into account as well as the step, so the same
          // step can look different once the run's status changes.
          const { tone } = nodeRunTone(step, run.status);
          const node = byId.get(step.nodeId);
          // Start and end are fractions of the run. In a run of 8 seconds, a step from second 2 to
          // second 6 gets 0.25 and 0.75, so its bar begins at 25% and is 50% wide.
          const start = (Date.parse(step.startedAt) - begin) / total;
          // A step that hasn't ended reaches to the run's last update.
          const end = (Date.parse(step.endedAt ?? run.updatedAt) - begin) / total;
          // The bar's limits keep it in view: it begins at 99% at the latest, and `min-w-1` gives
          // even an instant step some width. An end beyond the run is cut, so 0.9 to 1.2 becomes
          // 10% wide, and an end before the start gives a width of 0 rather than a negative one.
          return (
            <li key={step.nodeId}>
              <button
                type="button"
                className="grid w-full grid-cols-[1rem_minmax(0,1fr)_auto] items-center gap-x-2 rounded-md px-1.5 py-1.5 text-left hover:bg-fill"
                onClick={() => canvas.select([step.nodeId])}
              >
                <span className={INKS[tone]} title={nodeTimelineStatusText(tone, t)}>
                  {decorativeIcon(TONE_ICONS[tone])}
                </span>
                <span className="truncate">{node && nodeName(node, t)}</span>
                <span className="text-sm text-muted">
                  <OrchestrationTiming value={step} />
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
            </li>
          );
        })}
      </ol>
      {failedStepReasons(view, t).map(({ nodeId, reason, modelHelp }) => {
        // If the snapshot doesn't hold the node, the reason stands without a name in front. The
        // button to the models appears when `modelHelp` is set.
        const node = byId.get(nodeId);
        return (
          <Alert
            key={nodeId}
            className="mt-3"
            action={
              modelHelp && (
                <Button size="compact" onClick={() => void navigate("/models")}>
                  {t("orchestration.run.modelSettings")}
                </Button>
              )
            }
          >
            {node && `${nodeName(node, t)}: `}
            {reason}
          </Alert>
        );
      })}
      {summary && (
        <div className="mt-3 border-t border-line pt-3">
          <ResultValueView value={summary} />
        </div>
      )}
    </>
  );
}

/**
 * The scope is the workspace's collection of runs and not a single flow, so runs of other flows
 * can cause a reload too.
 */
const runsOfOrchestration = (workspaceId: string) =>
  onScopeEvents(workspaceId, { type: "orchestration_run_collection", id: workspaceId }, undefined, RELOAD_MS);

function History({
  orchestrationId,
  monitor,
  locale,
}: {
  readonly orchestrationId: string;
  readonly monitor: RunMonitor;
  readonly locale: Locale;
}) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  const { id: workspaceId } = useWorkspace();
  const { orchestrations: api } = useWorkspaceBridge();
  // The whole view is part of the query key below, so another page is a query of its own.
  const [view, change] = usePagedView({ pageSize: 10 });
  const { page, pageSize } = view;
  // Picks just the id out of the store, which is enough to mark the row of the run that is shown.
  const shownId = useStore(monitor.store, ({ runId }) => runId);
  const history = useQuery({
    key: ["orchestrationRuns", "of", orchestrationId, view],
    // The two `undefined` fill the places of arguments that aren't used here, so that the locale
    // lands in the last one.
    load: () => api.loadProductRunPage(orchestrationId, page, pageSize, undefined, undefined, locale),
    keepPrevious: true,
    invalidateOn: [runsOfOrchestration(workspaceId)],
  });
  // `aria-current` becomes `undefined` instead of `false` on the other rows. React would write
  // "false" into the attribute, and the highlight, which asks whether the attribute is there,
  // would then match those rows as well. Page numbers appear once the runs exceed one page: with a
  // size of 10, at the 11th run.
  return (
    <AsyncView query={history}>
      {({ items, total }) =>
        total === 0 ? (
          <EmptyState
            icon={Play}
            title={t("orchestration.run.none")}
            description={t("orchestration.run.noneHint")}
          />
        ) : (
          <>
            <ul className="-mx-1.5">
              {items.map((run) => (
                <li key={run.id}>
                  <button
                    type="button"
                    aria-current={run.id === shownId || undefined}
                    className="grid w-full grid-cols-[minmax(0,1fr)_auto] gap-x-2 rounded-md px-1.5 py-2 text-left hover:bg-fill aria-[current]:bg-accent-soft"
                    onClick={() => monitor.follow(run.id)}
                  >
                    <span className="flex items-center gap-2 truncate">
                      <RunStatusBadge status={run.status} />
                      <span className="truncate">{nameOf(run.startedBy)}</span>
                    </span>
                    <span className="text-sm text-muted">
                      <RelativeTime value={run.startedAt} />
                    </span>
                    <span className="col-span-2 truncate text-sm text-muted">
                      {runHistoryMetadataText(run, locale, t)}
                    </span>
                  </button>
                </li>
              ))}
            </ul>
            {total > pageSize && <NumberedPagination {...{ page, pageSize, total }} onChange={change} />}
          </>
        )
      }
    </AsyncView>
  );
}

/** Beside the canvas: the steps of the run that is shown, and the runs before it. */
export function RunPanel({
  orchestrationId,
  monitor,
  canEdit,
}: {
  readonly orchestrationId: string;
  readonly monitor: RunMonitor;
  /**
   * Needed for keeping a run as a test, together with a `debugPolicy` on the view and a finished
   * status; the steps and the history are shown without it.
   */
  readonly canEdit: boolean;
}) {
  const [t, locale] = [useTranslate(), useLocale()];
  // While there is no view, the history stands alone and goes without its heading.
  const view = useStore(monitor.store, (state) => state.view);
  return (
    <div className="min-h-0 grow overflow-y-auto px-4 py-3">
      {view && (
        <div className="mb-4">
          <Steps view={view} />
          {canEdit && view.debugPolicy && isFinishedRunStatus(view.run.status) && <KeepAsTest view={view} />}
        </div>
      )}
      {view && <h3 className="mb-1 text-sm font-medium text-muted">{t("orchestration.run.history")}</h3>}
      <History orchestrationId={orchestrationId} monitor={monitor} locale={locale} />
    </div>
  );
}
