import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import type { AgentCategoryInput } from "@corvane/client-sdk/agents/workers.ts";

/** Payloads that the bridge makes out of a page's record instead of passing it on as it is. */

/** Each key with what is sent when the page gives nothing. */
const mutationFallbacks = {
  name: undefined,
  provider: undefined,
  model: "",
  thinkingLevel: "",
  runtimeId: "",
  organizationId: "",
  categoryId: "",
  workerKind: "",
  roleTitle: "",
  responsibilities: null,
  supervisorWorkerId: "",
  clearSupervisor: false,
  delegationPolicy: "",
  directReportWorkerIds: null,
  description: undefined,
  instructions: undefined,
  visibility: undefined,
  permissionGrants: null,
  concurrencyLimit: undefined,
  environmentReferences: null,
  parameters: null,
  toolServerReferences: [],
  avatar: null,
  clearAvatar: false,
};

/** An agent's edit with all of its keys, which the host counts. */
export const agentMutationPayload = (input: AgentMutation): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(mutationFallbacks).map(([key, fallback]) => [
      key,
      input[key as keyof AgentMutation] ?? fallback,
    ]),
  );

export function agentCategoryPayload(input: AgentCategoryInput): AgentCategoryInput {
  const { name, parentId, visibility, memberViewerIds, workerViewerIds } = input;
  return { name, parentId: parentId ?? "", visibility, memberViewerIds, workerViewerIds };
}
