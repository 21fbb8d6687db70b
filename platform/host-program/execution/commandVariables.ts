import { readCommandVariables } from "@corvane/client-sdk/agents/commandVariables.ts";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { WEB_SEARCH_VARIABLES } from "@corvane/client-sdk/modelProviders/webSearch.ts";

/** This program has its user's variables, but those of web searches are the workspace's. Older control planes send none. */
export const variablesOf = ({ commandVariables = {} }: Partial<ExecutionAssignment>) =>
  readCommandVariables(
    commandVariables,
    Object.fromEntries(Object.entries(process.env).filter(([name]) => !WEB_SEARCH_VARIABLES.includes(name))),
  );
