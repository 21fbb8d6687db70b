import type { Locale } from "@corvane/localization/locales.ts";

/** Requests from the main window and the meeting windows to the host, and the host's events for them. */
export const MEETING_WINDOW_REQUEST = "meetings:window-request";
export const MEETING_WINDOW_EVENT = "meetings:window-event";

export const MEETING_WINDOW_SURFACE = "meeting-window";

export interface MeetingScope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
}

/** Of the capture that the main window holds. Its other members pass through unchanged. */
export interface MeetingCaptureSnapshot {
  readonly active: boolean;
  readonly paused?: boolean;
  /** "start" while the microphone is on and the meeting isn't made yet. */
  readonly busy?: string | undefined;
  /** Why it has stopped, as the end of the key of a message. */
  readonly problem?: string | undefined;
  readonly meetingId?: string | undefined;
  /** Saved by an earlier run, to be continued or finished. */
  readonly recoveryId?: string | undefined;
  readonly interruptedMeetingId?: string | undefined;
  readonly syncingMeetingId?: string | undefined;
  readonly finishedMeetingId?: string | undefined;
  readonly levels?: readonly number[];
}

export const MEETING_APPEARANCES = ["light", "dark", "system"] as const;

export interface MeetingWindowContext<Snapshot extends MeetingCaptureSnapshot = MeetingCaptureSnapshot> {
  readonly scope: MeetingScope;
  readonly locale: Locale;
  readonly appearance: (typeof MEETING_APPEARANCES)[number];
  readonly capture?: Snapshot | undefined;
}

/** What a meeting window may read; the capture only if it is its own meeting's. */
export interface MeetingWindowState extends MeetingWindowContext {
  readonly id: string;
}

export const MEETING_WINDOW_COMMANDS = ["pause", "resume", "finish", "recover", "finishRecovery"] as const;
export type MeetingWindowCommand = (typeof MEETING_WINDOW_COMMANDS)[number];

/** What a meeting window has the main window show. */
export type MeetingWindowTarget =
  | { readonly route: string }
  /** A new work item for what somebody has taken on. */
  | {
      readonly meetingTitle: string;
      readonly text: string;
      readonly owner?: string | undefined;
      readonly due?: string | undefined;
    };

export type MeetingWindowRequest =
  // From the main window.
  | { readonly action: "update"; readonly context: MeetingWindowContext }
  | {
      readonly action: "open";
      readonly id: string;
      readonly title: string;
      readonly context: MeetingWindowContext;
    }
  /** The recording has ended, or nothing else needs the main window. */
  | { readonly action: "release" }
  // From a meeting window.
  | { readonly action: "read" | "ended" | "close" }
  | { readonly action: "control"; readonly command: MeetingWindowCommand }
  | { readonly action: "show"; readonly target: MeetingWindowTarget }
  | { readonly action: "watch" | "unwatch"; readonly subscriptionId: string };

export type MeetingWindowEvent =
  | { readonly type: "state"; readonly state: MeetingWindowState }
  | { readonly type: "command"; readonly id: string; readonly action: MeetingWindowCommand }
  | { readonly type: "show"; readonly target: MeetingWindowTarget }
  | { readonly type: "hidden"; readonly id: string }
  /** The user wants to do what would end the recording. "release" lets it happen. */
  | { readonly type: "ending" };
