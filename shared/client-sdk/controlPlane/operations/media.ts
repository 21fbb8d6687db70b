/*
 * Defines the schemas, limits and result types for speech and media, and the table of requests
 * that uses them. Transcription and analysis return their result directly and get a long timeout.
 * File transcription and media generation instead start a job, whose id then serves to read its
 * state; speech jobs can also be cancelled or retried, and generated content has its own request.
 * The chunk check is shared by whole requests and stream chunks, which differ in their size limit.
 */
import * as z from "zod/mini";
import type { SpeechMode } from "../../modelProviders/speechSettings.ts";
import { boundedString, integer, line, multiline, uuid } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

export interface WorkspaceSpeechAvailability {
  readonly available: boolean;
  readonly mode: SpeechMode;
  readonly provider: string;
  readonly model: string;
  readonly language: string;
}

export interface WorkspaceSpeechTranscription {
  /** All that was recognised in the session so far; in batch mode it is empty until the final chunk. */
  readonly text: string;
  readonly provider: string;
  readonly model: string;
  readonly receiptId: string;
}

export interface MediaJob {
  readonly id: string;
  readonly status: "QUEUED" | "RUNNING" | "SUCCEEDED" | "FAILED" | "CANCELLED";
  readonly provider: string;
  readonly model: string;
  /**
   * The type ties neither this to "FAILED" nor a speech job's `text` to "SUCCEEDED", so check
   * `status` and still allow for an absent value.
   */
  readonly errorCode?: string;
}

export interface SpeechFileJob extends MediaJob {
  readonly fileId: string;
  readonly text?: string;
}

export interface MediaGenerationJob extends MediaJob {
  readonly mediaType?: string;
  readonly length?: number;
}

export interface MediaAnalysisResult {
  readonly text: string;
  readonly provider: string;
  readonly model: string;
}

/**
 * Counts base64 characters, four for every three bytes: 12,000,000 bytes, or 6,000,000 samples of
 * 16 bits. That is 375 seconds at 16 kHz but only 125 at 48 kHz. The transcription request's body
 * limit is derived from this, with 1024 added for the JSON around the audio.
 */
export const MAX_SPEECH_AUDIO_LENGTH = 16_000_000;
/**
 * 196,608 characters hold 147,456 bytes, or 73,728 samples: about 1.5 seconds at 48 kHz.
 */
export const MAX_SPEECH_STREAM_AUDIO_LENGTH = 192 * 1024;
export const IMAGE_ASPECT_RATIOS = ["1:1", "3:2", "2:3"] as const;
export const VIDEO_ASPECT_RATIOS = ["16:9", "9:16"] as const;

export const speechOpening = z.lazy(() =>
  z.object({ sessionId: uuid, sampleRate: integer(8000, 48_000), language: line(20, 0) }),
);

/** Audio is 16-bit little-endian mono PCM. Only the final chunk may be empty. */
export const speechChunk = (maxLength: number) =>
  z
    .object({ audioBase64: boundedString(maxLength), final: z.boolean() })
    .check(
      z.refine(({ audioBase64, final }) =>
        audioBase64 === "" ? final : /^[A-Za-z0-9+/]+={0,2}$/.test(audioBase64),
      ),
    );

export const speechStreamChunk = z.lazy(() => speechChunk(MAX_SPEECH_STREAM_AUDIO_LENGTH));
/**
 * Both halves parse the same object and their results are merged. This works because `z.object`
 * ignores keys it doesn't know; a strict object on either side would refuse the other's fields.
 */
export const speechRequest = z.lazy(() =>
  z.intersection(speechOpening, speechChunk(MAX_SPEECH_AUDIO_LENGTH)),
);

const analysisRequest = z.lazy(() =>
  z.object({
    fileId: uuid,
    question: multiline(8000, 1),
    /** The conversation's model; it is used if it can see. */
    provider: z.optional(z.string()),
    model: z.optional(z.string()),
  }),
);

/**
 * A request without `kind` is for an image; a video has to say so. Strict objects make a mixed
 * request fail instead of losing fields: `{ prompt: "a", seconds: 5 }` fits neither branch, as the
 * first refuses `seconds` and the second lacks its `kind`.
 */
