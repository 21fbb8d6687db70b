import type { WebSocket } from "ws";

type Parts = readonly Uint8Array<ArrayBuffer>[];

const PIECE = 256 * 1024;

/** The large buffers of one page's messages, on their way beside them. */
export class LargeBuffers {
  readonly #arriving = new Map<string, PromiseWithResolvers<WebSocket>>();
  readonly #leaving = new Map<string, readonly Uint8Array[]>();

  /** Keeps the buffers until the page fetches them. */
  leave(id: string, parts: readonly Uint8Array[]): void {
    if (parts.length > 0) this.#leaving.set(id, parts);
  }

  async send(id: string, socket: WebSocket): Promise<void> {
    const parts = this.#leaving.get(id) ?? [];
    this.#leaving.delete(id);
    for (const part of parts) {
      for (let start = 0; start < part.byteLength; start += PIECE) {
        await new Promise<void>((resolve, reject) => {
          socket.send(part.subarray(start, start + PIECE), (error) => (error ? reject(error) : resolve()));
        });
      }
    }
  }

  /** Message and buffers come on two sockets, in either order. */
  #arrival(id: string): PromiseWithResolvers<WebSocket> {
    const known = this.#arriving.get(id);
    if (known) return known;
    const arrival = Promise.withResolvers<WebSocket>();
    this.#arriving.set(id, arrival);
    return arrival;
  }

  arrived(id: string, socket: WebSocket): void {
    socket.pause();
    this.#arrival(id).resolve(socket);
  }

  /** Each buffer is the whole of its own memory, so that its reader can take it over. */
  async receive(id: string, sizes: readonly number[]): Promise<Parts> {
    if (sizes.length === 0) return [];
    const parts = sizes.map((size) => new Uint8Array(size));
    const socket = await this.#arrival(id).promise;
    this.#arriving.delete(id);
    await new Promise<void>((resolve, reject) => {
      let index = 0;
      let length = 0;
      socket.on("message", (piece: Buffer) => {
        const part = parts[index];
        if (!part || length + piece.byteLength > part.byteLength) return socket.terminate();
        part.set(piece, length);
        length += piece.byteLength;
        if (length < part.byteLength) return;
        length = 0;
        index += 1;
        if (index === parts.length) resolve();
      });
      socket.on("close", () => reject(new Error("PAGE_GONE")));
      socket.resume();
    });
    return parts;
  }
}
