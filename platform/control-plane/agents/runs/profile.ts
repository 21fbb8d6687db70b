import type { WorkerProfile } from "../../executions/services.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import type { Member } from "../services.ts";
import type { Worker } from "../store.ts";
import { enabledSkillIds } from "../views.ts";
import { requireOffering } from "../workerModels.ts";

export const describeRole = ({ name, roleTitle, responsibilities }: Worker): string =>
  [
    `You are ${name}, a digital employee${roleTitle && ` in the role of ${roleTitle}`}.`,
    responsibilities && `Your responsibilities:\n${responsibilities}`,
  ]
    .filter(Boolean)
    .join("\n");

/** With `ownModel` false the caller supplies the model, and the worker's may be gone. */
export function profileOf(
  plane: ControlPlane,
  member: Member,
  worker: Worker,
  ownModel = true,
): WorkerProfile {
  const { provider, model, instructions, thinkingLevel, toolServerReferences, concurrencyLimit } =
    worker.configuration;
  if (provider !== "CV_AGENT") throw new ApiError(422, "WORKER_REQUESTER_RUNTIME_POLICY_VIOLATION");
  const offering = ownModel && model !== undefined ? requireOffering(plane, member, worker) : undefined;
  const role = worker.workerKind === "DIGITAL_EMPLOYEE" ? describeRole(worker) : "";
  return {
    id: worker.id,
    name: worker.name,
    kind: worker.workerKind,
    version: worker.version,
    instructions: [role, instructions].filter(Boolean).join("\n\n"),
    model: offering && { provider: offering.configuration.provider, model: offering.name },
    reasoningEffort: thinkingLevel?.toLowerCase(),
    skillIds: enabledSkillIds(plane, worker),
    mcpServerIds: toolServerReferences,
    concurrencyLimit,
    maxDurationMs: worker.budget?.latencyBudgetMillis,
  };
}
