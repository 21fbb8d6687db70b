import * as z from "zod/mini";
import { count, sha256Hex, uuid } from "../validation/schemas.ts";
import type { MeetingStopRequest } from "./records.ts";

/** The WebSocket over which a recording's sound reaches the server. Every frame gets one reply with its `requestId`. */

export const MEETING_LIVE_PROTOCOL = "meeting-live/1";
export const MAX_CHUNK_BYTES = 16_384;
export const MAX_UPLOAD_WINDOW = 4;
export const MAX_BATCH_PARTS = 8;

/** 16-bit mono PCM at 16 kHz. */
const chunkFields = {
  seq: count,
  /** How many samples the meeting has before it. */
  sampleStart: count,
  bytes: count.check(z.refine((bytes) => bytes > 0 && bytes <= MAX_CHUNK_BYTES && bytes % 2 === 0)),
  audio: z.string(),
  sha256: sha256Hex,
};

const requestId = uuid;

export const audioChunkSchema = z.lazy(() => z.object(chunkFields));

export const liveFrameSchema = z.lazy(() =>
  z.discriminatedUnion("type", [
    z.object({
      type: z.literal("start"),
      requestId,
      protocol: z.literal(MEETING_LIVE_PROTOCOL),
      ticket: z.string(),
      workspaceId: uuid,
      meetingId: uuid,
      epoch: count,
      after: count,
      /** The sender keeps unacknowledged sound, and may have several frames under way. */
      audioUpload: z.optional(z.boolean()),
      /** Stop requests reach the sender by the workspace's live events. */
      controlViaRealtime: z.optional(z.boolean()),
    }),
    z.object({ type: z.literal("audio_chunk"), requestId, ...chunkFields }),
    z.object({
      type: z.literal("audio_batch"),
      requestId,
      parts: z.array(z.object(chunkFields)).check(z.minLength(2), z.maxLength(MAX_BATCH_PARTS)),
    }),
  ]),
);

export type MeetingLiveFrame = z.infer<typeof liveFrameSchema>;

export interface MeetingAudioChunk {
  readonly seq: number;
  readonly sampleStart: number;
  readonly bytes: number;
  /** Base64. */
  readonly audio: string;
  /** Of the decoded bytes. */
  readonly sha256: string;
}

export type MeetingLiveReply =
  | {
      readonly type: "ready";
      readonly requestId: string;
      readonly payload: { readonly requestedStop?: MeetingStopRequest | undefined };
      readonly uploadWindow: number;
      readonly uploadBatchParts: number;
      readonly uploadQueuedMs: number;
    }
  | {
      readonly type: "ack";
      readonly requestId: string;
      readonly payload: { readonly seq: number };
      readonly uploadQueuedMs: number;
    }
  | { readonly type: "error"; readonly code: string }
  | {
      readonly type: "event";
      readonly payload: {
        readonly type: "capture.stop.requested";
        readonly payload: { readonly action: MeetingStopRequest };
      };
    };
