/*
 * Derives what an agent runtime can run from the extensions in its declared capabilities. Bad
 * values are never refused here: an unusable mode list gives the defaults, and an unusable graph
 * or goal part is left out. The mode list is settled first, because GRAPH may stay in it only with
 * usable graph limits.
 */
import { isOneOf, isRecord, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { RuntimeCapabilities } from "@corvane/client-sdk/workbench/agent.ts";
import { workbenchRunModes, type WorkbenchRunMode } from "@corvane/client-sdk/workbench/sessions.ts";
import { corvaneExtensions } from "./extensions.ts";

export const defaultRuntimeCapabilities: RuntimeCapabilities = {
  supportedRunModes: ["DEFAULT", "PLAN", "GOAL"],
};

/**
 * With Infinity as the maximum, the safe-integer check is the only upper bound.
 */
const isFrom1To = (maximum: number, value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= maximum;

/**
 * One unknown mode fails the whole list. An empty list passes, so a runtime can declare that it
 * has no modes.
 */
const isRunModeList = (value: unknown): value is WorkbenchRunMode[] =>
  Array.isArray(value) && value.every((mode) => isOneOf(mode, workbenchRunModes));

function parseGraph(value: unknown): RuntimeCapabilities["graph"] {
  if (!isRecord(value)) return undefined;
  const { maxParallelNodes, maxNodes } = value;
  // Both limits must hold: 3 and 24 pass, while 4 and 24 lose the whole graph.
  return isFrom1To(3, maxParallelNodes) && isFrom1To(24, maxNodes)
    ? { maxParallelNodes, maxNodes }
    : undefined;
}

function parseGoalRuntime(value: unknown): RuntimeCapabilities["goalRuntime"] {
  if (!isRecord(value)) return undefined;
  const { version, persisted, automaticContinuation, tokenBudget } = value;
  if (!isFrom1To(Infinity, version) || typeof persisted !== "boolean") return undefined;
  if (typeof automaticContinuation !== "boolean" || typeof tokenBudget !== "boolean") return undefined;
  return { version, persisted, automaticContinuation, tokenBudget };
}

/** What the agent runtime can run. One that says nothing usable of it can do the usual. */
export function parseRuntimeCapabilities(agentCapabilities: ValueRecord): RuntimeCapabilities {
  const extensions = corvaneExtensions(agentCapabilities["_meta"]);
  const { supportedRunModes } = extensions;
  if (!isRunModeList(supportedRunModes)) return defaultRuntimeCapabilities;
  // A Set keeps first occurrences in order: GRAPH, DEFAULT, GRAPH becomes GRAPH, DEFAULT.
  const modes = [...new Set(supportedRunModes)];
  const graph = parseGraph(extensions["graph"]);
  if (modes.includes("GRAPH") && !graph) {
    return { supportedRunModes: modes.filter((mode) => mode !== "GRAPH") };
  }
  return present({
    supportedRunModes: modes,
    graph,
    goalRuntime: parseGoalRuntime(extensions["goalRuntime"]),
  });
}
