import type { MeetingCaptureSnapshot } from "../../../../src/shared/meetings/meetingWindow.ts";

export type CaptureProblem =
  /** It goes on when there is one, unless the member pauses it. */
  | "microphoneLost"
  /** The computer has, and the recording waits for its member. */
  | "slept"
  | "microphoneDenied"
  | "microphoneMissing"
  /** The host has let go of the recording. What was saved can be continued. */
  | "interrupted";

/** The recording as every window shows it; the main window's is passed on to the meeting's own. */
export interface CaptureSnapshot extends MeetingCaptureSnapshot {
  readonly paused: boolean;
  /** From 0 to 1, the latest last. */
  readonly levels: readonly number[];
  readonly recordedMs: number;
  readonly busy?: "start" | "resume" | "finish" | "finishRecovery" | undefined;
  /** Sound waits on this computer for a connection; nothing is lost. */
  readonly delayed: boolean;
  /** Sound that only the page has, as while the disk is full. */
  readonly heldMs: number;
  /** While it starts: it records already, and gets its meeting when there is a connection. */
  readonly waiting: boolean;
  /** How many recordings have ended before they got a meeting. They are sent by themselves. */
  readonly unsent: number;
  readonly problem?: CaptureProblem | undefined;
}

export const METER_LENGTH = 24;

export const IDLE_CAPTURE: CaptureSnapshot = {
  active: false,
  paused: false,
  levels: Array.from({ length: METER_LENGTH }, () => 0),
  recordedMs: 0,
  delayed: false,
  heldMs: 0,
  waiting: false,
  unsent: 0,
};

/** What a screen does with the recording, wherever the microphone is. Calls resolve to false when refused. */
export interface MeetingCaptureView {
  readonly get: () => CaptureSnapshot;
  readonly subscribe: (listener: () => void) => () => void;
  /** Continues the saved recording when there is one. Answers its meeting. */
  readonly start: (isCurrent?: () => boolean) => Promise<string | false>;
  readonly setCapturePaused: (paused: boolean) => Promise<boolean>;
  /** Also ends a recording that waits for its meeting. */
  readonly stop: () => Promise<boolean>;
  /** Finishes the recording that an earlier run has left. */
  readonly finishRecovery: () => Promise<boolean>;
}
