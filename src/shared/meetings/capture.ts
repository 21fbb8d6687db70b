import type {
  MeetingCapabilities,
  MeetingCaptureRecord,
  MeetingStopRequest,
} from "@corvane/client-sdk/meetings/records.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/** What the page that holds the microphone tells the host, which does everything else of a recording. */
export type MeetingCaptureCommand =
  | { readonly action: "status" }
  /** Continues the saved meeting when one is named, else begins a new one, which may have begun earlier. */
  | {
      readonly action: "start";
      readonly locale: Locale;
      readonly meetingId?: string;
      readonly startedAt?: string;
    }
  /** At most 16384 bytes of 16-bit mono PCM at 16 kHz, as base64. */
  | { readonly action: "audio"; readonly audio: string }
  | { readonly action: "pause" }
  | { readonly action: "resume"; readonly epoch?: number }
  /** Follow it with "finishSaved" when it answers `syncingMeetingId`. */
  | { readonly action: "finish" }
  | { readonly action: "finishSaved"; readonly meetingId?: string }
  | { readonly action: "interrupt" }
  | { readonly action: "recover" };

export interface MeetingCaptureSession extends MeetingCaptureRecord {
  readonly requestedStop?: MeetingStopRequest | undefined;
}

export interface MeetingCaptureResults {
  /** Nothing while a capture is live; else the id of a saved meeting, or that of one that is being finished. */
  readonly status: { readonly syncingMeetingId: string } | string | undefined;
  readonly start: {
    readonly session: MeetingCaptureSession;
    readonly capabilities: MeetingCapabilities;
    /** Whether the host keeps sound on disk that the server has not yet. */
    readonly localBuffer: boolean;
  };
  readonly audio:
    | { readonly requestedStop?: MeetingStopRequest | undefined; readonly delayed: boolean }
    | MeetingStopRequest
    | undefined;
  readonly pause: "ignored" | MeetingStopRequest | undefined;
  readonly resume: "ignored" | MeetingStopRequest | undefined;
  readonly finish: { readonly syncingMeetingId: string } | undefined;
  readonly finishSaved: undefined;
  readonly interrupt: undefined;
  readonly recover: undefined;
}

/** `meetings.capture` of the bridge, bound to a workspace. */
export type MeetingCapturePort = <Command extends MeetingCaptureCommand>(
  command: Command,
) => Promise<MeetingCaptureResults[Command["action"]]>;
