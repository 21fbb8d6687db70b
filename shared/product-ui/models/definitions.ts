import { fixedBaseUrl, type ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { SpeechMode } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import type { ScreenCapability } from "./records.ts";

export const SPEECH_ACCOUNT_KEYS = ["speechWorkspaceId", "speechResourceId"] as const;
type SpeechAccountKey = (typeof SPEECH_ACCOUNT_KEYS)[number];

/** A provider as the screen offers it for one capability. */
export interface ModelProviderDefinition {
  readonly slug: ModelProviderId;
  readonly capability: ScreenCapability;
  readonly defaultBaseUrl: string;
  readonly modelPlaceholder: string;
  readonly batchBaseUrl?: string;
  readonly batchModelPlaceholder?: string;
  /** Streaming alone unless given. */
  readonly speechModes?: readonly SpeechMode[];
  /** What a speech provider needs beside its key, under the provider's own names. */
  readonly speechAccountLabels?: Readonly<Partial<Record<SpeechAccountKey, string>>>;
  readonly keyLabel?: string;
  /** Set where the provider generates video. */
  readonly videoModelPlaceholder?: string | undefined;
}

const QWEN_URL = "https://dashscope.aliyuncs.com/compatible-mode/v1";
const BOTH_MODES = ["STREAMING", "BATCH"] as const;

const VIDEO_MODELS: Partial<Record<ModelProviderId, string>> = {
  OPENAI: "sora-2",
  GOOGLE: "veo-3.1-generate-preview",
  MINIMAX: "MiniMax-Hailuo-02",
  BYTEDANCE: "doubao-seedance-1-0-pro-250528",
  CUSTOM: "",
};

const offered = (
  capability: ScreenCapability,
  suggestedModels: Partial<Record<ModelProviderId, string>>,
): ModelProviderDefinition[] =>
  (Object.entries(suggestedModels) as [ModelProviderId, string][]).map(([slug, modelPlaceholder]) => ({
    slug,
    capability,
    modelPlaceholder,
    defaultBaseUrl: fixedBaseUrl(slug, capability) ?? (slug === "QWEN" ? QWEN_URL : ""),
    ...(capability === "VISUAL" && slug in VIDEO_MODELS && { videoModelPlaceholder: VIDEO_MODELS[slug] }),
  }));

const speech = (slug: ModelProviderId, rest: Partial<ModelProviderDefinition>): ModelProviderDefinition => ({
  slug,
  capability: "SPEECH",
  defaultBaseUrl: "",
  modelPlaceholder: "",
  speechModes: ["BATCH"],
  ...rest,
});

export const allModelProviderDefinitions: readonly ModelProviderDefinition[] = [
  ...offered("CHAT", {
    OPENAI: "gpt-5",
    ANTHROPIC: "claude-sonnet-4-6",
    GOOGLE: "gemini-2.5-flash",
    KIMI: "kimi-k2.5",
    DEEPSEEK: "deepseek-chat",
    MINIMAX: "MiniMax-M2.5",
    GLM: "glm-5",
    QWEN: "qwen3-max",
    BYTEDANCE: "",
    STEPFUN: "",
    SILICONFLOW: "",
    COHERE: "",
    CUSTOM: "",
  }),
  ...offered("EMBEDDING", {
    OPENAI: "text-embedding-3-small",
    GOOGLE: "gemini-embedding-001",
    GLM: "embedding-3",
    QWEN: "text-embedding-v4",
    COHERE: "embed-v4.0",
    VOYAGE: "voyage-3.5",
    JINA: "jina-embeddings-v3",
    SILICONFLOW: "BAAI/bge-m3",
    CUSTOM: "",
  }),
  ...offered("RERANK", {
    COHERE: "rerank-v3.5",
    VOYAGE: "rerank-2.5",
    JINA: "jina-reranker-v2-base-multilingual",
    SILICONFLOW: "BAAI/bge-reranker-v2-m3",
    CUSTOM: "",
  }),
  speech("OPENAI", { batchBaseUrl: "https://api.openai.com/v1", batchModelPlaceholder: "gpt-4o-transcribe" }),
  speech("SILICONFLOW", {
    batchBaseUrl: "https://api.siliconflow.cn/v1",
    batchModelPlaceholder: "FunAudioLLM/SenseVoiceSmall",
  }),
  speech("IFLYTEK", {
    speechModes: ["STREAMING"],
    defaultBaseUrl: "wss://rtasr.xfyun.cn/v1/ws",
    modelPlaceholder: "rtasr",
    speechAccountLabels: { speechWorkspaceId: "APPID" },
  }),
  speech("TENCENT", {
    speechModes: ["STREAMING"],
    defaultBaseUrl: "wss://asr.cloud.tencent.com/asr/v2",
    modelPlaceholder: "16k_zh",
    speechAccountLabels: { speechWorkspaceId: "AppID", speechResourceId: "SecretId" },
    keyLabel: "SecretKey",
  }),
  speech("SONIOX", {
    speechModes: ["STREAMING"],
    defaultBaseUrl: "wss://stt-rt.soniox.com/transcribe-websocket",
    modelPlaceholder: "stt-rt-v3",
  }),
  speech("DEEPGRAM", {
    speechModes: BOTH_MODES,
    defaultBaseUrl: "wss://api.deepgram.com/v1/listen",
    batchBaseUrl: "https://api.deepgram.com/v1/listen",
    modelPlaceholder: "nova-3",
  }),
  speech("CUSTOM", { speechModes: BOTH_MODES }),
  ...offered("DECISION", { JEV: "", LAYA: "", CUSTOM: "" }),
  ...offered("MODERATION", { OPENAI: "omni-moderation-latest" }),
  ...offered("VISUAL", {
    OPENAI: "gpt-image-1",
    GOOGLE: "gemini-2.5-flash-image",
    MINIMAX: "image-01",
    BYTEDANCE: "doubao-seedream-4-0-250828",
    STABILITY: "stable-diffusion-xl-1024-v1-0",
    CUSTOM: "",
  }),
];
