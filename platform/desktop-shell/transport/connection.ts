import type { WebSocket } from "ws";
import { asciiJson } from "./asciiText.ts";
import { decode, encode, encodeAnswer, longStrings, type Encoded } from "./codec.ts";
import { LargeBuffers } from "./largeBuffers.ts";
import { readMessage, writeMessage, type MessageKind } from "./message.ts";
import type { PageRequests } from "./pageRequests.ts";
import type { PageTarget } from "./types.ts";

export type ScriptListener = (value: never) => void;
export type ScriptListeners = ReadonlyMap<string, ReadonlySet<ScriptListener>>;

/** The connection of one loaded page that the host has admitted. */
export class PageConnection {
  readonly target: PageTarget;
  readonly buffers = new LargeBuffers();
  /** When the page sent its latest message, by `performance.now()`. */
  lastMessageAt = -Infinity;
  readonly #socket: WebSocket;
  readonly #requests: PageRequests;
  readonly #scriptListeners: ScriptListeners;
  #lastPush = 0;

  constructor(
    target: PageTarget,
    socket: WebSocket,
    requests: PageRequests,
    scriptListeners: ScriptListeners,
  ) {
    this.target = target;
    this.#socket = socket;
    this.#requests = requests;
    this.#scriptListeners = scriptListeners;
    socket.on("message", (data: Buffer) => {
      this.lastMessageAt = performance.now();
      // The shell's script writes no message that cannot be read.
      this.#receive(data.toString("utf8")).catch(() => this.close());
    });
    socket.on("close", () => this.buffers.close());
    socket.send(writeMessage("welcome"));
  }

  send(kind: "send" | "shell", name: string, value: unknown): void {
    this.#post(kind, `push${++this.#lastPush}`, name, encode(value));
  }

  close(): void {
    this.#socket.terminate();
  }

  #post(kind: MessageKind, id: string, name: string, { text, parts }: Encoded): void {
    this.buffers.stage(id, parts);
    this.#socket.send(writeMessage(kind, id, name, asciiJson(text)));
  }

  async #receive(text: string): Promise<void> {
    const { kind, id, name, body } = readMessage(text);
    const decoded = decode(body);
    const parts = decoded.sizes.length === 0 ? [] : await this.buffers.receive(id, decoded.sizes);
    const value = decoded.finish(parts);
    if (kind === "request") await this.#respond(id, name, value);
    else if (kind === "send") this.#requests.receive(name, value, this.target);
    else if (kind === "shell") {
      for (const listener of this.#scriptListeners.get(name) ?? []) listener(value as never);
    }
  }

  async #respond(id: string, channel: string, payload: unknown): Promise<void> {
    // Read first, as the handler owns the payload.
    const known = longStrings(payload);
    try {
      const answer = await this.#requests.dispatch(channel, payload, this.target);
      this.#post("response", id, "", encodeAnswer(answer, known));
    } catch (error) {
      this.#socket.send(writeMessage("failure", id, channel, messageOf(error)));
    }
  }
}

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
