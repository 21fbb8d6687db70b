import type { KnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import type { MeetingClient } from "@corvane/client-sdk/meetings/client.ts";
import type {
  Meeting,
  MeetingExportKind,
  MeetingMinutes,
  MeetingRequirement,
} from "@corvane/client-sdk/meetings/records.ts";
import { createContext, use, useSyncExternalStore } from "react";
import type { DictationController } from "../dictation/controller.ts";
import type { WikiNoteSave } from "../personalWiki/dialogs/SaveToWikiDialog.tsx";
import { IDLE_CAPTURE, type CaptureSnapshot, type MeetingCaptureView } from "./capture/view.ts";

export type MeetingScreenClient = MeetingClient & {
  /** Resolves to false when the user cancels. */
  readonly downloadExport: (id: string, resultVersion: number, kind: MeetingExportKind) => Promise<boolean>;
};

/** What every part of the meeting screens needs. */
export interface Meetings {
  readonly client: MeetingScreenClient;
  /** Absent in a window whose meeting isn't being recorded on this computer. */
  readonly capture: MeetingCaptureView | undefined;
  readonly dictation?: DictationController | undefined;
  /** Opens the settings of what a workspace lacks, for those who may change them. */
  readonly onConfigure?: Readonly<Record<MeetingRequirement, (() => void) | undefined>>;
  /** Shows the documents that answers rest on. */
  readonly knowledge?: KnowledgeCenterClient | undefined;
  /** Offers a work item for what somebody has taken on. */
  readonly onCreateTask?:
    | ((task: MeetingMinutes["tasks"][number], meeting: Pick<Meeting, "title">) => void)
    | undefined;
  /** Saves the minutes as a note. */
  readonly wikiSave?: WikiNoteSave | undefined;
  /** Shows a meeting in its own window. */
  readonly openLive?: ((meetingId: string) => void) | undefined;
}

export const MeetingsContext = createContext<Meetings | undefined>(undefined);

export function useMeetings(): Meetings {
  const meetings = use(MeetingsContext);
  if (!meetings) throw new Error("MEETING_CLIENT_UNAVAILABLE");
  return meetings;
}

const never = () => () => undefined;

/** Select a stored value or a primitive. */
export const useCapture = <Value>(
  capture: MeetingCaptureView | undefined,
  select: (snapshot: CaptureSnapshot) => Value,
): Value => useSyncExternalStore(capture?.subscribe ?? never, () => select(capture?.get() ?? IDLE_CAPTURE));
