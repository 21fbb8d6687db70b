/*
 * Shows the orchestrations a conversation has started, a few inline and the rest in a sheet that
 * loads page by page. Both lists render the same Launch row, which shows progress and result and
 * can cancel a run or open its details. Each list has its own query, and both are invalidated by
 * the same subscription for the session, so changes to a run reach the rows from there rather than
 * through the row's own state.
 */
import { isFinishedRunStatus, runExecutionState } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { WorkbenchOrchestrationLaunch } from "@corvane/client-sdk/orchestrations/launches.ts";
import ListTree from "lucide-react/icons/list-tree";
import Square from "lucide-react/icons/square";
import Workflow from "lucide-react/icons/workflow";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useCursorQuery, useQuery } from "../../data/useQuery.ts";
import { OrchestrationStateBadge } from "../../executions/ExecutionStateBadge.tsx";
import { Omissions } from "../../executions/Omissions.tsx";
import { ResultValueView } from "../../executions/ResultValueView.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { OrchestrationRunDetails } from "../../orchestrations/runs/lazyRunDetails.ts";
import type { WorkbenchOrchestrations } from "../orchestrations.ts";
import { useScreen, useScreenState } from "../state/screen.ts";

/**
 * How many rows appear inline; the button for the full list shows only when there are more than
 * this.
 */
const SHOWN = 3;
/**
 * How many launches the sheet asks for at a time.
 */
const PAGE_SIZE = 20;

interface LaunchProps {
  readonly launch: WorkbenchOrchestrationLaunch;
  readonly sessionId: string;
  readonly orchestrations: WorkbenchOrchestrations;
}

/**
 * The run may be missing from a launch. The row then shows just the name and prompt, with no
 * progress, state or cancel button, but the details can still be opened by runId.
 */
function Launch({ launch, sessionId, orchestrations }: LaunchProps) {
  const t = useTranslate();
  const { orchestrationName, prompt, runId, run } = launch;
  const [isOpen, setOpen] = useState(false);
  // Nothing is refetched here after cancelling. The row changes once the parent's subscription
  // invalidates its query, and the cancel button goes when the run's status counts as finished.
  const cancel = useMutation(() => orchestrations.cancel(sessionId, runId));
  // Shown only when truthy, and the box around it collapses when neither a result nor omissions
  // are rendered.
  const result = run?.outputPayload;
  return (
    <li className="flex items-start gap-2 rounded-lg border border-line bg-surface px-3 py-1.5">
      <details className="min-w-0 grow">
        <summary className="flex min-h-7 cursor-pointer items-center gap-2">
          <Workflow aria-hidden="true" className="size-4 shrink-0 text-muted" />
          <span className="min-w-0 grow truncate">
            <span>{orchestrationName}</span>
            <span className="ml-2 text-sm text-muted">{prompt}</span>
          </span>
          {run && (
            <>
              <span className="text-sm text-muted tabular-nums">
                {run.completedNodeCount}/{run.nodeCount}
              </span>
              <OrchestrationStateBadge state={run.executionState ?? runExecutionState(run.status)} />
            </>
          )}
        </summary>
        <div className="max-h-64 overflow-y-auto py-1.5 empty:hidden" tabIndex={0}>
          {result && <ResultValueView value={result} />}
          <Omissions omissions={run?.omissions} />
        </div>
      </details>
      {run && !isFinishedRunStatus(run.status) && (
        <IconButton
          size="compact"
          icon={Square}
          label={t("common.cancel")}
          busy={cancel.isPending}
          onClick={() => cancel.mutate()}
        />
      )}
      <IconButton
        size="compact"
        icon={ListTree}
        label={t("orchestration.run.details")}
        onClick={() => setOpen(true)}
      />
      {isOpen && <OrchestrationRunDetails runId={runId} onClose={() => setOpen(false)} />}
    </li>
  );
}

/**
 * What both lists need; the launch itself is added for each row.
 */
type LaunchesProps = Omit<LaunchProps, "launch">;

/** All that the conversation has started, the latest first. */
function AllLaunches({
  sessionId,
  orchestrations,
  onClose,
}: LaunchesProps & { readonly onClose: () => void }) {
  const t = useTranslate();
  // The key extends the inline list's key with "all", because the two queries hold data of
  // different shapes and must not share a cache entry.
  const launches = useCursorQuery<WorkbenchOrchestrationLaunch, number>({
    key: ["workbench", "orchestrations", sessionId, "all"],
    // The first call has no cursor and so asks for the latest page.
    async load(beforeSequence) {
      const { items, hasEarlier } = await orchestrations.history(sessionId, {
        limit: PAGE_SIZE,
        beforeSequence,
      });
      // Pages arrive with the earliest launch first and are turned round for display. If a page
      // holds sequences 21 to 40, the sheet shows 40 down to 21 and the next page is asked for
      // before 21. toReversed makes a copy, so items[0] is still the earliest; reversing in place
      // would make 40 the cursor and load the same launches again. An undefined cursor, also the
      // outcome of an empty page, ends the paging.
      return { items: items.toReversed(), nextCursor: hasEarlier ? items[0]?.sequence : undefined };
    },
    invalidateOn: [(invalidate) => orchestrations.subscribe(sessionId, invalidate)],
  });
  return (
    <Sheet title={t("desktop.workbench.allRuns")} onClose={onClose}>
      <AsyncView query={launches}>
        {(all) => (
          <ul className="grid gap-1.5">
            {all.map((launch) => (
              <Launch key={launch.runId} {...{ launch, sessionId, orchestrations }} />
            ))}
          </ul>
        )}
      </AsyncView>
      <LoadMore query={launches} />
    </Sheet>
  );
}

function Launches({ sessionId, orchestrations }: LaunchesProps) {
  const t = useTranslate();
  const [isAllOpen, setAllOpen] = useState(false);
  const launches = useQuery({
    key: ["workbench", "orchestrations", sessionId],
    // The order is taken as it comes: the inline list cuts off the first entries without sorting,
    // so load has to put the ones to show in front.
    load: () => orchestrations.load(sessionId),
    invalidateOn: [(invalidate) => orchestrations.subscribe(sessionId, invalidate)],
  });
  // Covers loading, failure without data and an empty list alike: the conversation shows nothing
  // in its place.
  if (!launches.data?.length) return undefined;
  return (
    <>
      <ul aria-label={t("quickActions.orchestrations")} className="grid gap-1.5">
        {launches.data.slice(0, SHOWN).map((launch) => (
          <Launch key={launch.runId} {...{ launch, sessionId, orchestrations }} />
        ))}
      </ul>
      {launches.data.length > SHOWN && (
        <TextButton className="self-start text-sm" onClick={() => setAllOpen(true)}>
          {t("desktop.workbench.allRuns")}
        </TextButton>
      )}
      {isAllOpen && (
        <AllLaunches
          sessionId={sessionId}
          orchestrations={orchestrations}
          onClose={() => setAllOpen(false)}
        />
      )}
    </>
  );
}

/** The orchestrations that the conversation has started last. */
export function OrchestrationLaunches() {
  const { orchestrations } = useScreen().props.actions;
  const sessionId = useScreenState((state) => state.selectedId);
  // The key remounts the list when another session is selected, which closes an open sheet instead
  // of carrying it over to the next conversation.
  return orchestrations && sessionId ? (
    <Launches key={sessionId} sessionId={sessionId} orchestrations={orchestrations} />
  ) : undefined;
}
