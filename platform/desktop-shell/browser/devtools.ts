/*
 * Carries commands and events between the shell and a browser over one pair of streams. A session
 * hands its commands to the connection, which numbers them and keeps each promise until the
 * response with that id arrives. Messages without an id are events and go to the listeners of the
 * session they name. Requests still open fail when their target detaches or the streams close.
 */
import type { Readable, Writable } from "node:stream";
import type { Dispose } from "../interface.ts";

type Parameters = Readonly<Record<string, unknown>>;
// The protocol's records are read field by field where they are used.
// oxlint-disable-next-line typescript/no-explicit-any
export type DevToolsRecord = any;
type Listener = (parameters: DevToolsRecord) => void;

interface Pending {
  readonly resolve: (result: DevToolsRecord) => void;
  readonly reject: (error: Error) => void;
  readonly method: string;
  readonly sessionId: string | undefined;
}

/** One target's side of the connection; the browser itself is the session without an id. */
export class DevToolsSession {
  readonly id: string | undefined;
  readonly #connection: DevToolsConnection;
  readonly #listeners = new Map<string, Set<Listener>>();

  constructor(connection: DevToolsConnection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  send(method: string, parameters: Parameters = {}): Promise<DevToolsRecord> {
    return this.#connection.request(method, parameters, this.id);
  }

  /** The session of a target that the browser attached below this one. */
  below(id: string): DevToolsSession {
    return this.#connection.session(id);
  }

  /** Sends a command without awaiting it; a failure only means that its target is gone. */
  post(method: string, parameters: Parameters = {}): void {
    this.send(method, parameters).catch(() => undefined);
  }

  /**
   * The same function added twice for an event is held once, so disposing of it once removes it.
   */
  on(event: string, listener: Listener): Dispose {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  emit(event: string, parameters: DevToolsRecord): void {
    for (const listener of this.#listeners.get(event) ?? []) listener(parameters);
  }
}

/** The browser's DevTools protocol over its pipe: JSON messages, each ended by a NUL. */
export class DevToolsConnection {
  readonly browser: DevToolsSession;
  readonly closed: Promise<void>;
  readonly #output: Writable;
  readonly #sessions = new Map<string | undefined, DevToolsSession>();
  readonly #pending = new Map<number, Pending>();
  #lastId = 0;
  #open = true;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    // JSON leaves out an undefined `sessionId`, so this session's commands name no target, and
    // events that name none come back to it.
    this.browser = this.session(undefined);
    // Holds the start of a message whose end hasn't arrived: after `{"id":1` and then `}` with its
    // NUL, both pieces are parsed as one. Bytes are joined before decoding, since a chunk can end
    // inside a UTF-8 character.
    let parts: Buffer[] = [];
    input.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        const message = chunk.subarray(start, end);
        this.#receive(parts.length === 0 ? message : Buffer.concat([...parts, message]));
        parts = [];
        start = end + 1;
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
    this.closed = new Promise((resolve) => {
      // May run more than once, as an error is often followed by a close; by then nothing is
      // pending and resolving again has no effect.
      const close = () => {
        this.#open = false;
        for (const { reject, method } of this.#pending.values()) reject(closedError(method));
        this.#pending.clear();
        resolve();
      };
      input.on("close", close);
      input.on("error", close);
      output.on("error", close);
    });
  }

  /**
   * The same id gives the same object until its target detaches, so listeners added through one
   * caller's session also hear events for another's. Events for an id without a session are
   * dropped.
   */
  session(id: string | undefined): DevToolsSession {
    const known = this.#sessions.get(id);
    if (known) return known;
    const session = new DevToolsSession(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  request(method: string, parameters: Parameters, sessionId: string | undefined): Promise<DevToolsRecord> {
    // Nothing would settle a request added after the closing, so it fails at once.
    if (!this.#open) return Promise.reject(closedError(method));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { resolve, reject, method, sessionId });
      this.#output.write(`${JSON.stringify({ id, method, params: parameters, sessionId })}\0`);
    });
  }

  #receive(bytes: Buffer): void {
    const message = JSON.parse(bytes.toString("utf8")) as DevToolsRecord;
    if (message.id === undefined) {
      this.#sessions.get(message.sessionId)?.emit(message.method, message.params);
      // Comes after the event's own listeners, which therefore run while the detached session is
      // still known and its requests are open.
      if (message.method === "Target.detachedFromTarget") this.#end(message.params.sessionId);
      return;
    }
    // A response that comes after its target was detached finds no entry here and is ignored.
    const pending = this.#pending.get(message.id);
    this.#pending.delete(message.id);
    if (message.error) pending?.reject(new Error(`${pending.method}: ${message.error.message}`));
    else pending?.resolve(message.result);
  }

  /** A session ends with its target, and the browser never responds to its pending requests. */
  #end(sessionId: string): void {
    this.#sessions.get(sessionId)?.emit("detached", undefined);
    this.#sessions.delete(sessionId);
    // Requests of the browser itself have no session id, so they stay open. Deleting the current
    // entry doesn't disturb the iteration of a Map.
    for (const [id, pending] of this.#pending) {
      if (pending.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      pending.reject(new Error(`${pending.method}: the target is gone`));
    }
  }
}

function closedError(method: string): Error {
  return new Error(`${method}: the browser is gone`);
}
