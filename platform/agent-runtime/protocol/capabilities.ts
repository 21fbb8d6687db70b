const PROTOCOL_VERSION = 1;

/** Session capabilities. Only implemented ones are listed, because the client offers them to users. */
export const RUN_MODES = ["DEFAULT", "PLAN", "GOAL", "GRAPH"] as const;
export type RunMode = (typeof RUN_MODES)[number];

/** The most that the client accepts. */
export const GRAPH_LIMITS = { maxParallelNodes: 3, maxNodes: 24 } as const;

export const initializeResult = {
  protocolVersion: PROTOCOL_VERSION,
  agentInfo: { name: "Corvane Agent Runtime", version: "0.1.0" },
  authMethods: [],
  agentCapabilities: {
    loadSession: true,
    mcpCapabilities: { http: true, sse: true },
    sessionCapabilities: { close: {} },
    _meta: {
      corvane: {
        supportedRunModes: RUN_MODES,
        graph: GRAPH_LIMITS,
        goalRuntime: { version: 1, persisted: true, automaticContinuation: true, tokenBudget: true },
        steering: { version: 2 },
        displayPrompt: true,
        assistantConversation: true,
      },
    },
  },
} as const;
