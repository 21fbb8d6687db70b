/*
 * Serves event streams over two transports, a WebSocket and a POST answered with server-sent
 * events, and issues the tickets that open them. Each transport wraps its connection in a
 * `FrameSink` and leaves the reading, checking and pacing to `EventStream`. On a socket the first
 * message is the open request and later ones add scopes; a POST states everything in its body.
 * Failures before streaming starts become an error frame on a socket, but a thrown error on the
 * POST route.
 */
import { realtimeOperations } from "@corvane/client-sdk/controlPlane/operations/realtime.ts";
import {
  openRequestSchema,
  parseRealtimeCursorRejectionCode,
  REALTIME_STREAM_PATH,
  REALTIME_WEBSOCKET_PATH,
  realtimeCursorRejectionHeader,
  subscribeFrameSchema,
} from "@corvane/client-sdk/realtime/protocol.ts";
import { tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { WebSocket } from "ws";
import { callerOf } from "../login/sessions.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { bearerToken } from "../server/access.ts";
import { readContent } from "../server/readContent.ts";
import { disconnectSignal } from "../server/responses.ts";
import { provide } from "../services.ts";
import { errorFrame, EventStream, type FrameSink } from "./eventStream.ts";
import { createTickets, realtimeTickets } from "./tickets.ts";

const MAX_REQUEST_BYTES = 256 * 1024;
/**
 * How long a socket may stay connected without an accepted open request.
 */
const AUTHENTICATION_TIMEOUT_MS = 10_000;
const CLOSE_POLICY_VIOLATION = 1008;

function parseFrame<Frame>(schema: Schema<Frame>, content: Buffer): Frame {
  const frame = tryParse(schema, parseJson(content.toString()));
  if (!frame) throw new ApiError(400, "REALTIME_FRAME_INVALID");
  return frame;
}

function serveSocket(plane: ControlPlane, socket: WebSocket): void {
  const closed = new AbortController();
  const sink: FrameSink = {
    // Resolves even if the send failed, since `serve` then finds the socket no longer open and
    // stops.
    write: (frame) => new Promise((resolve) => socket.send(frame, () => resolve())),
    isOpen: () => socket.readyState === socket.OPEN,
    destroy: () => socket.terminate(),
  };
  const deadline = setTimeout(() => socket.terminate(), AUTHENTICATION_TIMEOUT_MS).unref();
  let stream: EventStream | undefined;
  socket.on("close", () => {
    clearTimeout(deadline);
    closed.abort();
  });
  socket.on("message", (content: Buffer) => {
    // After a failed message the socket is still closing, and whatever arrives meanwhile is
    // ignored.
    if (closed.signal.aborted) return;
    try {
      if (stream) return stream.subscribe(parseFrame(subscribeFrameSchema, content).scope);
      stream = new EventStream(plane, parseFrame(openRequestSchema, content));
      // Cleared after the ticket is accepted. If opening fails, the timer keeps running and cuts a
      // peer that doesn't complete the close.
      clearTimeout(deadline);
      void stream.serve(sink, closed.signal).then(() => socket.close(CLOSE_POLICY_VIOLATION));
    } catch (failure) {
      // Aborting first ends a running `serve` loop and keeps it from sending an error frame of its
      // own.
      closed.abort();
      socket.send(errorFrame(failure));
      socket.close(CLOSE_POLICY_VIOLATION);
    }
  });
}

async function serveStream(plane: ControlPlane, request: IncomingMessage, response: ServerResponse) {
  const signal = disconnectSignal(response);
  const caller = callerOf(plane, bearerToken(request), false);
  if (!caller) throw new ApiError(401, "IDENTITY_TOKEN_INVALID");
  const openRequest = parseFrame(openRequestSchema, await readContent(request, MAX_REQUEST_BYTES));
  // The bearer token and the ticket must belong to the same user. Checked before the stream is
  // built, so a mismatch doesn't spend the ticket.
  if (openRequest.targetUserId !== caller.actorId) throw new ApiError(401, "REALTIME_TICKET_INVALID");
  let stream: EventStream;
  try {
    // Must come before `writeHead`: once the 200 is sent, a refusal can no longer have a status or
    // the cursor header.
    stream = new EventStream(plane, openRequest);
  } catch (failure) {
    const rejection = failure instanceof ApiError && parseRealtimeCursorRejectionCode(failure.message);
    if (rejection) response.setHeader(realtimeCursorRejectionHeader, rejection);
    throw failure;
  }
  response.writeHead(200, {
    "Cache-Control": "no-store",
    "Content-Type": "text/event-stream; charset=utf-8",
  });
  const write = (frame: string) =>
    new Promise<void>((resolve) => {
      // Node may drop the callback of a write to a connection that has just gone.
      const done = () => {
        // Either the write's callback or the abort gets here first. Without the removal, a long
        // stream would gather one listener per frame.
        signal.removeEventListener("abort", done);
        resolve();
      };
      signal.addEventListener("abort", done);
      // A frame is JSON, in which line breaks are escaped, so it fits on one `data:` line. The
      // blank line ends the event.
      response.write(`data: ${frame}\n\n`, done);
    });
  await stream.serve(
    { write, isOpen: () => !request.socket.destroyed, destroy: () => response.destroy() },
    signal,
  );
  response.end();
}

export const realtime = controlPlaneModule({
  name: "realtime",
  operations: realtimeOperations,
  provides: [provide(realtimeTickets, createTickets)],
  handlers: (plane) => ({
    issueRealtimeTicketV1: (caller, claims) => plane.service(realtimeTickets).issue(caller, claims),
  }),
  rawRoutes: (plane) => ({
    [`POST ${REALTIME_STREAM_PATH}`]: (_url: URL, request: IncomingMessage, response: ServerResponse) =>
      serveStream(plane, request, response),
  }),
  webSockets: (plane) => ({ [REALTIME_WEBSOCKET_PATH]: (socket: WebSocket) => serveSocket(plane, socket) }),
});
