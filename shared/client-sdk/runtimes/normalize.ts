import * as z from "zod/mini";
import { isTerminalExecutionState, type ExecutionRecord } from "../executions/records.ts";
import { parse } from "../validation/parse.ts";
import { count, uuid } from "../validation/schemas.ts";
import { isRecord } from "../validation/values.ts";
import {
  RUNTIME_VISIBILITIES,
  type RuntimeAgent,
  type RuntimeUsage,
  type RuntimeView,
  type ServingAgent,
} from "./records.ts";

const RESPONSE_INVALID = "DESKTOP_RUNTIME_RESPONSE_INVALID";

// Usage and agents only decorate a runtime, so a bad field of theirs falls back to a default.
const record = (value: unknown) => (isRecord(value) ? value : {});
const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
const text = (value: unknown) => (typeof value === "string" ? value : "");
const amount = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : 0;

const runtimeSchema = z.lazy(() =>
  z.object({
    id: uuid,
    tenantId: z.string(),
    workspaceId: z.string(),
    ownerActorId: z.string(),
    name: z.string(),
    remark: z.string(),
    visibility: z.enum(RUNTIME_VISIBILITIES),
    runnerVersion: z.string(),
    updateState: z.string(),
    status: z.string(),
    totalSlots: count,
    availableSlots: count,
    activeExecutions: z._default(count, 0),
    version: count,
    updatedAt: z.string(),
    allowedActions: z.array(z.string()),
  }),
);

export const normalizeRuntimeView = (value: unknown): RuntimeView =>
  parse(runtimeSchema, value, RESPONSE_INVALID);

export const normalizeRuntimeViews = (value: unknown): RuntimeView[] =>
  parse(z.array(runtimeSchema), value, RESPONSE_INVALID);

const costFields = (usage: Readonly<Record<string, unknown>>) => ({
  elapsedMillis: amount(usage["elapsedMillis"]),
  cost: amount(usage["cost"]),
  currency: text(usage["currency"]) || "USD",
  unpricedTokens: amount(usage["unpricedTokens"]),
  costComplete: usage["costComplete"] !== false,
});

export function normalizeRuntimeUsage(
  value: unknown,
  runtimeId: string,
  from: string,
  to: string,
): RuntimeUsage {
  const usage = record(value);
  return {
    runtimeId: text(usage["runtimeId"]) || runtimeId,
    totalTokens: amount(usage["totalTokens"]),
    ...costFields(usage),
    from,
    to,
    unpricedModels: list(usage["unpricedModels"]).map(text).filter(Boolean),
    toolHours: list(usage["toolHours"])
      .map(record)
      .map((hour) => ({
        localDate: text(hour["localDate"]),
        localHour: amount(hour["localHour"]),
        offset: text(hour["offset"]),
        provider: text(hour["provider"]),
        model: text(hour["model"]),
        inputTokens: amount(hour["inputTokens"]),
        outputTokens: amount(hour["outputTokens"]),
        cacheReadTokens: amount(hour["cacheReadTokens"]),
        cacheWriteTokens: amount(hour["cacheWriteTokens"]),
        cacheSavings: amount(hour["cacheSavings"]),
        ...costFields(hour),
      })),
  };
}

/** The active agents that are bound to a runtime. */
export const normalizeRuntimeAgents = (value: unknown): RuntimeAgent[] =>
  list(value)
    .map(record)
    .flatMap((agent) => {
      const configured = (key: string) => text(record(agent["configuration"])[key]) || text(agent[key]);
      const [id, runtimeId, provider] = [text(agent["id"]), configured("runtimeId"), configured("provider")];
      if (!id || !runtimeId || agent["lifecycle"] === "ARCHIVED") return [];
      return {
        id,
        name: text(agent["name"]),
        workerKind: agent["workerKind"] === "DIGITAL_EMPLOYEE" ? "DIGITAL_EMPLOYEE" : "AGENT",
        onlineState: text(agent["onlineState"]) || "OFFLINE",
        activeExecutions: amount(agent["activeExecutions"]),
        runtimeId,
        ...(provider && { provider }),
      };
    });

export function runtimeOwnerDisplayNames(
  runtimes: readonly RuntimeView[],
  members: unknown,
): Record<string, string> {
  const names = new Map(
    list(members)
      .map(record)
      .map((member) => [member["actorId"], text(member["displayName"]).trim()]),
  );
  return Object.fromEntries(runtimes.map(({ ownerActorId: id }) => [id, names.get(id) || id.slice(0, 8)]));
}

/** Those bound to the runtime and those that have run on it, the busiest first. */
export function runtimeServingAgents(
  agents: readonly RuntimeAgent[],
  executions: readonly ExecutionRecord[],
  workspaceId: string,
  runtimeId: string,
): ServingAgent[] {
  const serving = new Map<string, ServingAgent>();
  for (const { id, name, workerKind } of agents.filter((agent) => agent.runtimeId === runtimeId)) {
    serving.set(id, { id, name, workerKind, activeExecutions: 0 });
  }
  for (const execution of executions) {
    if (execution.workspaceId !== workspaceId || execution.runtimeId !== runtimeId) continue;
    const { workerId: id, workerName: name, workerKind, state } = execution;
    const known = serving.get(id) ?? { id, name, workerKind, activeExecutions: 0 };
    serving.set(id, {
      ...known,
      activeExecutions: known.activeExecutions + Number(!isTerminalExecutionState(state)),
    });
  }
  return [...serving.values()].toSorted((one, other) => other.activeExecutions - one.activeExecutions);
}
