/*
 * Carries requests, one-way messages and pushes between page and host over one WebSocket, with
 * large buffers travelling beside it under the id of their message. An outgoing message is written
 * at once, but waits until the host has sent its welcome. An incoming one is decoded, joined with
 * its buffers, then settles the pending request of its id or goes to the listeners of its kind and
 * name. When the socket closes, pending requests fail, and the page either connects again or gives
 * up.
 */
import { decode, encode, encodeRequest, longStrings, type Encoded } from "../transport/codec.ts";
import {
  ADMISSION,
  readMessage,
  writeMessage,
  type Message,
  type MessageKind,
} from "../transport/message.ts";
import { pristine, pristineGetter } from "./builtins.ts";
import { receiveParts, sendParts } from "./largeBuffers.ts";

type Listener = (value: never) => void;

/** Messages between the shell and its own scripts in the page. */
export interface ShellScriptChannel {
  send(name: string, value?: unknown): void;
  on(name: string, listener: Listener): () => void;
}

/**
 * Taken once when the module loads, so a script that replaces the global later doesn't change what
 * the code below uses.
 */
const Socket = WebSocket;
const listen = pristine(EventTarget, "addEventListener");
const sendText = pristine(WebSocket, "send");
const stateOf = pristineGetter(WebSocket, "readyState");
const dataOf = pristineGetter(MessageEvent, "data");
const Request = XMLHttpRequest;
const openRequest = pristine(XMLHttpRequest, "open");
const setHeader = pristine(XMLHttpRequest, "setRequestHeader");
const sendRequest = pristine(XMLHttpRequest, "send");

interface PendingRequest {
  readonly channel: string;
  readonly longStrings: readonly string[];
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: unknown) => void;
}

/** The page's end of the transport: requests, messages and pushes over one socket to the host. */
export class HostTransport {
  readonly #requests = new Map<string, PendingRequest>();
  readonly #listeners = new Map<string, Set<Listener>>();
  #lastId = 0;
  #socket: WebSocket | undefined;
  /** The admission key from the host; afterwards it authenticates requests outside the socket. */
  #key = "";
  /**
   * Replaced for each new connection, as a settled promise can't hold back the messages for the
   * next one.
   */
  #admitted = Promise.withResolvers<void>();
  #open = false;
  #hostGone = false;

  constructor() {
    // Only the host can call this with a key that means something. A page that calls it gains nothing.
    Object.defineProperty(globalThis, ADMISSION, {
      value: (key: unknown) => {
        if (this.#key !== "" || typeof key !== "string") return;
        this.#key = key;
        this.#presentKey();
      },
    });
    this.#connect();
  }

  invoke(channel: string, payload?: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      // Whatever throws in here, `encodeRequest` included, rejects the promise instead of reaching
      // the caller.
      if (this.#hostGone) throw hostGone(channel);
      const encoded = encodeRequest(payload);
      const id = String(++this.#lastId);
      this.#requests.set(id, { channel, longStrings: longStrings(payload), resolve, reject });
      this.#post("request", id, channel, encoded);
    });
  }

  send(channel: string, payload?: unknown): void {
    // No answer comes, but the id still ties the message to its buffers.
    this.#post("send", String(++this.#lastId), channel, encode(payload));
  }

  /**
   * Blocks the page until the host answers. It bypasses the queue of `#post`, so it can overtake
   * messages that still wait there. No separate buffers go either way.
   */
  sendSync(channel: string, payload?: unknown): unknown {
    const request = new Request();
    openRequest(request, "POST", "/.shell/sync", false);
    setHeader(request, "x-shell-key", this.#key);
    sendRequest(request, writeMessage("send", "", channel, encode(payload, Infinity).text));
    if (request.status !== 200) throw remoteError(channel, request.responseText);
    return decode(request.responseText).finish([]);
  }

  on(channel: string, listener: Listener): () => void {
    // The prefix matches the name built in `#receive`: a push of kind `send` on channel `a`
    // reaches `send a`, never a listener for `shell a`.
    return this.#listen(`send ${channel}`, listener);
  }

  readonly scripts: ShellScriptChannel = {
    send: (name, value) => this.#post("shell", String(++this.#lastId), name, encode(value)),
    on: (name, listener) => this.#listen(`shell ${name}`, listener),
  };

  #listen(name: string, listener: Listener): () => void {
    // Registering the same function twice makes two registrations, each ended on its own.
    const own: Listener = (value) => listener(value);
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(own));
    return () => listeners.delete(own);
  }

