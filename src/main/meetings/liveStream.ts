import { randomUUID } from "node:crypto";
import { failureChain, failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { MAX_BATCH_PARTS, MAX_UPLOAD_WINDOW } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import { isCount, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";

const TIMEOUT_MS = 20_000;

/** The server is away or has no space just now; a gateway in front of it says so in its own words. */
const RECONNECTABLE =
  /MEETING_(?:STREAM_(?:CLOSED|FAILED|TIMEOUT)|STORAGE_UNAVAILABLE|HTTP_50[234])|ECONNREFUSED|ECONNRESET|DESKTOP_AUTH_SERVICE_UNAVAILABLE/;

/** Whether a new connection may well succeed. All other failures are final for the stream. */
export const isReconnectable = (failure: unknown): boolean =>
  isNetworkConnectionFailure(failure) ||
  failureChain(failure).some(
    (each) => failureField(each, "name") === "TimeoutError" || RECONNECTABLE.test(failureText(each)),
  );

const asError = (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure)));

interface OutstandingFrame {
  readonly reply: "ready" | "ack";
  /** Of the last chunk, for sound. */
  readonly seq: number | undefined;
  readonly done: PromiseWithResolvers<number>;
  readonly timer: NodeJS.Timeout;
}

export interface LiveStreamOptions {
  readonly endpoint: string;
  readonly createSocket: (url: string) => Promise<WebSocket>;
  /** Without a journal each frame waits for its acknowledgement. */
  readonly isBuffered: boolean;
  readonly onStopRequest: (stop: unknown) => void;
}

/** One connection after another to the server's live endpoint. Each message there gets exactly one reply. */
export class MeetingLiveStream {
  /** How many frames may be under way, and how many chunks one may hold. */
  window = 1;
  maxWindow = 1;
  batchParts = 1;
  /** What ended the connection; it stays until the next one. */
  failure: Error | undefined;
  readonly #options: LiveStreamOptions;
  readonly #outstanding = new Map<string, OutstandingFrame>();
  #socket: WebSocket | undefined;
  /** Of the connection being made; closing withdraws it. */
  #attempt: object | undefined;

  constructor(options: LiveStreamOptions) {
    this.#options = options;
  }

  get outstanding(): number {
    return this.#outstanding.size;
  }

  /** Connects, and starts with what `start` returns. */
  async open(start: object): Promise<void> {
    const { endpoint, createSocket } = this.#options;
    const attempt = {};
    this.#attempt = attempt;
    const socket = await createSocket(endpoint).catch((failure: unknown) => {
      throw new Error("MEETING_STREAM_FAILED", { cause: failure });
    });
    if (this.#attempt !== attempt) {
      socket.close();
      throw new Error("MEETING_STREAM_CLOSED");
    }
    this.#socket = socket;
    const opened = Promise.withResolvers<void>();
    const whileCurrent = (act: () => void) => () => {
      if (this.#socket === socket) act();
    };
    socket.addEventListener("open", () => opened.resolve());
    socket.addEventListener("error", () => opened.reject(new Error("MEETING_STREAM_FAILED")));
    socket.addEventListener("close", () => opened.reject(new Error("MEETING_STREAM_CLOSED")));
    socket.addEventListener(
      "error",
      whileCurrent(() => this.fail(new Error("MEETING_STREAM_FAILED"))),
    );
    socket.addEventListener(
      "close",
      whileCurrent(() => this.fail(new Error("MEETING_STREAM_CLOSED"))),
    );
    socket.addEventListener("message", ({ data }) => {
      if (this.#socket === socket) this.#receive(data);
    });
    const deadline = setTimeout(() => {
      opened.reject(new Error("MEETING_STREAM_TIMEOUT"));
      socket.close();
    }, TIMEOUT_MS);
    await opened.promise.finally(() => clearTimeout(deadline));
    await this.send("start", "ready", start);
  }

  /** Resolves with how many milliseconds the server is behind with storing sound. */
  async send(type: string, reply: OutstandingFrame["reply"], payload: object, seq?: number): Promise<number> {
    if (this.failure) throw this.failure;
    const socket = this.#socket;
    if (!socket || this.#outstanding.size >= this.window) throw new Error("MEETING_STATE_CONFLICT");
    // It is closing, and its event is still to come.
    if (socket.readyState !== WebSocket.OPEN) {
      this.fail(new Error("MEETING_STREAM_CLOSED"));
      throw this.failure ?? new Error("MEETING_STREAM_CLOSED");
    }
    const requestId = randomUUID();
    const done = Promise.withResolvers<number>();
    const timer = setTimeout(() => this.fail(new Error("MEETING_STREAM_TIMEOUT")), TIMEOUT_MS);
    this.#outstanding.set(requestId, { reply, seq, done, timer });
    try {
      socket.send(JSON.stringify({ type, requestId, ...payload }));
    } catch {
      this.fail(new Error("MEETING_STREAM_FAILED"));
    }
    return done.promise;
  }

  /** The first failure counts: a refusal is followed by the connection's end, which would look like an accident. */
  fail(failure: unknown): void {
    this.failure ??= asError(failure);
    const frames = [...this.#outstanding.values()];
    this.#outstanding.clear();
    for (const { timer, done } of frames) {
      clearTimeout(timer);
      done.reject(this.failure);
    }
  }

  /** Forgets the connection before closing it, so that its end is no failure. */
  close(): void {
    const socket = this.#socket;
    this.#socket = undefined;
    this.#attempt = undefined;
    socket?.close();
  }

  /** Makes ready for the next connection. */
  reset(): void {
    this.close();
    this.fail(new Error("MEETING_STREAM_CLOSED"));
    this.failure = undefined;
    this.window = 1;
  }

  #receive(data: unknown): void {
    let message: unknown;
    try {
      message = JSON.parse(String(data));
    } catch (failure) {
      return this.fail(failure);
    }
    const type = valueAt(message, "type");
    if (type === "error") {
      const code = valueAt(message, "code");
      return this.fail(new Error(isString(code) ? code : "MEETING_PROTOCOL_INVALID"));
    }
    if (type === "event") {
      if (valueAt(message, "payload", "type") === "capture.stop.requested")
        this.#options.onStopRequest(valueAt(message, "payload", "payload", "action"));
      return;
    }
    const requestId = String(valueAt(message, "requestId"));
    const frame = this.#outstanding.get(requestId);
    if (!frame) return;
    if (type !== frame.reply) return this.fail(new Error("MEETING_PROTOCOL_INVALID"));
    if (frame.seq !== undefined && valueAt(message, "payload", "seq") !== frame.seq)
      return this.fail(new Error("MEETING_SEQUENCE_CONFLICT"));
    if (type === "ready") {
      this.#options.onStopRequest(valueAt(message, "payload", "requestedStop"));
      this.maxWindow = this.#limit(valueAt(message, "uploadWindow"), MAX_UPLOAD_WINDOW);
      this.batchParts = this.#limit(valueAt(message, "uploadBatchParts"), MAX_BATCH_PARTS);
      this.window = this.maxWindow;
    }
    clearTimeout(frame.timer);
    this.#outstanding.delete(requestId);
    const queued = valueAt(message, "uploadQueuedMs");
    frame.done.resolve(isCount(queued) ? queued : 0);
  }

  #limit(value: unknown, maximum: number): number {
    return this.#options.isBuffered && isCount(value) && value >= 1 && value <= maximum ? value : 1;
  }
}
