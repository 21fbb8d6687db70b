import {
  REALTIME_HEARTBEAT_MS,
  REALTIME_PROTOCOL_VERSION,
  type OpenRequest,
  type ServerFrame,
} from "@corvane/client-sdk/realtime/protocol.ts";
import type { RealtimeScope } from "@corvane/client-sdk/realtime/scopes.ts";
import { isVisibleTo, latestCursor, readEvents, subscribeToEvents } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { isLoginSessionOpen } from "../login/sessions.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { requireMembership } from "../workspaces/membership.ts";
import { canReceive, canSubscribe, type RealtimeReader } from "./access.ts";
import { realtimeTickets, type TicketHolder } from "./tickets.ts";

/** A frame holds up the heartbeats behind it, and on a slow network the client would take the connection for dead. */
const EVENTS_PER_FRAME = 25;
const MAX_PENDING_SCOPES = 2000;
export const WRITE_TIMEOUT_MS = 15_000;

export interface FrameSink {
  /** Settles once the network has taken the frame. */
  write(frame: string): Promise<void>;
  /** False as soon as the connection is cut, which the signal reports only later. */
  isOpen(): boolean;
  destroy(): void;
}

export function errorFrame(failure: unknown): string {
  if (!(failure instanceof ApiError)) console.error("[control-plane] A realtime stream failed.", failure);
  const code = failure instanceof ApiError ? failure.message : "REALTIME_SERVER_FAILED";
  return JSON.stringify({ type: "error", code } satisfies ServerFrame);
}

/**
 * One client's view of the event log, for either transport. It reads the next events only when the last
 * frame has been written, so the log is the only buffer and a slow client costs one frame.
 */
export class EventStream {
  readonly holder: TicketHolder;
  readonly #plane: ControlPlane;
  readonly #workspaceId: string;
  readonly #pendingScopes: RealtimeScope[];
  #cursor: string;
  #sequence = 0;
  #heartbeatDue = false;
  #writingSince: number | undefined;
  #wake: (() => void) | undefined;

  /** Spends the ticket. Throws an `ApiError` for a request that can't be served. */
  constructor(plane: ControlPlane, request: OpenRequest) {
    const holder = plane.service(realtimeTickets).redeem(request.ticket);
    if (request.tenantId !== holder.tenantId || request.targetUserId !== holder.actorId) {
      throw new ApiError(401, "REALTIME_TICKET_INVALID");
    }
    if (request.protocolVersion !== REALTIME_PROTOCOL_VERSION) {
      throw new ApiError(400, "REALTIME_PROTOCOL_UNSUPPORTED");
    }
    this.holder = holder;
    this.#plane = plane;
    this.#workspaceId = request.scopes.find(({ type }) => type === "workspace")?.id ?? "";
    this.#pendingScopes = request.scopes.filter(({ type }) => type !== "workspace");
    this.#cursor = request.cursor ?? latestCursor(plane);
    this.#read(this.#authorize(), 0);
  }

  subscribe(scope: RealtimeScope): void {
    if (this.#pendingScopes.push(scope) > MAX_PENDING_SCOPES)
      throw new ApiError(429, "REALTIME_TOO_MANY_SCOPES");
    this.#wake?.();
  }

  /** Resolves when the signal aborts or the stream can't go on; the caller then closes the connection. */
  async serve(sink: FrameSink, signal: AbortSignal): Promise<void> {
    const { now } = this.#plane;
    const wake = () => {
      if (now() - (this.#writingSince ?? now()) >= WRITE_TIMEOUT_MS) sink.destroy();
      this.#wake?.();
    };
    const write = async (frame: ServerFrame | string) => {
      this.#writingSince = now();
      await sink.write(typeof frame === "string" ? frame : JSON.stringify(frame));
      this.#writingSince = undefined;
    };
    const reader = { workspaceId: this.#workspaceId, actorId: this.holder.actorId };
    const unsubscribe = subscribeToEvents(this.#plane, (event) => isVisibleTo(event, reader) && wake());
    const heartbeat = setInterval(() => {
      this.#heartbeatDue = true;
      wake();
    }, REALTIME_HEARTBEAT_MS).unref();
    signal.addEventListener("abort", wake);
    try {
      const heartbeatMs = REALTIME_HEARTBEAT_MS;
      await write({ type: "ready", connectionId: newId(), cursor: this.#cursor, heartbeatMs });
      while (!signal.aborted && sink.isOpen()) {
        const frame = this.#nextFrame();
        await (frame ? write(frame) : new Promise<void>((resolve) => (this.#wake = resolve)));
      }
    } catch (failure) {
      if (!signal.aborted) void sink.write(errorFrame(failure));
    } finally {
      signal.removeEventListener("abort", wake);
      clearInterval(heartbeat);
      unsubscribe();
    }
  }

  /** Checked for every frame, so that signing out or leaving the workspace ends the stream. */
  #authorize(): RealtimeReader {
    const { holder } = this;
    const workspaceId = this.#workspaceId;
    try {
      const { tenantId, role } = requireMembership(this.#plane, holder, workspaceId);
      if (tenantId === holder.tenantId && isLoginSessionOpen(this.#plane, holder.sessionId)) {
        return { tenantId, workspaceId, actorId: holder.actorId, role };
      }
    } catch (failure) {
      if (!(failure instanceof ApiError)) throw failure;
    }
    throw new ApiError(403, "REALTIME_ACCESS_DENIED");
  }

  #read(reader: RealtimeReader, limit: number) {
    const events = readEvents(this.#plane, reader, this.#cursor, limit);
    if (!events) throw new ApiError(409, "REALTIME_CURSOR_EXPIRED");
    return events;
  }

  #nextFrame(): ServerFrame | undefined {
    const plane = this.#plane;
    const reader = this.#authorize();
    const scope = this.#pendingScopes.shift();
    if (scope) {
      return canSubscribe(plane, reader, scope)
        ? { type: "subscribed", scope }
        : { type: "rejected", scope, code: "REALTIME_SCOPE_DENIED" };
    }
    // Read first: another process may append to the log at any time.
    const latest = latestCursor(plane);
    const logged = this.#read(reader, EVENTS_PER_FRAME);
    this.#cursor = logged.at(-1)?.cursor ?? latest;
    if (logged.length === 0 && !this.#heartbeatDue) return undefined;
    this.#heartbeatDue = false;
    const events = logged
      .filter((event) => canReceive(plane, reader, event))
      .map((event) => ({ ...event, sequence: (this.#sequence += 1) }));
    return { type: "events", events, cursor: this.#cursor };
  }
}
