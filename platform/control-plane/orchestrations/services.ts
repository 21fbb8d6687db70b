import type { OrchestrationEntryInput } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import type { OrchestrationEntryForm } from "@corvane/client-sdk/orchestrations/entryForm.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

export interface OrchestrationStart {
  readonly orchestrationId: string;
  readonly entryInput: OrchestrationEntryInput;
  /** The files that `bodyFileReferences` counts. */
  readonly fileIds: readonly string[];
  /** What asked for the run, such as a message in a chat. */
  readonly source: {
    readonly type: "GROUP_CHAT" | "TASK_COMMENT" | "WORK_ITEM" | "TRIGGER_DELIVERY";
    readonly id: string;
  };
}

/** How other domains start orchestrations. Both methods check whether the caller may. */
export interface OrchestrationLauncher {
  entryForm(caller: WorkspaceCaller, orchestrationId: string): OrchestrationEntryForm;
  /** Call it inside the transaction of the write that asks for the run. */
  start(caller: WorkspaceCaller, start: OrchestrationStart): { readonly runId: string };
}

/** Provided by the module that runs orchestrations. */
export const orchestrationLauncher = serviceKey<OrchestrationLauncher>("orchestration launcher");

export const orchestrationNotFound = () => new ApiError(422, "ORCHESTRATION_DEFINITION_NOT_FOUND");

/** Without a module that runs orchestrations there are none to be found. */
export function requireLauncher(plane: ControlPlane): OrchestrationLauncher {
  const [launcher] = plane.services(orchestrationLauncher);
  if (!launcher) throw orchestrationNotFound();
  return launcher;
}
