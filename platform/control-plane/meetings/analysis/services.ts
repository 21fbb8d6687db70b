import { serviceKey } from "../../services.ts";
import type { StoredMeeting } from "../store.ts";

export interface Transcriptions {
  /** There is more sound, or the recording is over. After a failure it waits a while, unless somebody asks. */
  wake(meeting: StoredMeeting, isAsked?: boolean): void;
  /** What is being said right now. */
  partial(meetingId: string): { readonly startMs: number; readonly text: string } | undefined;
  close(): Promise<void>;
}

export const transcriptions = serviceKey<Transcriptions>("meeting transcriptions");