  #post(kind: MessageKind, id: string, name: string, encoded: Encoded): void {
    const message = writeMessage(kind, id, name, encoded.text);
    // The page may change its buffers as soon as this returns.
    const parts = encoded.parts.map((part) => part.slice());
    const post = () => {
      if (!this.#socket) return;
      sendText(this.#socket, message);
      // The key is read only now, since a queued message may have been written before the key
      // arrived.
      if (parts.length > 0) sendParts(this.#key, id, parts).catch(() => undefined);
    };
    if (this.#open) post();
    else this.#admitted.promise.then(post, () => undefined);
  }

  #connect(): void {
    const socket = new Socket(`ws://${location.host}/.shell/messages`);
    this.#socket = socket;
    listen(socket, "open", () => this.#presentKey());
    listen(socket, "message", (event) => {
      const message = readMessage(dataOf(event as MessageEvent) as string);
      this.#receive(message).catch((error: unknown) => this.#take(message.id)?.reject(error));
    });
    listen(socket, "close", () => this.#lost());
  }

  /**
   * Called when the key arrives and when the socket opens, as either may come first; the later
   * call finds both and sends.
   */
  #presentKey(): void {
    if (this.#key !== "" && this.#socket && stateOf(this.#socket) === Socket.OPEN) {
      sendText(this.#socket, writeMessage("key", "", "", this.#key));
    }
  }

  /** A host that has exited refuses the new connection; a running one admits the page again. */
  #lost(): void {
    // Must be read before `#open` is cleared. A close after the welcome gives false and leads to
    // one new connection; if that closes before its welcome, the result is true and no other
    // follows.
    this.#hostGone = !this.#open;
    this.#open = false;
    this.#key = "";
    for (const { channel, reject } of this.#requests.values()) reject(hostGone(channel));
    this.#requests.clear();
    if (this.#hostGone) return;
    this.#admitted = Promise.withResolvers();
    this.#connect();
  }

  async #receive({ kind, id, name, body }: Message): Promise<void> {
    if (kind === "welcome") {
      this.#open = true;
      this.#admitted.resolve();
      return;
    }
    if (kind === "failure") {
      this.#take(id)?.reject(remoteError(name, body));
      return;
    }
    const decoded = decode(body);
    const parts = decoded.sizes.length === 0 ? [] : await receiveParts(this.#key, id, decoded.sizes);
    // The request is only looked up here, not taken, so that if `finish` throws, the handler in
    // `#connect` can still reject it.
    const value = decoded.finish(parts, this.#requests.get(id)?.longStrings);
    if (kind === "response") this.#take(id)?.resolve(value);
    else this.#emit(`${kind} ${name}`, value);
  }

  #emit(name: string, value: unknown): void {
    for (const listener of this.#listeners.get(name) ?? []) {
      // A listener that throws is reported and doesn't keep the value from the others.
      try {
        listener(value as never);
      } catch (error) {
        reportError(error);
      }
    }
  }

  /**
   * Removing the request lets it settle once; an unknown id gives undefined, which callers skip.
   */
  #take(id: string): PendingRequest | undefined {
    const request = this.#requests.get(id);
    this.#requests.delete(id);
    return request;
  }
}

function remoteError(channel: string, message: string): Error {
  return new Error(`Error invoking remote method '${channel}': Error: ${message}`);
}

const hostGone = (channel: string) => remoteError(channel, "HOST_GONE");
