/*
 * Takes in recorded sound over WebSockets and acknowledges it once it is stored. A ticket for one
 * meeting and epoch is traded for a connection by the first frame; later frames add their new
 * parts to the meeting's sound and wake the transcription. Tickets, connections and timers live in
 * memory only. A meeting that is being recorded without a connection has a timer, which marks it
 * as interrupted unless a sender comes back in time. State changes made by control requests arrive
 * through controlled, which drops connections that no longer fit.
 */
import { createHash } from "node:crypto";
import {
  liveFrameSchema,
  MAX_BATCH_PARTS,
  MAX_UPLOAD_WINDOW,
  type MeetingAudioChunk,
  type MeetingLiveFrame,
  type MeetingLiveReply,
} from "@corvane/client-sdk/meetings/liveProtocol.ts";
import type { MeetingStopRequest } from "@corvane/client-sdk/meetings/records.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { WebSocket } from "ws";
import { hashOf, newToken } from "../../login/secrets.ts";
import { isLoginSessionOpen } from "../../login/sessions.ts";
import { ApiError, type ControlPlane, type Principal, type WorkspaceCaller } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import { requireMembership } from "../../workspaces/membership.ts";
import { transcriptions } from "../analysis/services.ts";
import { getMeeting, meetingSounds, stopped, updateMeeting, type StoredMeeting } from "../store.ts";

const TICKET_LIFETIME_MS = 30_000;
const AUTHENTICATION_TIMEOUT_MS = 10_000;
/** A connection that comes back within this time was no interruption. */
const INTERRUPTION_MS = 30_000;
/** The system notices only after minutes that a computer has vanished. */
const PING_INTERVAL_MS = 5000;
/**
 * Checked only at each ping, so a silent socket is cut 20 to 25 seconds after its last message or
 * pong.
 */
const MAX_SILENCE_MS = 20_000;

interface Ticket {
  readonly holder: Principal;
  readonly workspaceId: string;
  readonly meetingId: string;
  readonly epoch: number;
  readonly expiresAt: number;
}

interface Connection {
  readonly socket: WebSocket;
  readonly holder: Principal;
  readonly workspaceId: string;
  readonly tenantId: string;
  readonly meetingId: string;
  readonly epoch: number;
  readonly controlViaRealtime: boolean;
}

/**
 * Node skips invalid base64 characters instead of throwing, so damage shows only in the length or
 * the checksum.
 */
function decodeChunk({ seq, bytes, audio, sha256 }: MeetingAudioChunk) {
  const content = Buffer.from(audio, "base64");
  const isWhole = content.length === bytes && createHash("sha256").update(content).digest("hex") === sha256;
  if (!isWhole) throw new ApiError(400, "MEETING_AUDIO_INVALID");
  return { seq, content };
}

