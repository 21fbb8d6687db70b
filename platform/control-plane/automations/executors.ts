import { isDeepStrictEqual } from "node:util";
import { extractAutomationProfile } from "@corvane/client-sdk/automations/profile.ts";
import type { AutomationExecutor } from "@corvane/client-sdk/automations/records.ts";
import {
  AUTOMATION_EXECUTOR_KINDS,
  type AutomationExecutorKind,
} from "@corvane/client-sdk/automations/definition.ts";
import type { OfferedConnectorUse } from "@corvane/client-sdk/connectors/agreedUse.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { agentDirectory, squadAccess, squadProfiles } from "../agents/services.ts";
import type { WorkerProfile } from "../executions/services.ts";
import { offeredConnectorUse } from "../mcpServers/services.ts";
import { modelLabels } from "../models/labels.ts";
import { listOfferings, mayUse } from "../models/offerings.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requireLauncher } from "../orchestrations/services.ts";
import { workSquads } from "../workItems/services.ts";
import { executorTable, type Definition, type StoredAutomation } from "./store.ts";

/** Throws unless the caller may have it work for them now. */
export function requireExecutor(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  kind: AutomationExecutorKind,
  id: string,
): AutomationExecutor {
  if (kind === "ORCHESTRATION") {
    const launcher = requireLauncher(plane);
    launcher.entryForm(caller, id);
    const name = launcher.list(caller).find((each) => each.id === id)?.name ?? "";
    return { kind, id, source: kind, name };
  }
  if (kind === "SQUAD") {
    const [squadOf] = plane.services(workSquads);
    if (!squadOf) throw new ApiError(404, "SQUAD_NOT_FOUND");
    return { kind, id, source: kind, name: squadOf(caller, id).name };
  }
  const own = executorTable.find(plane, caller, id);
  if (own?.ownerId === caller.actorId)
    return { kind, id, source: "AUTOMATION", name: plainModelName(own.modelId) };
  const { workerKind, name } = plane.service(agentDirectory).require(caller, id, "USE");
  return { kind, id, source: workerKind, name };
}

/** Its present name, as far as the caller may see it. */
export function presentExecutor(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { executor, createdBy, description }: StoredAutomation,
): AutomationExecutor {
  const { kind, id, source } = executor;
  const nameOf = () => {
    if (source === "AUTOMATION" && createdBy === caller.actorId) {
      const { modelProvider = "", modelId } = extractAutomationProfile(description) ?? {};
      return modelId && modelLabels(plane, caller)(modelProvider, modelId).name;
    }
    if (source === "SQUAD")
      return plane
        .services(squadAccess)[0]
        ?.list(caller)
        .find((squad) => squad.id === id)?.name;
    if (source === "ORCHESTRATION")
      return requireLauncher(plane)
        .list(caller)
        .find((each) => each.id === id)?.name;
    if (source !== "AGENT" && source !== "DIGITAL_EMPLOYEE") return undefined;
    const worker = plane.service(agentDirectory).find(caller, id);
    return worker?.allowedActions.includes("VIEW") ? worker.name : undefined;
  };
  return { kind, id, source, name: nameOf() ?? (createdBy === caller.actorId ? executor.name : "") };
}

export interface AssignedWorker {
  readonly profile: WorkerProfile;
  /** What a squad tells it about its part. */
  readonly briefing?: string;
  /** Starts once the one before it has finished. */
  readonly waits?: boolean;
}

/**
 * The model that the automation names now, or else the one that it began with. Once that is gone, the workspace's default
 * does the work, as in conversations: administrators replace models without seeing their members' automations.
 */
export function modelProfile(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { title, description, executor }: Definition,
): WorkerProfile {
  const { id, version, modelProvider, modelId } = executorTable.get(plane, caller, executor.id);
  const named = extractAutomationProfile(description);
  const chosen =
    named?.modelProvider && named.modelId
      ? { provider: named.modelProvider, model: named.modelId }
      : { provider: modelProvider, model: modelId };
  const usable = listOfferings(plane, caller, "CHAT")
    .filter((each) => mayUse(each, caller))
    .map(({ configuration, name }) => ({ provider: configuration.provider, model: name }));
  const model = usable.find((each) => isDeepStrictEqual(each, chosen)) ?? usable[0] ?? chosen;
  return { id, name: title, kind: "AGENT", version, instructions: "", model };
}

/** For runs without a work item, which otherwise would find out. */
export function assignedWorkers(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  definition: Definition,
): AssignedWorker[] {
  const { executor, title } = definition;
  const directory = plane.service(agentDirectory);
  if (executor.source === "AUTOMATION") return [{ profile: modelProfile(plane, caller, definition) }];
  if (executor.source !== "SQUAD") return [{ profile: directory.profile(caller, executor.id) }];
  const [squadOf] = plane.services(workSquads);
  if (!squadOf) throw new ApiError(404, "SQUAD_NOT_FOUND");
  const { instructions, members, inSequence } = squadOf(caller, executor.id, title);
  return members.map(({ workerId, role }) => ({
    profile: directory.delegatedProfile(caller, workerId),
    briefing: [instructions, role].filter(Boolean).join("\n\n"),
    waits: inSequence,
  }));
}

/** Everybody who may work for it: a run's text chooses among a squad's members. */
function possibleWorkers(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { source, id }: AutomationExecutor,
): WorkerProfile[] {
  switch (source) {
    case "AUTOMATION":
      return [];
    case "ORCHESTRATION":
      return requireLauncher(plane).unattendedWorkers(caller, id);
    case "SQUAD":
      return squadProfiles(plane, caller, id);
    case "AGENT":
    case "DIGITAL_EMPLOYEE":
      return [plane.service(agentDirectory).profile(caller, id)];
  }
}

export const listConnectorUse = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  kind: string,
  id: string,
): OfferedConnectorUse[] =>
  isOneOf(kind, AUTOMATION_EXECUTOR_KINDS)
    ? offeredConnectorUse(
        plane,
        caller,
        possibleWorkers(plane, caller, requireExecutor(plane, caller, kind, id)),
      )
    : [];
