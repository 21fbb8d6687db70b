/*
 * Turns what a worker's forms hold into the mutation that the agents API accepts. The forms keep
 * environment references and parameters as rows of pairs, so that half-typed or repeated keys can
 * exist while editing; `mutationOf` checks the rows and turns them into text. `updateWorker` lays
 * a change over `draftOf` the stored worker and sends the result with a version.
 */
import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import { DEFAULT_AGENT_CONCURRENCY_LIMIT } from "@corvane/client-sdk/agents/limits.ts";
import {
  environmentKeyPattern,
  maskedSecretReference,
  namesSecret,
  secretReferencePattern,
  type Agent,
  type WorkerKind,
} from "@corvane/client-sdk/agents/workers.ts";
import type { AgentsApi } from "../api.ts";

export type Pair = readonly [key: string, value: string];

/** A worker as its forms hold it. */
export type WorkerDraft = Omit<AgentMutation, "environmentReferences" | "parameters"> & {
  readonly environmentReferences?: readonly Pair[];
  readonly parameters?: readonly Pair[];
};

export const newDraft = (workerKind: WorkerKind): WorkerDraft => ({
  workerKind,
  name: "",
  provider: "CV_AGENT",
  description: "",
  instructions: "",
  visibility: "WORKSPACE",
  concurrencyLimit: DEFAULT_AGENT_CONCURRENCY_LIMIT,
});

/** The edit that changes nothing. An update clears these fields unless it repeats them. */
export const draftOf = (worker: Agent): WorkerDraft => ({
  workerKind: worker.workerKind,
  name: worker.name,
  provider: worker.provider,
  model: worker.model,
  thinkingLevel: worker.thinkingLevel,
  runtimeId: worker.runtimeId,
  organizationId: worker.organizationId,
  categoryId: worker.categoryId,
  roleTitle: worker.roleTitle,
  description: worker.description,
  instructions: worker.instructions,
  visibility: worker.visibility,
  concurrencyLimit: worker.concurrencyLimit,
  toolServerReferences: worker.toolServerReferences,
  responsibilities: worker.workerKind === "DIGITAL_EMPLOYEE" ? worker.responsibilities : undefined,
});

/** Leaves out the rows that are blank. */
export function recordOf(pairs: readonly Pair[]): Record<string, string> {
  // Trimming comes first, so a row of spaces counts as blank. A row with a value but no key stays
  // in, and `parametersText` rejects it.
  const entries = pairs
    .map(([key, value]) => [key.trim(), value.trim()] as const)
    .filter(([key, value]) => key + value !== "");
  // Keys are compared after trimming: rows " A " and "A" give one distinct key for two entries, so
  // this throws where `Object.fromEntries` would silently keep the last.
  if (new Set(entries.map(([key]) => key)).size < entries.length)
    throw new Error("DESKTOP_AGENT_FORM_INVALID");
  return Object.fromEntries(entries);
}

/** Checked here, since of an update the host says no more than that it failed. */
function environmentText(pairs: readonly Pair[], storedKeys: readonly string[]): string {
  const entries = Object.entries(recordOf(pairs));
  // The masked reference stands for one the worker already has, so it passes just for a stored
  // key. For a new key it would refer to nothing.
  const isValid = ([key, reference]: Pair) =>
    environmentKeyPattern.test(key) &&
    (reference === maskedSecretReference ? storedKeys.includes(key) : secretReferencePattern.test(reference));
  if (!entries.every(isValid)) throw new Error("DESKTOP_AGENT_ENVIRONMENT_REFERENCE_INVALID");
  return entries.map((pair) => pair.join("=")).join("\n");
}

function parametersText(pairs: readonly Pair[]): string {
  const parameters = recordOf(pairs);
  if (Object.keys(parameters).some((key) => key === "" || namesSecret(key)))
    throw new Error("DESKTOP_AGENT_PARAMETER_INVALID");
  // No rows give "{}", whereas `mutationOf` leaves parameters undefined when the draft has none.
  return JSON.stringify(parameters);
}

/** `storedKeys` are the environment variables whose references the worker keeps. */
export const mutationOf = (
  { environmentReferences, parameters, roleTitle, ...draft }: WorkerDraft,
  storedKeys: readonly string[] = [],
): AgentMutation => ({
  ...draft,
  roleTitle: roleTitle?.trim() || undefined,
  environmentReferences: environmentReferences && environmentText(environmentReferences, storedKeys),
  parameters: parameters && parametersText(parameters),
});

export const updateWorker = async (
  api: AgentsApi,
  worker: Agent,
  change: Partial<WorkerDraft>,
  version = worker.version,
) => {
  const storedKeys = Object.keys(worker.environmentReferences);
  // `change` is spread last, so a key set to undefined in it overrides the stored value. Failed
  // checks in `mutationOf` reject the promise before any request is made.
  return api.update(worker.id, version, mutationOf({ ...draftOf(worker), ...change }, storedKeys));
};

export const linesOf = (text: string): string[] =>
  text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
