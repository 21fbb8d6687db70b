/*
 * Lists the waiting runs that the viewer has requested as alerts, with a button that scrolls to
 * the card of the run. It reads the same runs.store as the cards, so an alert goes away when its
 * run stops waiting.
 */
import { isWaitingExecutionState } from "@corvane/client-sdk/executions/status.ts";
import { Button } from "../../../components/buttons/Button.tsx";
import { Alert } from "../../../components/feedback/Alert.tsx";
import { useStore } from "../../../data/store.ts";
import { ExecutionStateBadge } from "../../../executions/ExecutionStateBadge.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useDetailScope } from "../scope.ts";

/** Says at the top of the page which runs wait for the viewer, and leads there. */
export function WaitingRuns() {
  const t = useTranslate();
  const { runs, references, viewerId } = useDetailScope();
  const executions = useStore(runs.store, (state) => state.executions);
  // Both conditions must hold: a run that waits for somebody else isn't shown. If none is left,
  // the empty array renders nothing. The id passed to scrollToReference is the one RunCard puts in
  // data-reference.
  return executions
    .filter(({ state, requesterId }) => isWaitingExecutionState(state) && requesterId === viewerId)
    .map(({ id, state, waitsForModel, awaySince, omissions, workerName }) => (
      <Alert
        key={id}
        tone="warning"
        action={
          <Button size="compact" onClick={() => references.scrollToReference(id)}>
            {t("work.detail.respond")}
          </Button>
        }
      >
        <span className="flex items-center gap-2">
          <span className="truncate font-medium">{workerName}</span>
          <ExecutionStateBadge {...{ state, waitsForModel, awaySince, omissions }} />
        </span>
      </Alert>
    ));
}
