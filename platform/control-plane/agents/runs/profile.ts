import { parameterInstructions } from "@corvane/client-sdk/agents/parameters.ts";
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

/** What it is told wherever it works. */
export const workerInstructions = (worker: Worker): string =>
  [
    worker.workerKind === "DIGITAL_EMPLOYEE" && describeRole(worker),
    worker.configuration.instructions,
    parameterInstructions(worker.workerKind, worker.configuration.parameters),
  ]
    .filter(Boolean)
    .join("\n\n");

/** The workspace's default model when it has none. */
export function ownModelOf(plane: ControlPlane, member: Member, worker: Worker) {
  const { model, thinkingLevel } = worker.configuration;
  const offering = model === undefined ? undefined : requireOffering(plane, member, worker);
  return {
    model: offering && { provider: offering.configuration.provider, model: offering.name },
    reasoningEffort: thinkingLevel?.toLowerCase(),
  };
}

/** What it works with. */
export function equipmentOf(plane: ControlPlane, worker: Worker) {
  const { toolServerReferences, environmentReferences, variableAuthors } = worker.configuration;
  return {
    skillIds: enabledSkillIds(plane, worker),
    mcpServerIds: toolServerReferences,
    variables: { environmentReferences, variableAuthors },
  };
}

/** With `ownModel` false the caller supplies the model, and the worker's may be gone. */
export function profileOf(
  plane: ControlPlane,
  member: Member,
  worker: Worker,
  ownModel = true,
): WorkerProfile {
  const {
    provider,
    thinkingLevel,
    concurrencyLimit,
    model: _model,
    // Its equipment.
    toolServerReferences: _servers,
    environmentReferences: _variables,
    variableAuthors: _authors,
    // Among what it is told.
    instructions: _instructions,
    parameters: _parameters,
    // For people who look for a worker.
    description: _description,
    // Whoever starts its work chooses the computer.
    runtimeId: _runtimeId,
    ...unread
  } = worker.configuration;
  // No form may offer what no run reads.
  unread satisfies Record<string, never>;
  if (provider !== "CV_AGENT") throw new ApiError(422, "WORKER_REQUESTER_RUNTIME_POLICY_VIOLATION");
  return {
    id: worker.id,
    name: worker.name,
    kind: worker.workerKind,
    version: worker.version,
    instructions: workerInstructions(worker),
    ...(ownModel ? ownModelOf(plane, member, worker) : { reasoningEffort: thinkingLevel?.toLowerCase() }),
    ...equipmentOf(plane, worker),
    concurrencyLimit,
    maxDurationMs: worker.budget?.latencyBudgetMillis,
  };
}
