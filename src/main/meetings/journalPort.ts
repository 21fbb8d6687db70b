import type { MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";

export const CAPTURE_CONTROLS = ["connect", "resume", "pause", "finish", "interrupt"] as const;
export type CaptureControl = (typeof CAPTURE_CONTROLS)[number];

/** The meeting being captured, with the request to the server that may or may not have arrived. */
export interface MeetingCaptureCheckpoint {
  readonly id: string;
  /** Unknown when the file that said it was damaged: the server knows it. */
  readonly epoch?: number | undefined;
  readonly pending?:
    | { readonly action: CaptureControl; readonly lastSeq: number; readonly key: string }
    | undefined;
}

/** What of a recording outlives the connection and this process: one meeting for each account and workspace. */
export interface CaptureJournal {
  /** Entitles this computer to go on with its recordings. */
  ownerKey(): Promise<string>;
  checkpoint(): Promise<MeetingCaptureCheckpoint | undefined>;
  save(checkpoint: MeetingCaptureCheckpoint): Promise<void>;
  append(meetingId: string, chunk: MeetingAudioChunk): Promise<void>;
  /** Nothing when it is missing or damaged. */
  chunk(meetingId: string, seq: number): Promise<MeetingAudioChunk | undefined>;
  /**
   * In the order of their numbers; without their sound when only the headers are asked for. Of a damaged one
   * only the number is known: it has no bytes.
   */
  chunks(meetingId: string, headersOnly: boolean): Promise<MeetingAudioChunk[]>;
  acknowledge(meetingId: string, seq: number): Promise<void>;
  markFinishing(meetingId: string): Promise<void>;
  finishing(meetingId: string): Promise<boolean>;
  clear(meetingId: string): Promise<void>;
  /** Lets the next recording begin, and leaves this one's sound where it is. */
  setAside(): Promise<void>;
}
