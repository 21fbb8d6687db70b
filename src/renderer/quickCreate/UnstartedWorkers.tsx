/*
 * Lists the given workers that still wait on this item, each with its own start button. The
 * preparation says who is unstarted, and the live executions in the detail scope remove those
 * already running. A start goes through the preparation hook and then invalidates the item's
 * detail.
 */
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import { quickCreateErrorKey } from "@corvane/client-sdk/quickCreate/errorKeys.ts";
import { TextButton } from "@corvane/product-ui/components/buttons/TextButton.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useStore } from "@corvane/product-ui/data/store.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { UnstartedWorkersProps } from "@corvane/product-ui/workItems/detail/ports.ts";
import { useDetailScope } from "@corvane/product-ui/workItems/detail/scope.ts";
import { useId } from "react";
import { useExecutionPreparation } from "./useExecutionPreparation.ts";

/** Those of the workers that have not begun, each with a button. Some are only there to answer comments. */
export function UnstartedWorkers({ workerIds, version }: UnstartedWorkersProps) {
  const t = useTranslate();
  // Prefixes the element ids, so aria-describedby still finds the right text if the component is
  // on the page twice.
  const id = useId();
  const { workItemId, runs } = useDetailScope();
  const executions = useStore(runs.store, (state) => state.executions);
  const { preparation, start } = useExecutionPreparation(workItemId, version);
  // Starts may overlap; a button is disabled only while its own creation key is pending, so the
  // others stay usable.
  const starting = useMutation((creationKey: string) => start(creationKey), {
    invalidates: [["workItems", "detail", workItemId]],
    errors: (failure) => t(quickCreateErrorKey(failure)),
    concurrent: true,
  });
  // What a comment has just started stands there before the item is read again.
  const isAtWork = (id: string) =>
    executions.some(({ workerId, state }) => workerId === id && !isTerminalExecutionState(state));
  // Until the preparation is loaded this is undefined, which React renders as nothing.
  return preparation?.unstarted
    ?.filter(({ assignee: { id: workerId } }) => workerIds.includes(workerId) && !isAtWork(workerId))
    .map(({ creationKey, assigneeName }) => (
      <p key={creationKey} className="px-2 pt-0.5 pb-1 text-sm text-muted">
        <span id={`${id}${creationKey}`}>{t("work.preparation.title", { name: assigneeName })}</span>{" "}
        <TextButton
          aria-describedby={`${id}${creationKey}`}
          disabled={starting.pendingInputs.includes(creationKey)}
          onClick={() => starting.mutate(creationKey)}
        >
          {t("work.preparation.start")}
        </TextButton>
      </p>
    ));
}
