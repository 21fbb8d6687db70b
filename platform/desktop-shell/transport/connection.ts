/*
 * Carries messages between the host and one page over a WebSocket. Incoming text is decoded,
 * joined with any large buffers that arrive separately, and passed by its kind to the request
 * handler, the message listeners or the script listeners. Outgoing messages go through one queue
 * of places, which keeps their order even while an answer is written over several turns of the
 * event loop.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import type { WebSocket } from "ws";
import { asciiJson } from "./asciiText.ts";
import { decode, encode, encodeAnswer, encodeLongList, longStrings, type Encoded } from "./codec.ts";
import { LargeBuffers } from "./largeBuffers.ts";
import { readMessage, writeMessage, type MessageKind } from "./message.ts";
import type { PageRequests } from "./pageRequests.ts";
import type { PageTarget } from "./types.ts";

export type ScriptListener = (value: never) => void;
export type ScriptListeners = ReadonlyMap<string, ReadonlySet<ScriptListener>>;

/** Shorter lists are written at once. */
const LONG_LIST = 500;

/**
 * Other code runs while a long list is written, so the array must be frozen: no entry can be
 * added, removed or replaced meanwhile. 500 entries still go at once, 501 do not.
 */
const isLongList = (answer: unknown): answer is readonly unknown[] =>
  Array.isArray(answer) && answer.length > LONG_LIST && Object.isFrozen(answer);

async function passOn(text: string): Promise<string> {
  const sent = asciiJson(text);
  await nextTurn();
  return sent;
}

/** The place of a message among those to the page. */
interface Place {
  /** In one or more fragments. */
  message?: readonly string[];
}

/** The connection of one loaded page that the host has admitted. */
export class PageConnection {
  readonly target: PageTarget;
  readonly buffers = new LargeBuffers();
  /** When the page sent its latest message, by `performance.now()`. */
  lastMessageAt = -Infinity;
  readonly #socket: WebSocket;
  readonly #requests: PageRequests;
  readonly #scriptListeners: ScriptListeners;
  /** What is sent while a long list is still being written comes after it, since it is newer. */
  readonly #outgoing: Place[] = [];
  /**
   * Gives pushes the ids `push1`, `push2` and so on. Their buffers are staged in the same map as
   * those of answers, so these ids must differ from the page's request ids.
   */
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
    // Messages are not awaited in turn, so one that waits for its buffers or its handler does not
    // hold up the next. A listener that throws also ends the connection.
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

  #post(kind: MessageKind, id: string, name: string, { text, parts }: Encoded, place?: Place): void {
    // Staged before the text goes out, so that the buffers are there when the page asks for them.
    this.buffers.stage(id, parts);
    this.#send([writeMessage(kind, id, name, asciiJson(text))], place);
  }

  #nextPlace(): Place {
    const place: Place = {};
    this.#outgoing.push(place);
    return place;
  }

  #send(message: readonly string[], place = this.#nextPlace()): void {
    place.message = message;
    // Stops at the first place without a message. With a pending list ahead of a finished push,
    // nothing is sent; once the list fills its place, both go out in that order.
    while (this.#outgoing[0]?.message) {
      const fragments = this.#outgoing.shift()?.message ?? [];
      fragments.forEach((text, index) => this.#socket.send(text, { fin: index === fragments.length - 1 }));
    }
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
    let place: Place | undefined;
    try {
      const answer = await this.#requests.dispatch(channel, payload, this.target);
      // Taken only after the handler is done, so a slow handler holds up no other message.
      place = this.#nextPlace();
      if (!isLongList(answer)) return this.#post("response", id, "", encodeAnswer(answer, known), place);
      const { texts, parts } = await encodeLongList(answer, known, passOn);
      this.buffers.stage(id, parts);
      this.#send([writeMessage("response", id), ...texts], place);
    } catch (error) {
      // If encoding failed, this fills the place already taken, which would otherwise block the
      // queue for good. If the handler failed, there is none yet and the failure joins the end.
      this.#send([writeMessage("failure", id, channel, messageOf(error))], place);
    }
  }
}

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