export const mediaGenerationRequest = z.lazy(() =>
  z.union([
    z.strictObject({
      kind: z.optional(z.literal("IMAGE")),
      prompt: multiline(8000, 1),
      aspectRatio: z.optional(z.enum(IMAGE_ASPECT_RATIOS)),
    }),
    z.strictObject({
      kind: z.literal("VIDEO"),
      prompt: multiline(8000, 1),
      aspectRatio: z.optional(z.enum(VIDEO_ASPECT_RATIOS)),
      seconds: z.optional(integer(1, 60)),
    }),
  ]),
);

export type SpeechOpening = z.infer<typeof speechOpening>;
export type SpeechChunk = z.infer<typeof speechStreamChunk>;
export type MediaAnalysisRequest = z.infer<typeof analysisRequest>;
type MediaGenerationRequest = z.infer<typeof mediaGenerationRequest>;
export type VideoGenerationRequest = Extract<MediaGenerationRequest, { kind: "VIDEO" }>;
/**
 * Defined by exclusion because the image's `kind` is optional: `Extract` with `{ kind: "IMAGE" }`
 * would match nothing and give `never`.
 */
export type ImageGenerationRequest = Exclude<MediaGenerationRequest, VideoGenerationRequest>;

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const SPEECH_JOBS = `${WORKSPACE}/speech/file-jobs`;
const GENERATION_JOBS = `${WORKSPACE}/media/generation-jobs`;
const ids = ["tenantId", "workspaceId"] as const;
/**
 * 300,000 ms, for the two requests that wait for a model's answer. Those that start or read jobs
 * don't set it.
 */
const MODEL_TIMEOUT_MS = 5 * 60_000;

/**
 * Stands apart from the table below, and unlike its paths has no placeholders for tenant or
 * workspace.
 */
export const SPEECH_STREAM_PATH = "/v1/speech/ws";

/** Speech and media through the workspace's providers. */
export const mediaOperations = {
  getWorkspaceSpeechAvailabilityV1: operation(
    `GET ${WORKSPACE}/speech/availability`,
    ...ids,
  ).returns<WorkspaceSpeechAvailability>(),
  transcribeWorkspaceSpeechV1: operation(
    `POST ${WORKSPACE}/speech/transcriptions`,
    ...ids,
    body(speechRequest),
  )
    .role("VIEWER")
    .timeout(MODEL_TIMEOUT_MS)
    .maxBody(MAX_SPEECH_AUDIO_LENGTH + 1024)
    .returns<WorkspaceSpeechTranscription>(),
  startSpeechFileJobV1: operation(
    `POST ${SPEECH_JOBS}`,
    ...ids,
    body(z.lazy(() => z.object({ fileId: uuid }))),
  )
    .creates()
    .role("VIEWER")
    .returns<SpeechFileJob>(),
  getSpeechFileJobV1: operation(`GET ${SPEECH_JOBS}/{jobId}`, ...ids, "jobId").returns<SpeechFileJob>(),
  cancelSpeechFileJobV1: operation(`POST ${SPEECH_JOBS}/{jobId}:cancel`, ...ids, "jobId")
    .role("VIEWER")
    .returns<SpeechFileJob>(),
  retrySpeechFileJobV1: operation(`POST ${SPEECH_JOBS}/{jobId}:retry`, ...ids, "jobId")
    .role("VIEWER")
    .returns<SpeechFileJob>(),
  analyzeMediaV1: operation(`POST ${WORKSPACE}/media/analyses`, ...ids, body(analysisRequest))
    .role("VIEWER")
    .timeout(MODEL_TIMEOUT_MS)
    .returns<MediaAnalysisResult>(),
  startMediaGenerationJobV1: operation(`POST ${GENERATION_JOBS}`, ...ids, body(mediaGenerationRequest))
    .creates()
    .role("VIEWER")
    .returns<MediaGenerationJob>(),
  getMediaGenerationJobV1: operation(
    `GET ${GENERATION_JOBS}/{jobId}`,
    ...ids,
    "jobId",
  ).returns<MediaGenerationJob>(),
  getMediaGenerationContentV1: operation(`GET ${GENERATION_JOBS}/{jobId}/content`, ...ids, "jobId").returns<{
    readonly contentUri: string;
  }>(),
};
