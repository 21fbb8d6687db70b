/*
 * Provides the two ways of receiving realtime frames as text. `runWebSocket` pushes them to a
 * handler and holds its promise open until the socket closes or the signal aborts, while the SSE
 * fallback is an async generator that the consumer pulls from. Both report failures by throwing or
 * rejecting with a code in the message.
 */
import { readServerSentEvents } from "../../text/serverSentEvents.ts";
import { isString } from "../../validation/values.ts";
import { parseRealtimeCursorRejectionCode, realtimeCursorRejectionHeader } from "../protocol.ts";
import { RealtimeFailureError } from "../realtimeFailure.ts";
import type { RealtimeScope } from "../scopes.ts";

export interface RealtimeWebSocket {
  readonly readyState: number;
  readonly bufferedAmount: number;
  send(data: string): void;
  close(code?: number, reason?: string): void;
  onopen: (() => void) | null;
  onmessage: ((event: { readonly data: unknown }) => void) | null;
  onerror: (() => void) | null;
  onclose: ((event: { readonly code?: number; readonly reason?: string }) => void) | null;
}

export type RealtimeWebSocketFactory = (url: string) => RealtimeWebSocket;

interface SocketHandlers {
  readonly onOpen: () => void;
  readonly onFrame: (frame: string) => void;
}

/** Rejects when the socket closes or the signal aborts. No handler is called afterwards. */
export function runWebSocket(
  socket: RealtimeWebSocket,
  { onOpen, onFrame }: SocketHandlers,
  signal: AbortSignal,
): Promise<never> {
  return new Promise((_resolve, reject) => {
    let opened = false;
    const abort = () => end(signal.reason);
    function end(failure: unknown): void {
      signal.removeEventListener("abort", abort);
      // Handlers are removed before closing, so the close made here can't come back as a second
      // failure or deliver a late frame.
      Object.assign(socket, { onopen: null, onmessage: null, onclose: null });
      socket.close(1000);
      reject(failure);
    }
    const handlers: Pick<RealtimeWebSocket, "onopen" | "onmessage" | "onclose"> = {
      onopen() {
        opened = true;
        onOpen();
      },
      onmessage: ({ data }) => onFrame(isString(data) ? data : ""),
      // A close event without a code counts as 1006, the standard's abnormal closure. Whether
      // `onopen` ran before decides if this is a failed connect or a broken stream.
      onclose: ({ code = 1006 }) =>
        end(
          new RealtimeFailureError({
            code: opened ? "REALTIME_WEBSOCKET_CLOSED" : "REALTIME_WEBSOCKET_CONNECT_FAILED",
            stage: opened ? "stream_read" : "socket_connect",
            transport: "websocket",
            closeCode: code,
          }),
        ),
    };
    Object.assign(socket, handlers);
    // A signal that has already aborted fires no further event, so waiting for one would leave the
    // promise pending.
    if (signal.aborted) abort();
    else signal.addEventListener("abort", abort);
  });
}

export interface RealtimeStreamRequest {
  readonly cursor: string | undefined;
  readonly scopes: readonly RealtimeScope[];
  readonly signal: AbortSignal;
}

/** Yields the server's frames until the stream ends. */
export type RealtimeFallback = (request: RealtimeStreamRequest) => AsyncIterable<string>;

export const createRealtimeSseFallback = (
  open: (request: RealtimeStreamRequest) => Promise<Response>,
): RealtimeFallback =>
  async function* (request) {
    const { ok, status, headers, body } = await open(request);
    if (!ok || !body) {
      // The message has to be a bare code, because `realtimeFailureDiagnostic` parses it: status
      // 503 without a rejection gives REALTIME_STREAM_503, and from that an `httpStatus` of 503.
      const rejection = parseRealtimeCursorRejectionCode(headers.get(realtimeCursorRejectionHeader));
      throw new Error(rejection ?? `REALTIME_STREAM_${status}`);
    }
    for await (const { data } of readServerSentEvents(body)) yield data;
  };
