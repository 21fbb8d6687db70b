/*
 * Carries messages between the host and one page over its socket. An outgoing value is encoded,
 * its large buffers are left under the message's id, and the text is sent. Incoming text is
 * decoded, completed with its buffers, and passed by kind to the requests or to the script
 * listeners.
 */
import type { WebSocket } from "ws";
import { decode, encode } from "./codec.ts";
import { LargeBuffers } from "./largeBuffers.ts";
import { readMessage, writeMessage, type MessageKind } from "./message.ts";
import type { PageRequests } from "./pageRequests.ts";
import type { PageTarget } from "./types.ts";

export type ScriptListener = (value: never) => void;

/** One loaded page that the host has let in. */
export class PageConnection {
  readonly target: PageTarget;
  readonly buffers = new LargeBuffers();
  readonly #socket: WebSocket;
  readonly #requests: PageRequests;
  readonly #scriptListeners: ReadonlyMap<string, ReadonlySet<ScriptListener>>;
  #lastPush = 0;

  constructor(
    target: PageTarget,
    socket: WebSocket,
    requests: PageRequests,
    scriptListeners: ReadonlyMap<string, ReadonlySet<ScriptListener>>,
  ) {
    this.target = target;
    this.#socket = socket;
    this.#requests = requests;
    this.#scriptListeners = scriptListeners;
    socket.send(writeMessage("welcome"));
  }

  send(kind: MessageKind, name: string, value: unknown): void {
    // Pushes answer no request, so they count their own ids: push1, push2 and so on.
    this.#post(kind, `push${++this.#lastPush}`, name, value);
  }

  #post(kind: MessageKind, id: string, name: string, value: unknown): void {
    const { text, parts } = encode(value);
    // Must come before the message is sent, so that the buffers are there when the page asks for
    // this id.
    this.buffers.leave(id, parts);
    this.#socket.send(writeMessage(kind, id, name, text));
  }

  async receive(text: string): Promise<void> {
    const { kind, id, name, body } = readMessage(text);
    const decoded = decode(body);
    // A message with large buffers waits here, so later ones without any can overtake it.
    const value = decoded.finish(await this.buffers.receive(id, decoded.sizes));
    const sender = { window: this.target.window };
    if (kind === "send") this.#requests.receive(name, value, sender);
    else if (kind === "shell") {
      for (const listener of this.#scriptListeners.get(name) ?? []) listener(value as never);
    } else if (kind === "request") {
      try {
        // An error thrown while encoding or sending the answer also becomes a failure message.
        this.#post("answer", id, "", await this.#requests.answer(name, value, sender));
      } catch (error) {
        const message = error instanceof Error ? error.message : String(error);
        this.#socket.send(writeMessage("failure", id, name, message));
      }
    }
  }

  close(): void {
    this.#socket.terminate();
  }
}