/** The connections over which recordings arrive: one for each meeting, that of its current epoch. */
export class LiveRecordings {
  readonly #plane: ControlPlane;
  readonly #tickets = new Map<string, Ticket>();
  readonly #connections = new Map<string, Connection>();
  /**
   * At most one timer for each meeting, set only while it is being recorded and has no connection.
   */
  readonly #interruptions = new Map<string, NodeJS.Timeout>();

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  issueTicket(
    { actorId, sessionId }: WorkspaceCaller,
    { workspaceId, id: meetingId, epoch }: StoredMeeting,
  ): string {
    const now = this.#plane.now();
    // A Map keeps the order of insertion and all tickets live equally long, so the first one that
    // is still valid ends the sweep.
    for (const [key, { expiresAt }] of this.#tickets) {
      if (expiresAt > now) break;
      this.#tickets.delete(key);
    }
    const ticket = newToken("mt_");
    const expiresAt = now + TICKET_LIFETIME_MS;
    // Only the hash is kept; the ticket itself exists nowhere but in the answer to the caller.
    this.#tickets.set(hashOf(ticket), {
      holder: { actorId, sessionId },
      workspaceId,
      meetingId,
      epoch,
      expiresAt,
    });
    return ticket;
  }

  /**
   * Until a start frame has been accepted, connection is undefined and the deadline runs.
   * Afterwards each frame goes to #receive, and any failure on the way sends one error and closes
   * the socket.
   */
  serve(socket: WebSocket): void {
    const deadline = setTimeout(() => socket.terminate(), AUTHENTICATION_TIMEOUT_MS).unref();
    let connection: Connection | undefined;
    // A monotonic clock, so that a change of the system time neither cuts a live socket nor keeps
    // a dead one.
    let heardAt = performance.now();
    const silence = () => performance.now() - heardAt;
    const heartbeat = setInterval(() => {
      if (silence() < MAX_SILENCE_MS) socket.ping();
      else socket.terminate();
    }, PING_INTERVAL_MS).unref();
    socket.on("pong", () => (heardAt = performance.now()));
    const send = (reply: MeetingLiveReply) => socket.send(JSON.stringify(reply));
    const fail = (failure: unknown) => {
      const isOwn = failure instanceof ApiError;
      if (!isOwn) console.error("[control-plane] A recording was not stored.", failure);
      // Senders try again when there is no space, and give up after anything else.
      send({ type: "error", code: isOwn ? failure.message : "MEETING_STORAGE_UNAVAILABLE" });
      socket.close();
    };
    socket.on("close", () => {
      clearTimeout(deadline);
      clearInterval(heartbeat);
      // The silence before the close is passed on, so that it counts towards the time allowed for
      // coming back.
      if (connection) this.#closed(connection, silence());
    });
    socket.on("message", (content: Buffer) => {
      // Frames that were already on their way when the socket began to close are dropped, so
      // nothing is stored after a reported failure.
      if (socket.readyState !== socket.OPEN) return;
      heardAt = performance.now();
      try {
        const frame = tryParse(liveFrameSchema, parseJson(content.toString()));
        if (!frame) throw new ApiError(400, "MEETING_PROTOCOL_INVALID");
        if (connection) {
          // Not awaited, so several frames can be in work at once. They still keep their order,
          // because #receive checks the sequence and queues the sound before it first waits.
          this.#receive(connection, frame, send).catch(fail);
          return;
        }
        clearTimeout(deadline);
        connection = this.#start(socket, frame);
        // Tickets don't outlive a restart: the sender gets another.
        if (!connection) return socket.close();
        // A stop that was requested while nobody was connected reached no socket, so the ready
        // reply carries it.
        const { requestedStop } = this.#meetingOf(connection);
        send({
          type: "ready",
          requestId: frame.requestId,
          payload: { ...(requestedStop && { requestedStop }) },
          uploadWindow: MAX_UPLOAD_WINDOW,
          uploadBatchParts: MAX_BATCH_PARTS,
          uploadQueuedMs: 0,
        });
      } catch (failure) {
        fail(failure);
      }
    });
  }

  /** Cuts connections of earlier epochs, and notices when a recording that nobody sends has been interrupted. */
  controlled(meeting: StoredMeeting): void {
    const connection = this.#connections.get(meeting.id);
    // After a pause or an order to finish, the connection leaves the map but its socket stays
    // open. Frames still get through, since #receive doesn't consult the map; that is how the last
    // sound arrives while the meeting is stopping.
    if (connection && (connection.epoch !== meeting.epoch || meeting.captureState !== "RECORDING")) {
      this.#connections.delete(meeting.id);
      // Its last acknowledgements are still on their way.
      if (connection.epoch !== meeting.epoch) connection.socket.close();
    }
    this.watch(meeting);
    if (meeting.captureState === "STOPPED") this.#ended(meeting);
  }

  /** Call it at the start for what was being recorded. */
  watch(meeting: StoredMeeting, silentForMs = 0): void {
    // Whatever the state, the earlier timer goes first: calling this again restarts the wait, and
    // calling it for a connected meeting merely cancels it.
    clearTimeout(this.#interruptions.get(meeting.id));
    this.#interruptions.delete(meeting.id);
    if (meeting.captureState !== "RECORDING" || this.#connections.has(meeting.id)) return;
    const interrupt = () => {
      this.#interruptions.delete(meeting.id);
      try {
        // Read afresh, since the meeting may have been paused, stopped or deleted while the timer
        // ran.
        const current = getMeeting(this.#plane, meeting, meeting.id);
        if (current.captureState === "RECORDING" && !this.#connections.has(meeting.id))
          updateMeeting(this.#plane, meeting, meeting.id, { captureState: "INTERRUPTED" });
      } catch (failure) {
        if (!(failure instanceof ApiError)) throw failure;
      }
    };
    // A socket that was silent for 22 seconds before it closed leaves 8 for coming back. Beyond 30
    // the delay is negative, which Node treats as almost none.
    this.#interruptions.set(meeting.id, setTimeout(interrupt, INTERRUPTION_MS - silentForMs).unref());
  }

  /**
   * False after a pause too, even if the socket is still open.
   */
  isConnected(meetingId: string): boolean {
    return this.#connections.has(meetingId);
  }

  /** For senders that don't follow the workspace's events. */
  requestStop(meetingId: string, action: MeetingStopRequest): void {
    const connection = this.#connections.get(meetingId);
    if (!connection || connection.controlViaRealtime) return;
    const event: MeetingLiveReply = {
      type: "event",
      payload: { type: "capture.stop.requested", payload: { action } },
    };
    connection.socket.send(JSON.stringify(event));
  }

  close(): void {
    for (const timer of this.#interruptions.values()) clearTimeout(timer);
    this.#interruptions.clear();
  }

  #start(socket: WebSocket, frame: MeetingLiveFrame): Connection | undefined {
    if (frame.type !== "start") throw new ApiError(400, "MEETING_PROTOCOL_INVALID");
    const key = hashOf(frame.ticket);
    const ticket = this.#tickets.get(key);
    // Removed before any check, so a ticket works once, even if the start then fails.
    this.#tickets.delete(key);
    if (!ticket || ticket.expiresAt <= this.#plane.now()) return undefined;
    const { workspaceId, meetingId, epoch, controlViaRealtime = false } = frame;
    if (ticket.workspaceId !== workspaceId || ticket.meetingId !== meetingId || ticket.epoch !== epoch)
      throw new ApiError(403, "MEETING_ACCESS_DENIED");
    const { tenantId } = requireMembership(this.#plane, ticket.holder, workspaceId);
    const connection = {
      socket,
      holder: ticket.holder,
      workspaceId,
      tenantId,
      meetingId,
      epoch,
      controlViaRealtime,
    };
    // Looked up before the connection is registered: a ticket of an outdated epoch throws here and
    // leaves the present connection alone.
    const meeting = this.#meetingOf(connection);
    // The replaced socket's close event comes after the new entry is in the map, so #closed
    // ignores it and starts no timer.
    this.#connections.get(meetingId)?.socket.close();
    this.#connections.set(meetingId, connection);
    this.watch(meeting);
    return connection;
  }

  /** Checked for each frame, so that signing out or leaving the workspace ends the recording's way here. */
  #meetingOf({ holder, workspaceId, tenantId, meetingId, epoch }: Connection): StoredMeeting {
    requireMembership(this.#plane, holder, workspaceId);
    if (!isLoginSessionOpen(this.#plane, holder.sessionId)) throw new ApiError(403, "MEETING_ACCESS_DENIED");
    const meeting = getMeeting(this.#plane, { tenantId, workspaceId, actorId: holder.actorId }, meetingId);
    // Frames of a sender that has been superseded fail here, even if they arrive before its socket
    // is closed.
    if (meeting.epoch !== epoch) throw new ApiError(409, "MEETING_EPOCH_CONFLICT");
    return meeting;
  }

  async #receive(
    connection: Connection,
    frame: MeetingLiveFrame,
    send: (reply: MeetingLiveReply) => void,
  ): Promise<void> {
    if (frame.type === "start") throw new ApiError(400, "MEETING_PROTOCOL_INVALID");
    const meeting = this.#meetingOf(connection);
    const parts = frame.type === "audio_batch" ? frame.parts : [frame];
    const seq = parts.at(-1)?.seq ?? 0;
    const sound = this.#plane.service(meetingSounds).of(meeting.id);
    // Counts sound that is still being written, so a sender needn't wait for one acknowledgement
    // before the next frame.
    let { lastSeq, samples } = sound.received;
    // If 7 is the last chunk received and 32000 samples are there, a batch of 7 and 8 skips 7, and
    // 8 must start at sample 32000. With 6400 bytes it brings the count to 35200. Chunks sent
    // again pass even when the meeting has stopped; only new ones are refused.
    const fresh = parts.flatMap((part) => {
      // Sent again, since its acknowledgement was lost.
      if (part.seq <= lastSeq) return [];
      if (part.seq !== lastSeq + 1 || part.sampleStart !== samples || meeting.captureState === "STOPPED")
        throw new ApiError(409, "MEETING_SEQUENCE_CONFLICT");
      lastSeq = part.seq;
      samples += part.bytes / 2;
      return [decodeChunk(part)];
    });
    // A frame with nothing new still waits for pending writes, because its acknowledgement
    // promises that the sound is stored.
    if (fresh.length > 0) await sound.append(fresh);
    else await sound.settled();
    // What another frame had brought may have failed meanwhile.
    if (sound.stored.lastSeq < seq) throw new Error("MEETING_STORAGE_UNAVAILABLE");
    send({
      type: "ack",
      requestId: frame.requestId,
      payload: { seq },
      uploadQueuedMs: sound.delayMs,
    });
    // The meeting is read again in there, since the order to finish may have come while the sound
    // was being written.
    const ended = this.#finishWhenComplete(connection, sound.stored.lastSeq);
    if (ended) this.#ended(ended);
    else this.#plane.service(transcriptions).wake(meeting);
  }

  /** The last of the sound may come after the order to finish. */
  #finishWhenComplete({ meetingId, workspaceId, tenantId, holder }: Connection, storedSeq: number) {
    const owner = { tenantId, workspaceId, actorId: holder.actorId };
    const { captureState, stopSeq } = getMeeting(this.#plane, owner, meetingId);
    // Without a stopSeq the comparison is with Infinity, so the meeting isn't stopped here.
    return captureState === "STOPPING" && storedSeq >= (stopSeq ?? Infinity)
      ? updateMeeting(this.#plane, owner, meetingId, (meeting) => stopped(this.#plane, meeting))
      : undefined;
  }

  #ended(meeting: StoredMeeting): void {
    // Not awaited: releasing waits for pending writes and closes the file, and a failure there is
    // logged without undoing the stop.
    this.#plane
      .service(meetingSounds)
      .release(meeting.id)
      .catch((failure: unknown) => console.error("[control-plane] A recording was not closed.", failure));
    this.#plane.service(transcriptions).wake(meeting);
  }

  #closed(connection: Connection, silentForMs: number): void {
    const { meetingId, workspaceId, tenantId, holder } = connection;
    // Compares the connection itself, not just the meeting: one that was replaced or dropped must
    // not start a timer for its successor.
    if (this.#connections.get(meetingId) !== connection) return;
    this.#connections.delete(meetingId);
    try {
      const meeting = getMeeting(this.#plane, { tenantId, workspaceId, actorId: holder.actorId }, meetingId);
      this.watch(meeting, silentForMs);
    } catch {
      // The meeting is gone, or the server is stopping.
    }
  }
}

export const liveRecordings = serviceKey<LiveRecordings>("live recordings");
