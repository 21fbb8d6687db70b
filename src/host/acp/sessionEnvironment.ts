import { WEB_SEARCH_VARIABLES } from "@corvane/client-sdk/modelProviders/webSearch.ts";

/**
 * The settings of one session. They travel with the request that opens it on the shared runtime, whose
 * own environment was fixed when it started; nothing else of the host's environment ever does.
 */
const RUNTIME_SESSION_ENVIRONMENT_KEYS = [
  "CORVANE_SESSION_HOME",
  "CORVANE_WORKBENCH_EXECUTION_LOCATION",
  "CORVANE_WORKBENCH_CLOUD_DIRECTORY",
  "CORVANE_AGENT_PROVIDER",
  "CORVANE_AGENT_MODEL",
  "CORVANE_WORKSPACE_MODEL_BASE_URL",
  "CORVANE_WORKSPACE_MODEL_API_KEY",
  "CORVANE_WORKSPACE_MODEL_ID",
  "CORVANE_WORKSPACE_MODEL_PROVIDER",
  "CORVANE_WORKSPACE_MODEL_PROFILE",
  "CORVANE_WORKSPACE_MODEL_VISION",
  "CORVANE_WORKSPACE_MODEL_VISION_PROXY",
  "CORVANE_WORKSPACE_MODEL_STREAM_IDLE_TIMEOUT_MS",
  "CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS",
  "CORVANE_WORKSPACE_MODEL_AUTO_COMPACT",
  "CORVANE_WORKSPACE_MODEL_AUTO_COMPACT_THRESHOLD_PERCENT",
  "CORVANE_WORKSPACE_MODEL_REASONING_EFFORT",
  "CORVANE_DOCUMENT_PAGE_WORKSPACE_ID",
  "CORVANE_AGENT_RUNTIME_STEP_POLICY",
  "CORVANE_AGENT_RUNTIME_STEP_SCENARIO",
  "CORVANE_CALLABLE_BUILTIN_SKILLS",
  "CORVANE_DISABLED_BUILTIN_SKILLS",
  ...WEB_SEARCH_VARIABLES,
];

export type SessionEnvironment = Readonly<Record<string, string | undefined>>;

export function runtimeSessionEnvironment(environment: SessionEnvironment): Readonly<Record<string, string>> {
  const isCloud = environment["CORVANE_WORKBENCH_EXECUTION_LOCATION"] === "cloud";
  const settings: Record<string, string> = {};
  for (const key of RUNTIME_SESSION_ENVIRONMENT_KEYS) {
    const value = environment[key];
    if (value === undefined || (key === "CORVANE_WORKBENCH_CLOUD_DIRECTORY" && !isCloud)) continue;
    settings[key] = value;
  }
  return Object.freeze(settings);
}
