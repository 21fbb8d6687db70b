/*
 * Gives the hub an object that behaves like a WebSocket while the traffic runs over a message
 * port. Calls become `send` and `close` messages, and incoming `open`, `message`, `error` and
 * `close` messages move `readyState` forward and fire the handlers. The state decides which
 * messages still count, so late ones have no effect.
 */
import type { MessagePort } from "node:worker_threads";
import type {
  RealtimeWebSocket,
  RealtimeWebSocketFactory,
} from "@corvane/client-sdk/realtime/hub/transports.ts";
import { isRecord, isString, present } from "@corvane/client-sdk/validation/values.ts";

export const CONNECTING = 0;
export const OPEN = 1;
const CLOSING = 2;
const CLOSED = 3;
export const CLOSE_ABNORMAL = 1006;

/** The code and the reason of a `close` message, as far as they are valid. */
export const closeDetails = ({ code, reason }: Record<string, unknown>) => ({
  ...(Number.isInteger(code) && { code: code as number }),
  ...(isString(reason) && { reason }),
});

/** A WebSocket whose other end is behind a message port: see `socketRelay.ts`. */
class PortBackedRealtimeWebSocket implements RealtimeWebSocket {
  readyState = CONNECTING;
  readonly bufferedAmount = 0;
  onopen: RealtimeWebSocket["onopen"] = null;
  onmessage: RealtimeWebSocket["onmessage"] = null;
  onerror: RealtimeWebSocket["onerror"] = null;
  onclose: RealtimeWebSocket["onclose"] = null;
  readonly #port: MessagePort;

  constructor(port: MessagePort) {
    this.#port = port;
    port.on("message", (message: unknown) => this.#receive(message));
    port.on("close", () => {
      // A `close` message has already reported the end, and `onclose` must not fire twice. Without
      // one, the port itself has gone, which is reported as an error and then as code 1006.
      if (this.readyState === CLOSED) return;
      this.readyState = CLOSED;
      this.onerror?.();
      this.onclose?.({ code: CLOSE_ABNORMAL });
    });
  }

  send(data: string): void {
    if (this.readyState !== OPEN) throw new Error("DESKTOP_REALTIME_WEBSOCKET_NOT_OPEN");
    this.#port.postMessage({ kind: "send", data });
  }

  close(code?: number, reason?: string): void {
    // Relies on the order of the state numbers: a second close, or one after the end, sends
    // nothing.
    if (this.readyState >= CLOSING) return;
    // From here `send` throws and incoming text is dropped, but `onclose` waits for the other
    // end's `close` message or the end of the port.
    this.readyState = CLOSING;
    this.#port.postMessage(present({ kind: "close", code, reason }));
  }

  #receive(message: unknown): void {
    if (!isRecord(message) || this.readyState === CLOSED) return;
    const { kind, data } = message;
    // After an early `close()` the state is CLOSING, so an `open` that was already on its way is
    // ignored.
    if (kind === "open" && this.readyState === CONNECTING) {
      this.readyState = OPEN;
      this.onopen?.();
    } else if (kind === "message" && this.readyState === OPEN && isString(data)) {
      this.onmessage?.({ data });
    } else if (kind === "error") {
      this.onerror?.();
    } else if (kind === "close") {
      // Set before the port is closed, so that the port's own `close` event finds the work done.
      this.readyState = CLOSED;
      this.onclose?.(closeDetails(message));
      this.#port.close();
    }
  }
}

export const createPortBackedRealtimeWebSocketFactory =
  (connect: (url: string) => MessagePort): RealtimeWebSocketFactory =>
  (url) =>
    new PortBackedRealtimeWebSocket(connect(url));
