/*
 * Lists which providers the screen offers for each capability, with the addresses and placeholders
 * their forms start from. Entries for most capabilities are derived from the table of default
 * models, while speech entries are written out because their addresses, modes and account fields
 * differ by provider. Everything ends up in one flat array that other code filters by capability
 * or searches by slug.
 */
import { fixedBaseUrl, type ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { DEFAULT_MODELS } from "@corvane/client-sdk/modelProviders/defaultModels.ts";
import type { SpeechMode } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import type { ScreenCapability } from "./records.ts";

/**
 * The key type below is derived from this list, so a key added here can be given a label straight
 * away.
 */
export const SPEECH_ACCOUNT_KEYS = ["speechWorkspaceId", "speechResourceId"] as const;
type SpeechAccountKey = (typeof SPEECH_ACCOUNT_KEYS)[number];

/** A provider as the screen offers it for one capability. */
export interface ModelProviderDefinition {
  readonly slug: ModelProviderId;
  readonly capability: ScreenCapability;
  readonly defaultBaseUrl: string;
  readonly modelPlaceholder: string;
  /**
   * Kept apart from defaultBaseUrl because one provider can serve both modes at different
   * addresses: DEEPGRAM streams over wss and takes batches over https.
   */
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

/**
 * Being listed is what counts: the key is looked up with "in", so a provider can generate video
 * whatever its placeholder says.
 */
const VIDEO_MODELS: Partial<Record<ModelProviderId, string>> = {
  GOOGLE: "gemini-omni-1.1-flash",
  MINIMAX: "MiniMax-H3",
  BYTEDANCE: "",
  CUSTOM: "",
};

/**
 * Gives one definition for each provider in the capability's table, in the table's order. A fixed
 * address comes first, then the one for QWEN, and otherwise the field starts empty. Video
 * placeholders are added for VISUAL alone.
 */
const offered = (capability: keyof typeof DEFAULT_MODELS): ModelProviderDefinition[] =>
  (Object.entries(DEFAULT_MODELS[capability]) as [ModelProviderId, string][]).map(
    ([slug, modelPlaceholder]) => ({
      slug,
      capability,
      modelPlaceholder,
      defaultBaseUrl: fixedBaseUrl(slug, capability) ?? (slug === "QWEN" ? QWEN_URL : ""),
      ...(capability === "VISUAL" && slug in VIDEO_MODELS && { videoModelPlaceholder: VIDEO_MODELS[slug] }),
    }),
  );

/**
 * The given properties are spread last and replace the defaults, so a provider that streams must
 * name its modes or it is offered for batches only.
 */
const speech = (slug: ModelProviderId, rest: Partial<ModelProviderDefinition>): ModelProviderDefinition => ({
  slug,
  capability: "SPEECH",
  defaultBaseUrl: "",
  modelPlaceholder: "",
  speechModes: ["BATCH"],
  ...rest,
});

/**
 * The order is visible: the page lists both configured and addable providers in it. A slug recurs
 * across capabilities, so finding one definition takes both values, and each pair should occur
 * once because lookups stop at the first match.
 */
export const allModelProviderDefinitions: readonly ModelProviderDefinition[] = [
  ...offered("CHAT"),
  ...offered("EMBEDDING"),
  ...offered("RERANK"),
  speech("OPENAI", { batchBaseUrl: "https://api.openai.com/v1", batchModelPlaceholder: "gpt-transcribe" }),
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
    modelPlaceholder: "stt-rt-v6",
  }),
  speech("DEEPGRAM", {
    speechModes: BOTH_MODES,
    defaultBaseUrl: "wss://api.deepgram.com/v1/listen",
    batchBaseUrl: "https://api.deepgram.com/v1/listen",
    modelPlaceholder: "nova-3",
  }),
  speech("CUSTOM", { speechModes: BOTH_MODES }),
  ...offered("DECISION"),
  ...offered("MODERATION"),
  ...offered("VISUAL"),
];
