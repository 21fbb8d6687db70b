import type {
  CaptureComponentStatus,
  WebCaptureMetadata,
  WebCaptureSummary,
} from "@corvane/client-sdk/knowledge/capture.ts";

/** Who captures, and for which workspace. */
export interface CaptureScope {
  /** The workspace's knowledge-centre path. */
  readonly base: string;
  readonly actorId: string;
  /** The login, which outlives its tokens. */
  readonly sessionId: string;
}

export interface CaptureOutput {
  readonly filename: string;
  /** The Word document. */
  readonly bytes: Uint8Array;
  readonly metadata: WebCaptureMetadata;
  readonly result: WebCaptureSummary;
}

export type CaptureProgress = (stage: string) => void;

/** Fails with one of the capture codes as its message, or with the signal's reason. */
export type Capture = (url: string, signal: AbortSignal, progress: CaptureProgress) => Promise<CaptureOutput>;

/** A separately installed program that captures pages. */
export interface CaptureComponent {
  status(): Promise<CaptureComponentStatus>;
  install(): Promise<CaptureComponentStatus>;
  /** The verified program that is installed now, if any. */
  current(): Promise<Capture | undefined>;
}
