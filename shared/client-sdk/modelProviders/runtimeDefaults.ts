/** How an agent keeps a long conversation within what its model can read. */
export interface ModelRuntimeBudget {
  readonly contextWindowTokens: number;
  /**
   * True in every budget made in this module; only the window differs between them.
   */
  readonly autoCompact: boolean;
  /**
   * A whole percentage, so 80 and not 0.8.
   */
  readonly autoCompactThresholdPercent: number;
}

/**
 * Reaches the registry entries and the fallback alike through `budget`, so a change here moves all
 * resolved defaults at once.
 */
export const DEFAULT_MODEL_AUTO_COMPACT_THRESHOLD_PERCENT = 80;
/**
 * Returned with each result, also with a fallback, so a caller can tell which state of the
 * registry it came from. A test pins the value.
 */
export const MODEL_RUNTIME_DEFAULTS_REGISTRY_VERSION = "2026-09-18.1";

/**
 * Taken when no entry matches both provider and model. ANTHROPIC with "gpt-5" gets it, although
 * OPENAI has an entry for that model.
 */
const FALLBACK_CONTEXT_WINDOW_TOKENS = 128_000;

/**
 * Makes a new object on each call, so no two entries share a budget.
 */
const budget = (contextWindowTokens: number): ModelRuntimeBudget => ({
  contextWindowTokens,
  autoCompact: true,
  autoCompactThresholdPercent: DEFAULT_MODEL_AUTO_COMPACT_THRESHOLD_PERCENT,
});

/**
 * Models of one provider with the same window. A family needs at least one id or prefix: both
 * lists default to empty in the lookup, and without either it would never match.
 */
interface Family {
  /**
   * Handed to callers as `entryId` when the family matches, so renaming it shows outside this
   * module.
   */
  readonly id: string;
  /**
   * Compared in full with the lowercased model name, so they have to be in lower case. Full ids
   * keep close names out: "glm-5" is listed, while "glm-5.4" falls back.
   */
  readonly modelIds?: readonly string[];
  /**
   * Also in lower case, and matched by `startsWith`. A prefix may stop in the middle of a part to
   * admit only some endings: "gpt-5.4-20" takes "gpt-5.4-2026-01-15" but not "gpt-5.4-turbo".
   */
  readonly modelPrefixes?: readonly string[];
  /**
   * `entriesOf` replaces this by a full budget under `parameters`.
   */
  readonly contextWindowTokens: number;
}

/** Where each provider reports its models' context length. */
const sources = {
  OPENAI: "https://platform.openai.com/docs/models",
  ANTHROPIC: "https://docs.claude.com/en/docs/about-claude/models/overview",
  GOOGLE: "https://ai.google.dev/gemini-api/docs/models",
  DEEPSEEK: "https://api-docs.deepseek.com/quick_start/pricing",
  KIMI: "https://platform.moonshot.cn/docs/introduction",
  QWEN: "https://help.aliyun.com/zh/model-studio/models",
  GLM: "https://docs.bigmodel.cn/cn/guide/start/model-overview",
  MINIMAX: "https://platform.minimaxi.com/docs/guides/models-intro",
} as const;

/**
 * Keeps the families in the order given, on which the lookup depends: "claude-opus-4-6-latest"
 * starts with both "claude-opus-4-6" and "claude-", and gets 1,000,000 tokens rather than 200,000
 * only because the narrower family stands first. A provider has to be in `sources` before it can
 * have entries.
 */
const entriesOf = (provider: keyof typeof sources, ...families: readonly Family[]) =>
  families.map(({ contextWindowTokens, ...family }) => ({
    provider,
    ...family,
    parameters: budget(contextWindowTokens),
    sourceUrl: sources[provider],
  }));

