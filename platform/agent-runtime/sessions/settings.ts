import { homedir } from "node:os";
import path from "node:path";
import { MAX_MODEL_SILENCE_MS } from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { CLOUD_SANDBOX_SERVER_NAME } from "@corvane/client-sdk/cloud/sandbox.ts";
import type {
  McpServerRuntimeConfig,
  RemoteMcpServer,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import {
  WEB_SEARCH_PROTOCOLS,
  WEB_SEARCH_PROVIDERS,
  type WebSearchProvider,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import type { WebSearchService } from "@corvane/client-sdk/modelProviders/webSearchProtocols.ts";
import {
  isOneOf,
  isString,
  isRecord,
  isTextList,
  parseJson,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import {
  AGENT_RUNTIME_STEP_SCENARIOS,
  DEFAULT_AGENT_RUNTIME_STEP_POLICY,
  parseWorkbenchAgentRuntimeStepPolicy,
} from "@corvane/client-sdk/workbench/stepPolicy.ts";

export interface ModelSettings {
  readonly model: string;
  /** The gateway, through which all model requests go. */
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly profile: string;
  readonly reasoningEffort: string | undefined;
  readonly vision: boolean;
  /** Whether the gateway routes images to a separate vision model. */
  readonly visionProxy: boolean;
  readonly idleTimeoutMs: number;
  readonly contextTokens: number;
  readonly autoCompact: boolean;
  readonly compactPercent: number;
}

export interface CloudSettings {
  readonly directory: string;
  readonly server: RemoteMcpServer;
}

/**
 * A client's settings for one session. Several sessions share this process, so they can't be environment
 * variables.
 */
export interface Settings {
  readonly home: string;
  /** Which of other people's programs the user has let start. */
  readonly startApprovals: string;
  /** Set when the tools work on a cloud computer. */
  readonly cloud: CloudSettings | undefined;
  /** The workspace whose document preview renders pages. */
  readonly documentWorkspaceId: string | undefined;
  readonly model: ModelSettings | undefined;
  /** Nobody watches the work, and its folder was made for it alone. */
  readonly isBackground: boolean;
  /** It works for a digital employee, and whoever has asked it can let that remember what they have said. */
  readonly remembersRules: boolean;
  /** Model responses per user message. */
  readonly maxSteps: number;
  readonly goalTokenBudget: number;
  /** Names of built-in skills. */
  readonly callableSkills: readonly string[];
  readonly disabledSkills: readonly string[];
  /** Tried in this order. */
  readonly searchServices: readonly WebSearchService[];
  /** Variables of this computer that only the agent's commands get. */
  readonly commandEnvironment: Readonly<Record<string, string>>;
}

const CONTEXT_TOKENS = 128_000;
const COMPACT_PERCENT = 80;
/** The client takes no report with other numbers. */
const MIN_CONTEXT_TOKENS = 1_000;
const MIN_COMPACT_PERCENT = 50;
const MAX_COMPACT_PERCENT = 95;

type Read = (name: string) => string | undefined;

function readNumber(read: Read, name: string, otherwise: number): number {
  const value = Number(read(name));
  return value > 0 ? Math.round(value) : otherwise;
}

function readModel(read: Read): ModelSettings | undefined {
  const baseUrl = read("CORVANE_WORKSPACE_MODEL_BASE_URL");
  const model = read("CORVANE_WORKSPACE_MODEL_ID") ?? read("CORVANE_AGENT_MODEL");
  if (!baseUrl || !model) return undefined;
  return {
    model,
    baseUrl,
    apiKey: read("CORVANE_WORKSPACE_MODEL_API_KEY") ?? "",
    profile: read("CORVANE_WORKSPACE_MODEL_PROFILE") ?? "CONSERVATIVE",
    reasoningEffort: read("CORVANE_WORKSPACE_MODEL_REASONING_EFFORT"),
    vision: read("CORVANE_WORKSPACE_MODEL_VISION") === "true",
    visionProxy: read("CORVANE_WORKSPACE_MODEL_VISION_PROXY") === "1",
    idleTimeoutMs: readNumber(read, "CORVANE_WORKSPACE_MODEL_STREAM_IDLE_TIMEOUT_MS", MAX_MODEL_SILENCE_MS),
    contextTokens: Math.max(
      readNumber(read, "CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS", CONTEXT_TOKENS),
      MIN_CONTEXT_TOKENS,
    ),
    autoCompact: read("CORVANE_WORKSPACE_MODEL_AUTO_COMPACT") !== "false",
    compactPercent: Math.min(
      Math.max(
        readNumber(read, "CORVANE_WORKSPACE_MODEL_AUTO_COMPACT_THRESHOLD_PERCENT", COMPACT_PERCENT),
        MIN_COMPACT_PERCENT,
      ),
      MAX_COMPACT_PERCENT,
    ),
  };
}

/** An invalid policy fails the session: the default might exceed what the workspace allows. */
function readLimits(read: Read): Pick<Settings, "maxSteps" | "goalTokenBudget"> {
  const json = read("CORVANE_AGENT_RUNTIME_STEP_POLICY");
  const { maxSteps, goalTokenBudget } = json
    ? parseWorkbenchAgentRuntimeStepPolicy(parseJson(json))
    : DEFAULT_AGENT_RUNTIME_STEP_POLICY;
  const scenario = read("CORVANE_AGENT_RUNTIME_STEP_SCENARIO");
  return {
    maxSteps: maxSteps[isOneOf(scenario, AGENT_RUNTIME_STEP_SCENARIOS) ? scenario : "workbenchPrimary"],
    goalTokenBudget,
  };
}

function readNames(read: Read, name: string): readonly string[] {
  const names = parseJson(read(name) ?? "[]");
  return isTextList(names) ? names : [];
}

const readTexts = (value: unknown): Readonly<Record<string, string>> =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).flatMap(([name, each]) => (isString(each) ? [[name, each]] : [])),
      )
    : {};

/** Goes by the variables that are filled: `config.json` has only one back-end for all workspaces. */
function readSearchServices(read: Read): WebSearchService[] {
  const custom = [parseJson(read("CORVANE_CUSTOM_WEB_SEARCH") ?? "[]")].flat().filter(isRecord);
  const known = (Object.keys(WEB_SEARCH_PROVIDERS) as WebSearchProvider[]).map((protocol): ValueRecord => {
    const { baseUrl, environmentKey } = WEB_SEARCH_PROVIDERS[protocol];
    return { protocol, baseUrl, credential: read(environmentKey) };
  });
  return [...custom, ...known].flatMap(({ protocol, baseUrl, credential, modelId }) =>
    isOneOf(protocol, WEB_SEARCH_PROTOCOLS) && isString(baseUrl) && isString(credential)
      ? [{ protocol, baseUrl, credential, modelId: isString(modelId) ? modelId : undefined }]
      : [],
  );
}

/** Without its sandbox a cloud session fails: its tools must not work on this computer instead. */
function readCloud(read: Read, mcpServers: readonly McpServerRuntimeConfig[]): CloudSettings | undefined {
  if (read("CORVANE_WORKBENCH_EXECUTION_LOCATION") !== "cloud") return undefined;
  const directory = read("CORVANE_WORKBENCH_CLOUD_DIRECTORY");
  const server = mcpServers.findLast(({ name }) => name === CLOUD_SANDBOX_SERVER_NAME);
  if (!directory || !server || !("url" in server)) throw new Error("WORKBENCH_CLOUD_SANDBOX_UNAVAILABLE");
  return { directory, server };
}

/** Reads the settings that come with a session; a runtime that serves one alone has them as its environment. */
export function readSettings(
  extension: ValueRecord,
  mcpServers: readonly McpServerRuntimeConfig[] = [],
): Settings {
  const given = isRecord(extension.runtimeEnvironment) ? extension.runtimeEnvironment : process.env;
  const read: Read = (name) => {
    const value = given[name];
    return typeof value === "string" && value ? value : undefined;
  };
  const home = read("CORVANE_SESSION_HOME") ?? path.join(homedir(), ".corvane-agentic-cli");
  return {
    home,
    startApprovals: read("CORVANE_START_APPROVALS") ?? path.join(home, "mcp-approvals"),
    cloud: readCloud(read, mcpServers),
    documentWorkspaceId: read("CORVANE_DOCUMENT_PAGE_WORKSPACE_ID"),
    model: readModel(read),
    isBackground: read("CORVANE_BACKGROUND_RUN") === "1",
    remembersRules: read("CORVANE_REMEMBERS_RULES") === "1",
    ...readLimits(read),
    callableSkills: readNames(read, "CORVANE_CALLABLE_BUILTIN_SKILLS"),
    searchServices: readSearchServices(read),
    disabledSkills: readNames(read, "CORVANE_DISABLED_BUILTIN_SKILLS"),
    commandEnvironment: readTexts(extension.commandEnvironment),
  };
}
