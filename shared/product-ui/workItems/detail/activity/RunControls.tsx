/*
 * Offers the one action that fits the state of a run: stopping it while it goes on, retrying it
 * once it has ended and a retry is allowed. Both go through the executions port as mutations that
 * refresh the runs on success, so the card changes when the new state has been read. A retry may
 * keep the place of the run or move it to the other one, and asks first if the earlier results
 * need a look.
 */
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import type {
  WorkExecutionLocation,
  WorkExecutionLocationOverride,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import RotateCcw from "lucide-react/icons/rotate-ccw";
import Square from "lucide-react/icons/square";
import { Button } from "../../../components/buttons/Button.tsx";
import { ActionMenu } from "../../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../../components/overlays/useConfirm.tsx";
import type { ErrorTable } from "../../../data/errorMessage.ts";
import { useMutation } from "../../../data/useMutation.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { LOCATION_ICONS } from "../LocationPicker.tsx";
import { useWorkItemPorts } from "../ports.ts";
import { useDetailScope } from "../scope.ts";
import type { Run } from "./executionFeed.ts";

/**
 * Maps the codes that a refused retry carries to translation keys. Several codes share one text,
 * and a code that isn't listed gets the fallback.
 */
const RETRY_ERRORS: ErrorTable = {
  DESKTOP_HOST_SUPERVISOR_NOT_READY: "work.errors.runtimeNotReady",
  DESKTOP_RUNTIME_IDENTITY_NOT_READY: "work.errors.runtimeNotReady",
  EXECUTION_ORIGIN_ASSERTION_REQUIRED: "work.errors.runtimeNotReady",
  EXECUTION_RETRY_FORBIDDEN: "work.notice.forbidden",
  WORKER_NOT_FOUND: "agents.notice.unavailable",
  WORK_ACTIVE_EXECUTION: "work.notice.activeExecution",
  WORK_CLOUD_SANDBOX_UNAVAILABLE: "work.errors.sandboxUnavailable",
  WORK_PROJECT_ARCHIVED: "work.errors.projectArchived",
  fallback: "work.execution.retryFailed",
};

/**
 * Also used by RunCard for its cloud badge and for the cause of a failure, so a change here
 * reaches those too.
 */
export const runsInCloud = ({ executionBackend }: Run): boolean => executionBackend === "CLOUD_SANDBOX";

export function RunControls({ run }: { readonly run: Run }) {
  const [t, confirm] = [useTranslate(), useConfirm()];
  const { executions, isCloudAvailable } = useWorkItemPorts();
  const { runs } = useDetailScope();
  const stop = useMutation(() => executions.cancel(run.id, t("work.execution.stopReason")), {
    errors: { fallback: "work.execution.stopFailed" },
    onSuccess: runs.refresh,
  });
  // The two ways to retry differ only in the override: INHERIT from the button, a named location
  // from the menu. They share one mutation, so either of them makes the button busy.
  const retry = useMutation(
    async (override: WorkExecutionLocationOverride) => {
      // Goes to the port as well as to the dialog, so the service is told that the viewer has
      // confirmed the look at the results.
      const needsReview = run.failureOperatorAction === "REVIEW_RESULTS";
      const question = {
        title: t("work.execution.reviewTitle"),
        description: t("work.execution.reviewDescription"),
      };
      // Saying no ends the mutation without a throw, so it raises no error message, and no retry
      // is requested.
      if (needsReview && !(await confirm({ ...question, confirmLabel: t("common.retry") }))) return;
      const result = await executions.retry(run.id, t("work.execution.retryReason"), override, needsReview);
      // The port reports a refusal as a value. Throwing its code turns it into a failed mutation,
      // whose text comes from RETRY_ERRORS; without the throw a refusal would pass for success.
      if (!result.ok) throw new Error(result.code);
    },
    { errors: RETRY_ERRORS, onSuccess: runs.refresh },
  );

  if (!isTerminalExecutionState(run.state)) {
    return (
      <Button
        size="compact"
        icon={Square}
        busy={stop.isPending}
        className="[&_svg]:size-3"
        onClick={() => stop.mutate()}
      >
        {t("work.execution.stop")}
      </Button>
    );
  }
  // Comes after the check for a run that still goes on, so this only hides the retry of ended runs
  // and never the stop button.
  if (!run.retryAllowed) return undefined;
  // There are two places, so the other one is offered: a cloud run can go to LOCAL_RUNTIME, any
  // other to CLOUD_SANDBOX. The menu needs an available cloud unless the run was in the cloud
  // already, as the way back to the local runtime doesn't depend on it.
  const elsewhere: WorkExecutionLocation = runsInCloud(run) ? "LOCAL_RUNTIME" : "CLOUD_SANDBOX";
  return (
    <>
      <Button
        size="compact"
        icon={RotateCcw}
        busy={retry.isPending}
        className="[&_svg]:size-3.5"
        onClick={() => retry.mutate("INHERIT")}
      >
        {t("common.retry")}
      </Button>
      {(isCloudAvailable || runsInCloud(run)) && (
        <ActionMenu label={t("work.execution.retryElsewhere")}>
          <DropdownMenuItem icon={LOCATION_ICONS[elsewhere]} onSelect={() => retry.mutate(elsewhere)}>
            {t("work.execution.retryAt", { location: t(`work.execution.location.${elsewhere}`) })}
          </DropdownMenuItem>
        </ActionMenu>
      )}
    </>
  );
}
