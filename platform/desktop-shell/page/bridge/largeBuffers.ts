/*
 * Moves the binary parts of a message over a socket stream opened for that message's id and
 * direction. `sendParts` writes the parts one after another in chunks, without marking where one
 * ends; `receiveParts` therefore needs their sizes, in the same order, to divide the stream again.
 */
import type { TextPart } from "../../transport/codec.ts";

/**
 * Large buffers are sent out of band, on one socket per message, so that small requests can overtake them.
 * The streams provide backpressure.
 */

interface Streams {
  readonly readable: ReadableStream<ArrayBuffer>;
  readonly writable: WritableStream<Uint8Array>;
}

interface SocketStream {
  readonly opened: Promise<Streams>;
  readonly close: () => void;
}

declare global {
  var WebSocketStream: new (url: string) => SocketStream;
}

const CHUNK_BYTES = 256 * 1024;

const open = (key: string, direction: "in" | "out", id: string) =>
  new WebSocketStream(`ws://${location.host}/.shell/${direction}/${id}/${key}`);

export async function sendParts(
  key: string,
  id: string,
  parts: readonly (Uint8Array | TextPart)[],
): Promise<void> {
  const { writable } = await open(key, "in", id).opened;
  const writer = writable.getWriter();
  for (const part of parts) {
    // A part of 600 KiB goes out as chunks of 256, 256 and 88 KiB; an empty part sends nothing.
    for (let start = 0; start < part.byteLength; start += CHUNK_BYTES) {
      await writer.ready;
      // A failed write also rejects the next `ready` or `close`, which reports it; here it is only
      // kept from being unhandled.
      writer.write(part.subarray(start, start + CHUNK_BYTES)).catch(() => undefined);
    }
  }
  await writer.close();
}

export async function receiveParts(
  key: string,
  id: string,
  sizes: readonly number[],
): Promise<Uint8Array<ArrayBuffer>[]> {
  const stream = open(key, "out", id);
  const reader = (await stream.opened).readable.getReader();
  const parts: Uint8Array<ArrayBuffer>[] = [];
  for (const size of sizes) {
    const part = new Uint8Array(size);
    for (let length = 0; length < size;) {
      const { value, done } = await reader.read();
      if (done) throw new Error("HOST_GONE");
      // A chunk reaching past the end of its part makes `set` throw, so no chunk may span two
      // parts.
      part.set(new Uint8Array(value), length);
      length += value.byteLength;
    }
    parts.push(part);
  }
  stream.close();
  return parts;
}