/** The first entry that matches counts, so narrower ones stand before wider ones. */
export const MODEL_RUNTIME_DEFAULTS_REGISTRY = {
  version: MODEL_RUNTIME_DEFAULTS_REGISTRY_VERSION,
  /** When the entries were last compared with what the providers report. */
  verifiedAt: "2026-09-18",
  entries: [
    ...entriesOf(
      "OPENAI",
      { id: "openai-gpt-6-astra", modelIds: ["gpt-6-astra"], contextWindowTokens: 1_050_000 },
      { id: "openai-gpt-5.6", modelPrefixes: ["gpt-5.6"], contextWindowTokens: 1_050_000 },
      {
        id: "openai-gpt-5.4-mini-nano",
        modelPrefixes: ["gpt-5.4-mini", "gpt-5.4-nano"],
        contextWindowTokens: 400_000,
      },
      {
        id: "openai-gpt-5.4",
        modelIds: ["gpt-5.4", "gpt-5.4-pro"],
        modelPrefixes: ["gpt-5.4-20", "gpt-5.4-pro-"],
        contextWindowTokens: 1_050_000,
      },
      { id: "openai-gpt-5-chat", modelIds: ["gpt-5-chat-latest"], contextWindowTokens: 128_000 },
      { id: "openai-gpt-5", modelIds: ["gpt-5"], modelPrefixes: ["gpt-5-"], contextWindowTokens: 400_000 },
      { id: "openai-gpt-4.1", modelPrefixes: ["gpt-4.1"], contextWindowTokens: 1_047_576 },
    ),
    ...entriesOf(
      "ANTHROPIC",
      {
        id: "anthropic-current-million-token-models",
        modelPrefixes: [
          "claude-fable-5",
          "claude-mythos-5",
          "claude-mythos-preview",
          "claude-opus-5",
          "claude-sonnet-5",
          "claude-opus-4-8",
          "claude-opus-4-7",
          "claude-opus-4-6",
          "claude-sonnet-4-6",
        ],
        contextWindowTokens: 1_000_000,
      },
      { id: "anthropic-standard-models", modelPrefixes: ["claude-"], contextWindowTokens: 200_000 },
    ),
    ...entriesOf("GOOGLE", {
      id: "google-gemini-long-context",
      modelPrefixes: [
        "gemini-3.6-flash",
        "gemini-3.5-flash",
        "gemini-3.5-flash-lite",
        "gemini-3.1-pro",
        "gemini-3.1-flash-lite",
        "gemini-3-flash",
        "gemini-2.5-pro",
        "gemini-2.5-flash",
        "gemini-2.5-flash-lite",
      ],
      contextWindowTokens: 1_048_576,
    }),
    ...entriesOf(
      "DEEPSEEK",
      { id: "deepseek-v4", modelPrefixes: ["deepseek-v4"], contextWindowTokens: 1_000_000 },
      {
        id: "deepseek-current-aliases",
        modelIds: ["deepseek-flash", "deepseek-chat", "deepseek-reasoner"],
        contextWindowTokens: 1_000_000,
      },
    ),
    ...entriesOf(
      "KIMI",
      { id: "kimi-k3", modelPrefixes: ["kimi-k3"], contextWindowTokens: 1_000_000 },
      {
        id: "kimi-k2-long-context",
        modelPrefixes: ["kimi-k2.6", "kimi-k2.5", "kimi-k2-0905-preview", "kimi-k2-turbo-preview"],
        contextWindowTokens: 256_000,
      },
      { id: "kimi-moonshot-v1-128k", modelPrefixes: ["moonshot-v1-128k"], contextWindowTokens: 131_072 },
      { id: "kimi-moonshot-v1-32k", modelPrefixes: ["moonshot-v1-32k"], contextWindowTokens: 32_768 },
      { id: "kimi-moonshot-v1-8k", modelPrefixes: ["moonshot-v1-8k"], contextWindowTokens: 8_192 },
    ),
    ...entriesOf(
      "QWEN",
      {
        id: "qwen-million-token-models",
        modelPrefixes: ["qwen3.7-max", "qwen3.7-plus", "qwen2.5-turbo"],
        contextWindowTokens: 1_000_000,
      },
      {
        id: "qwen-256k-models",
        modelPrefixes: ["qwen3.6-max", "qwen3-max"],
        contextWindowTokens: 256_000,
      },
    ),
    ...entriesOf(
      "GLM",
      {
        id: "glm-million-token-models",
        modelIds: ["glm-5.3", "glm-5.3-flash", "glm-5.2", "glm-4-long"],
        contextWindowTokens: 1_000_000,
      },
      {
        id: "glm-200k-models",
        modelIds: ["glm-5.1", "glm-5", "glm-5-turbo", "glm-4.6"],
        modelPrefixes: ["glm-4.7"],
        contextWindowTokens: 200_000,
      },
      {
        id: "glm-128k-models",
        modelPrefixes: ["glm-4.5", "glm-4-32b-0414-128k"],
        contextWindowTokens: 128_000,
      },
    ),
    ...entriesOf(
      "MINIMAX",
      { id: "minimax-m2", modelPrefixes: ["minimax-m2.7", "minimax-m2.5"], contextWindowTokens: 204_800 },
      { id: "minimax-m2-her", modelIds: ["m2-her"], contextWindowTokens: 65_536 },
      {
        id: "minimax-million-token-legacy",
        modelIds: ["minimax-m1", "minimax-text-01"],
        contextWindowTokens: 1_000_192,
      },
    ),
  ],
} as const;

export interface ResolvedModelRuntimeDefaults {
  readonly parameters: ModelRuntimeBudget;
  readonly registryVersion: string;
  /**
   * Tells a registered window from an assumed one, which the number alone can't: "glm-4.5" is
   * registered with 128,000, the same as the fallback.
   */
  readonly source: "registry" | "fallback";
  /** Which entry of the registry has matched. */
  readonly entryId?: string;
}

/** What a provider's model gets where nobody has set anything else. */
export function resolveModelRuntimeDefaults(provider: string, model: string): ResolvedModelRuntimeDefaults {
  // The registry writes providers in upper case and models in lower case, so both inputs are
  // brought to that form: " openai " becomes "OPENAI", and "GPT-5-Mini" becomes "gpt-5-mini".
  const code = provider.trim().toUpperCase();
  const id = model.trim().toLowerCase();
  const registryVersion = MODEL_RUNTIME_DEFAULTS_REGISTRY.version;
  // The provider has to be equal, and then an id or a prefix is enough. "gpt-5-mini" passes the
  // narrower OPENAI entries and matches "gpt-5-", which gives 400,000. "gpt-5-chat-latest" has
  // that prefix too, but its own entry comes earlier and gives 128,000.
  const entry = MODEL_RUNTIME_DEFAULTS_REGISTRY.entries.find(
    ({ provider: owner, modelIds = [], modelPrefixes = [] }) =>
      owner === code && (modelIds.includes(id) || modelPrefixes.some((prefix) => id.startsWith(prefix))),
  );
  // An unknown model is no error. `entryId` is left out, since no entry stands behind the result.
  if (!entry)
    return { parameters: budget(FALLBACK_CONTEXT_WINDOW_TOKENS), registryVersion, source: "fallback" };
  // The registry is shared and `as const` protects it only at compile time, so the caller gets a
  // copy. A shallow one is enough, as a budget holds only plain values.
  return { parameters: { ...entry.parameters }, registryVersion, source: "registry", entryId: entry.id };
}
