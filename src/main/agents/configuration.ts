import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import {
  DELEGATION_POLICIES,
  environmentKeyPattern,
  maskedSecretReference,
  namesSecret,
  secretReferencePattern,
  THINKING_LEVELS,
  WORKER_KINDS,
  WORKER_VISIBILITIES,
  type AgentConfiguration,
} from "@corvane/client-sdk/agents/workers.ts";
import { parse, withCode, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import {
  boundedString,
  filled,
  integer,
  list,
  trimmed,
  uuid,
} from "@corvane/client-sdk/validation/schemas.ts";
import { isOneOf, isRecord, isString, ownValue, parseJson } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import { ID_INVALID } from "./context.ts";

const MAX_TEXT_LENGTH = 64_000;

const agentField = <Value>(schema: Schema<Value>, name: string) =>
  withCode(schema, `DESKTOP_AGENT_${name}_INVALID`);
const employeeField = <Value>(schema: Schema<Value>, name: string) =>
  z.optional(withCode(schema, `DESKTOP_DIGITAL_EMPLOYEE_${name}_INVALID`));

/** In the order in which failures count. */
const mutationSchema = z.lazy(() =>
  z.object({
    name: agentField(trimmed(100), "NAME"),
    provider: agentField(trimmed(80), "PROVIDER"),
    description: agentField(trimmed(2000, false), "DESCRIPTION"),
    instructions: agentField(trimmed(32_000, false), "INSTRUCTIONS"),
    model: z.optional(agentField(filled(200), "MODEL")),
    runtimeId: z.optional(uuid),
    organizationId: z.optional(uuid),
    categoryId: z.optional(uuid),
    workerKind: z.optional(agentField(z.enum(WORKER_KINDS), "KIND")),
    roleTitle: employeeField(filled(100), "ROLE"),
    responsibilities: employeeField(boundedString(4000), "RESPONSIBILITIES"),
    supervisorWorkerId: z.optional(uuid),
    delegationPolicy: employeeField(z.enum(DELEGATION_POLICIES), "DELEGATION"),
    directReportWorkerIds: employeeField(list(uuid, 200), "DIRECT_REPORTS"),
    visibility: agentField(z.enum(WORKER_VISIBILITIES), "VISIBILITY"),
    concurrencyLimit: agentField(integer(1, 64), "CONCURRENCY"),
    toolServerReferences: z.optional(agentField(list(uuid, 128), "MCP_BINDINGS")),
  }),
);

export const validateMutation = (mutation: AgentMutation): AgentMutation => ({
  ...mutation,
  ...parse(mutationSchema, mutation, ID_INVALID),
});

type Strings = Readonly<Record<string, string>>;

/** The result holds exactly the text's keys; a masked reference keeps the current one. */
export function parseEnvironmentReferences(text: string, current: Strings): Strings {
  if (text.length > MAX_TEXT_LENGTH) throw new Error("DESKTOP_AGENT_ENVIRONMENT_TOO_LARGE");
  const references = new Map<string, string>();
  for (const line of text.split(/\r?\n/).filter((each) => each.trim() !== "")) {
    const separator = line.indexOf("=");
    const key = line.slice(0, Math.max(separator, 0)).trim();
    if (!environmentKeyPattern.test(key) || references.has(key))
      throw new Error("DESKTOP_AGENT_ENVIRONMENT_KEY_INVALID");
    const given = line.slice(separator + 1).trim();
    const reference = given === maskedSecretReference ? ownValue(current, key) : given;
    if (reference === undefined) throw new Error("DESKTOP_AGENT_ENVIRONMENT_MASK_INVALID");
    if (!secretReferencePattern.test(reference))
      throw new Error("DESKTOP_AGENT_ENVIRONMENT_REFERENCE_INVALID");
    references.set(key, reference);
  }
  return Object.fromEntries(references);
}

export function parseParameters(text: string): Strings {
  if (text.length > MAX_TEXT_LENGTH) throw new Error("DESKTOP_AGENT_PARAMETERS_TOO_LARGE");
  if (text.trim() === "") return {};
  const parameters = parseJson(text);
  if (parameters === undefined) throw new Error("DESKTOP_AGENT_PARAMETERS_JSON_INVALID");
  if (!isRecord(parameters)) throw new Error("DESKTOP_AGENT_PARAMETERS_INVALID");
  for (const [key, value] of Object.entries(parameters)) {
    if (key === "" || key.length > 128 || namesSecret(key) || !isString(value)) {
      throw new Error("DESKTOP_AGENT_PARAMETER_INVALID");
    }
  }
  return parameters as Strings;
}

export function buildConfiguration(edit: AgentMutation, current?: AgentConfiguration): AgentConfiguration {
  const {
    provider,
    model,
    thinkingLevel,
    runtimeId,
    instructions,
    description,
    visibility,
    concurrencyLimit,
  } = edit;
  const { environmentReferences = {}, parameters = {}, toolServerReferences = [] } = current ?? {};
  if (thinkingLevel !== undefined && !isOneOf(thinkingLevel, THINKING_LEVELS)) {
    throw new Error("DESKTOP_AGENT_THINKING_LEVEL_INVALID");
  }
  return {
    provider,
    model,
    thinkingLevel,
    runtimeId,
    instructions,
    description,
    visibility,
    concurrencyLimit,
    environmentReferences:
      edit.environmentReferences === undefined
        ? environmentReferences
        : parseEnvironmentReferences(edit.environmentReferences, environmentReferences),
    parameters: edit.parameters === undefined ? parameters : parseParameters(edit.parameters),
    toolServerReferences: [...new Set(edit.toolServerReferences ?? toolServerReferences)],
  };
}
