import {
  decode,
  encode,
  encodeRequest,
  longStrings,
  type Encoded,
  type TextPart,
} from "../../transport/codec.ts";
import { readMessage, writeMessage, type Message, type MessageKind } from "../../transport/message.ts";
import { receiveParts, sendParts } from "./largeBuffers.ts";

type Listener = (value: never) => void;

/** Messages between the shell and its own scripts in the page. */
export interface ShellScriptChannel {
  send(name: string, value?: unknown): void;
  on(name: string, listener: Listener): () => void;
}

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
  readonly #windowKey: string;
  /** Admits the current socket, and authenticates requests outside it. */
  #key = "";
  #admitted = Promise.withResolvers<void>();
  #open = false;
  #hostGone = false;
  /** The text that a value was read from, where it says all. */
  readonly #texts = new WeakMap<object, string>();

  /** `windowKey` is the host's, for this window. */
  constructor(windowKey: string) {
    this.#windowKey = windowKey;
    // The browser notes which lines opened a socket: inside the large script it would parse all of that again.
    queueMicrotask(() => this.#connect());
  }

  /** Spares writing a value of the host's again when it is passed on as it came. */
  textOf(value: unknown): string | undefined {
    return typeof value === "object" && value !== null ? this.#texts.get(value) : undefined;
  }

  invoke(channel: string, payload?: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#hostGone) throw hostGone(channel);
      const encoded = encodeRequest(payload);
      const id = String(++this.#lastId);
      this.#requests.set(id, { channel, longStrings: longStrings(payload), resolve, reject });
      this.#post("request", id, channel, encoded);
    });
  }

  send(channel: string, payload?: unknown): void {
    this.#post("send", String(++this.#lastId), channel, encode(payload));
  }

  sendSync(channel: string, payload?: unknown): unknown {
    const request = new XMLHttpRequest();
    request.open("POST", "/.shell/sync", false);
    request.setRequestHeader("x-shell-key", this.#key);
    request.send(writeMessage("send", "", channel, encode(payload, Infinity).text));
    if (request.status !== 200) throw remoteError(channel, request.responseText);
    return decode(request.responseText).finish([]);
  }

  on(channel: string, listener: Listener): () => void {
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

  #post(kind: MessageKind, id: string, name: string, encoded: Encoded<Uint8Array | TextPart>): void {
    const message = writeMessage(kind, id, name, encoded.text);
    const { parts } = encoded;
    const post = () => {
      this.#socket?.send(message);
      if (parts.length > 0) sendParts(this.#key, id, parts).catch(() => undefined);
    };
    if (this.#open) post();
    else this.#admitted.promise.then(post, () => undefined);
  }

  #connect(): void {
    const socket = new WebSocket(`ws://${location.host}/.shell/messages`);
    this.#socket = socket;
    this.#key = `${this.#windowKey}-${crypto.randomUUID()}`;
    socket.addEventListener("open", () => socket.send(writeMessage("key", "", "", this.#key)));
    socket.addEventListener("message", ({ data }) => {
      const message = readMessage(data as string);
      this.#receive(message).catch((error: unknown) => this.#take(message.id)?.reject(error));
    });
    socket.addEventListener("close", () => this.#lost());
  }

  /** A host that has exited refuses the new connection; a running one admits the page again. */
  #lost(): void {
    this.#hostGone = !this.#open;
    this.#open = false;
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
    const known = this.#requests.get(id)?.longStrings ?? [];
    const value = decoded.finish(parts, known);
    if (typeof value === "object" && value !== null && !body.startsWith("~")) this.#texts.set(value, body);
    if (kind === "response") this.#take(id)?.resolve(value);
    else this.#emit(`${kind} ${name}`, value);
  }

  #emit(name: string, value: unknown): void {
    for (const listener of this.#listeners.get(name) ?? []) {
      try {
        listener(value as never);
      } catch (error) {
        reportError(error);
      }
    }
  }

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
