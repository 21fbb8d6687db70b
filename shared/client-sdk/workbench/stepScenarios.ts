/** The kinds of work for which a workspace says how many steps an agent may take. */
export const AGENT_RUNTIME_STEP_SCENARIOS = ["workbenchPrimary"] as const;
