import type { AgentConfiguration } from "@corvane/client-sdk/agents/workers.ts";

/** A body for `createAgentV1` or `createDigitalEmployeeV1`: a worker that every member may run. */
export const testAgent = (
  name: string,
  change?: Partial<Pick<AgentConfiguration, "instructions" | "visibility">>,
) => ({
  name,
  configuration: {
    provider: "CV_AGENT",
    instructions: "Answer briefly.",
    description: "",
    visibility: "WORKSPACE" as const,
    concurrencyLimit: 4,
    environmentReferences: {},
    parameters: {},
    toolServerReferences: [],
    ...change,
  },
});
