/*
 * Moves a recording from one capture state to the next when its computer connects, resumes,
 * pauses, finishes or is interrupted. The key and epoch are checked first, then the change is
 * computed from the stored meeting within its update, and the live connections hear of it after
 * the commit. Connecting and resuming raise the epoch, which shuts out whoever still uses the
 * earlier one.
 */
import type { CaptureControlBody } from "@corvane/client-sdk/controlPlane/operations/meetings.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import {
  getMeeting,
  hashKey,
  soundOf,
  stopped,
  updateMeeting,
  type MeetingFields,
  type StoredMeeting,
} from "../store.ts";
import { liveRecordings } from "./liveRecordings.ts";

type Control = "connect" | "resume" | "pause" | "finish" | "interrupt";

const conflict = () => new ApiError(409, "MEETING_STATE_CONFLICT");

/** Only the computer that began a recording goes on with it, and only from where the recording stands. */
export function requireCapture(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  meetingId: string,
  { captureKey, epoch }: Pick<CaptureControlBody, "captureKey" | "epoch">,
): StoredMeeting {
  const meeting = getMeeting(plane, caller, meetingId);
  if (meeting.captureKeyHash !== hashKey(captureKey)) throw new ApiError(403, "MEETING_ACCESS_DENIED");
  if (meeting.epoch !== epoch) throw new ApiError(409, "MEETING_EPOCH_CONFLICT");
  return meeting;
}

/**
 * The order of the cases carries the rules: an abandoned recording may connect even when stopped,
 * a stopped one refuses everything else, and one that is stopping still accepts connect and
 * finish, but neither resume nor pause.
 */
function changeFor(
  plane: ControlPlane,
  control: Control,
  meeting: StoredMeeting,
  lastSeq: number,
): Partial<MeetingFields> {
  const { captureState, epoch, requestedStop } = meeting;
  const { lastSeq: storedSeq } = soundOf(plane, meeting);
  // Its computer is back, with sound that nobody else had.
  if (control === "connect" && meeting.isAbandoned)
    return {
      epoch: epoch + 1,
      captureState: "INTERRUPTED",
      isAbandoned: false,
      stopSeq: null,
      sound: null,
      minutesState: null,
    };
  if (captureState === "STOPPED") throw conflict();
  if (control === "connect") return { epoch: epoch + 1 };
  // With chunk 41 stored, finishing at 41 stops at once. With only 38 stored, the meeting waits in
  // STOPPING with stopSeq 41 until the live connection has brought the rest.
  if (control === "finish")
    return storedSeq >= lastSeq
      ? { ...stopped(plane, meeting), stopSeq: storedSeq }
      : { captureState: "STOPPING", stopSeq: lastSeq };
  if (captureState === "STOPPING") throw conflict();
  if (control === "resume") return { captureState: "RECORDING", epoch: epoch + 1 };
  // Whoever pauses has sent everything before.
  if (storedSeq < lastSeq) throw new ApiError(409, "MEETING_SEQUENCE_CONFLICT");
  // A requested finish outlasts the pause; any other request is cleared by it.
  return {
    captureState: control === "pause" ? "PAUSED" : "INTERRUPTED",
    requestedStop: requestedStop === "finish" ? "finish" : null,
  };
}

export function controlCapture(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  meetingId: string,
  control: Control,
  body: CaptureControlBody,
): StoredMeeting {
  requireCapture(plane, caller, meetingId, body);
  const changed = updateMeeting(plane, caller, meetingId, (meeting) =>
    changeFor(plane, control, meeting, body.lastSeq),
  );
  plane.afterCommit(() => plane.service(liveRecordings).controlled(changed));
  return changed;
}
