import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { createSignal } from "@corvane/product-ui/data/signal.ts";
import type { WorkbenchOrchestrations } from "@corvane/product-ui/workbench/orchestrations.ts";

const READ_AGAIN_MS = 2000;

/** Live events reach the main window only, so that runs are read again until they have ended. */
export function polledOrchestrations(own: WorkbenchOrchestrations): WorkbenchOrchestrations {
  const changes = createSignal<void>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Nobody listens any more once the conversation has been left. */
  const readAgain = () => {
    clearTimeout(timer);
    timer = setTimeout(() => changes.emit(), READ_AGAIN_MS);
  };
  return {
    ...own,
    async send(sessionId, message) {
      const receipt = await own.send(sessionId, message);
      changes.emit();
      return receipt;
    },
    async cancel(sessionId, runId) {
      await own.cancel(sessionId, runId);
      changes.emit();
    },
    async load(sessionId) {
      try {
        const launches = await own.load(sessionId);
        if (launches.some(({ run }) => run && !isFinishedRunStatus(run.status))) readAgain();
        return launches;
      } catch (failure) {
        // The runs go on while the connection is lost.
        if (isNetworkConnectionFailure(failure)) readAgain();
        throw failure;
      }
    },
    subscribe: (_sessionId, changed) => changes.subscribe(changed),
  };
}
