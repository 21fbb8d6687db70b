/*
 * Holds the starting models by capability and provider, with a lookup that accepts every pairing
 * of the two. `satisfies` checks the table against the catalogue's ids yet keeps its exact keys
 * and values as types.
 */
import type { ModelCapability, ModelProviderId } from "./catalog.ts";

/**
 * The providers of each capability in the order in which they are offered, each with the model to begin with.
 * It is empty where only the provider's own list can tell.
 */
export const DEFAULT_MODELS = {
  CHAT: {
    OPENAI: "gpt-6.2-sol",
    ANTHROPIC: "claude-sonnet-5-6",
    GOOGLE: "gemini-4-hydrogen",
    KIMI: "kimi-k3.1-pro",
    DEEPSEEK: "deepseek-flash",
    MINIMAX: "MiniMax-M4",
    GLM: "glm-5.4",
    QWEN: "qwen3.8-max",
    BYTEDANCE: "doubao-seed-2-1-pro-260915",
    STEPFUN: "step-3.7-flash",
    SILICONFLOW: "",
    COHERE: "command-a-03-2025",
    CUSTOM: "",
  },
  EMBEDDING: {
    OPENAI: "text-embedding-3-small",
    GOOGLE: "gemini-embedding-001",
    GLM: "embedding-3",
    QWEN: "text-embedding-v4",
    COHERE: "embed-v4.0",
    VOYAGE: "voyage-3.5",
    JINA: "jina-embeddings-v3",
    SILICONFLOW: "BAAI/bge-m3",
    CUSTOM: "",
  },
  RERANK: {
    COHERE: "rerank-v3.5",
    VOYAGE: "rerank-2.5",
    JINA: "jina-reranker-v2-base-multilingual",
    SILICONFLOW: "BAAI/bge-reranker-v2-m3",
    CUSTOM: "",
  },
  DECISION: { JEV: "", LAYA: "", CUSTOM: "" },
  MODERATION: { OPENAI: "omni-moderation-latest" },
  VISUAL: {
    OPENAI: "gpt-image-2.6-flare",
    GOOGLE: "gemini-3.1-flash-image",
    MINIMAX: "image-01",
    BYTEDANCE: "doubao-seedream-5-0-pro-260628",
    STABILITY: "stable-diffusion-xl-1024-v1-0",
    CUSTOM: "",
  },
} as const satisfies Partial<Record<ModelCapability, Partial<Record<ModelProviderId, string>>>>;

/**
 * An empty result covers two cases that a caller can't tell apart: SPEECH has no entry here, while
 * CHAT lists SILICONFLOW with an empty name.
 */
export const defaultModelOf = (provider: ModelProviderId, capability: ModelCapability): string => {
  // The table's exact type lacks the absent keys, so it can't be indexed by an arbitrary
  // capability. This wider type makes both levels optional, which the lookup below relies on.
  const models: Partial<Record<ModelCapability, Partial<Record<ModelProviderId, string>>>> = DEFAULT_MODELS;
  return models[capability]?.[provider] ?? "";
};
